import { type JsonRecord, numberOf, parseRecord, trimmedTextOf } from '#shared/json/fields.ts'

/** What a server does while it starts, in words. */
export interface Qwen4StartupStatus {
  readonly phase: string
  readonly detail?: string
}

const prefix = '[quorlix-qwen4-status] '

/** Phases that the server calls by a name of its own. */
const phases: Readonly<Record<string, string>> = {
  repack: 'Repacking 16 GB Q4 trunk…',
  dvocab: 'Preparing 40.9K draft head…',
}

/** Reads a line of the server's log; null when it tells nothing of the kind. */
export function parseRepackProgress(line: string): Qwen4StartupStatus | null {
  const start = line.indexOf(prefix)
  const status = start < 0 ? undefined : parseRecord(line.slice(start + prefix.length))
  const phase = trimmedTextOf(status?.phase)
  if (!status || !phase) return null
  const detail = trimmedTextOf(status.detail) ?? repackDetail(status)
  return { phase: phases[phase] ?? phase, ...(detail && { detail }) }
}

function repackDetail(status: JsonRecord): string | undefined {
  const done = numberOf(status.repack_done_mb)
  const total = numberOf(status.repack_total_mb)
  const percent = numberOf(status.repack_pct)
  if (done !== undefined && total && total > 0) {
    const told = inPercent(percent ?? (done / total) * 100)
    return `${told} (${Math.round(done)} / ${Math.round(total)} MiB · cached in ~/.vantrel/cache/quorlix)`
  }
  return percent === undefined ? undefined : `${inPercent(percent)} · caching Q4 trunk repack`
}

const inPercent = (share: number) => `${Math.min(Math.max(Math.round(share), 0), 100)}%`
