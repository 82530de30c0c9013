const SILENT_MS = 900_000
/** A person may take longer than a model. */
const WAITING_MS = 1_800_000
/** Clocks and times before this are wrong, and tell nothing. */
const SANE_SINCE_MS = 1_700_000_000_000

interface Silence {
  nowMs?: number
  /** Instead of the usual limits. */
  maxIdleMs?: number
  waitingApproval?: boolean
}

/** Whether a turn has been silent for so long that it can't be running any more, whatever its last event says. */
export function isTurnStale(lastActivityMs: number, { nowMs, maxIdleMs, waitingApproval }: Silence = {}): boolean {
  if (!Number.isFinite(lastActivityMs) || lastActivityMs <= 0) return false
  const isTold = nowMs !== undefined && Number.isFinite(nowMs)
  const now = isTold ? nowMs : Date.now()
  if (!isTold && Math.min(lastActivityMs, now) < SANE_SINCE_MS) return false
  return now - lastActivityMs > (maxIdleMs ?? (waitingApproval ? WAITING_MS : SILENT_MS))
}
