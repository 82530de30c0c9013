import type { LocalModelDownloadView, ModelInstallState } from '#shared/contracts/local-model.ts'
import type { TransferProgress } from '../weight-store.ts'

/** A variant or a companion, of which files may be on their way. */
interface Transferred {
  readonly id: string
  readonly state: ModelInstallState
  readonly downloadedBytes: number
  readonly expectedBytes: number
  readonly verifyPct: number
}

/** The transfer that people see: the one that runs, else the first that waits to go on. */
export function buildDownloadProgressView(
  files: readonly Transferred[],
  progress: TransferProgress | null,
  idleVerifyPct: number,
): LocalModelDownloadView {
  const file =
    files.find(({ state }) => state === 'downloading' || state === 'verifying') ??
    files.find(({ state }) => state === 'paused')
  if (!file) return { ...idle, verifyPct: idleVerifyPct }
  const { id, state, downloadedBytes, expectedBytes, verifyPct } = file
  const phase = state === 'verifying' || state === 'paused' ? state : 'downloading'
  const told = phase !== 'paused' && progress?.variantId === id ? progress : undefined
  const view = { ...idle, downloadedBytes, totalBytes: expectedBytes, verifyPct, ...told }
  return {
    ...view,
    active: phase !== 'paused',
    variantId: id,
    phase,
    pct: phase === 'verifying' ? view.verifyPct : percentOf(view.downloadedBytes, view.totalBytes),
  }
}

const idle: LocalModelDownloadView = {
  active: false,
  variantId: null,
  phase: 'idle',
  downloadedBytes: 0,
  totalBytes: 0,
  pct: 0,
  bytesPerSec: 0,
  etaSeconds: null,
  verifyPct: 0,
}

const percentOf = (part: number, whole: number) => (whole > 0 ? Math.min(100, Math.round((part / whole) * 100)) : 0)
