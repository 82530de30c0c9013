import { type JsonRecord, numberOf, parseRecord, trimmedTextOf } from '#shared/json/fields.ts'

/** What a local server is busy with before it answers. */
export interface ServerStatus {
  readonly phase: string
  readonly detail?: string
  readonly promptTokens?: number
  readonly cachedTokens?: number
  /** Tokens of the prompt that were read, of how many, and how many a second. */
  readonly prefillDone?: number
  readonly prefillTotal?: number
  readonly prefillTps?: number
}

/** Servers put their status into the comments of the event stream, which other clients skip. */
export const statusPrefix = ': vx-status '

export function parseStatusComment(line: string): ServerStatus | null {
  const status = line.startsWith(statusPrefix) ? parseRecord(line.slice(statusPrefix.length)) : undefined
  const phase = trimmedTextOf(status?.phase)
  if (!status || !phase) return null
  const detail = trimmedTextOf(status.detail)
  return { phase, ...(detail && { detail }), ...readFigures(status) }
}

const figures = {
  promptTokens: 'prompt_tokens',
  cachedTokens: 'cached_tokens',
  prefillDone: 'prefill_done',
  prefillTotal: 'prefill_total',
  prefillTps: 'prefill_tps',
}

function readFigures(status: JsonRecord): { [Name in keyof typeof figures]?: number } {
  return Object.fromEntries(
    Object.entries(figures).flatMap(([name, field]) => {
      const value = numberOf(status[field])
      return value !== undefined && value >= 0 ? [[name, value]] : []
    }),
  )
}
