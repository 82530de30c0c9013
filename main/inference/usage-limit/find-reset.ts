import { type JsonRecord, textOf } from '#shared/json/fields.ts'
import { parseWait } from './provider-quota-error.ts'
import { isNumeric, parseDateMs, parseDurationMs, parseRetryClockTime, timeOf, zonedTime } from './retry-times.ts'

export type ResponseHeaders = Headers | Readonly<Record<string, string | readonly string[] | undefined>>

export interface Reset {
  resetAtMs?: number
  retryAfterMs?: number
}

interface Sources {
  /** What is known already. */
  known: Reset | null
  /** Records of the answer that may name the time, the most telling one first. */
  records: readonly (JsonRecord | undefined)[]
  headers: ResponseHeaders
  text: string
  cachedResetAtMs?: number
}

const resetFields = ['resetsAt', 'resets_at', 'reset_at_ms', 'resetAtMs']
const windowHeaders = ['unified', 'requests', 'tokens', 'input-tokens', 'output-tokens'].map(
  (window) => `anthropic-ratelimit-${window}-reset`,
)
const durationHeaders = ['x-ratelimit-reset-requests', 'x-ratelimit-reset-tokens']

const resetAtMsWord = /\breset_at_ms["']?\s*[:=]\s*["']?(\d{10,16})\b/i
const anyZonedTime = new RegExp(zonedTime)

/** When a limit is lifted, and how long that is to wait. Both are missing when nothing tells it. */
export function findReset({ known, records, headers, text, cachedResetAtMs }: Sources, nowMs: number): Reset {
  const header = (name: string) => getHeaderValue(headers, name)
  const after = (wait: number | undefined) => (wait === undefined ? undefined : nowMs + wait)
  const until = (time: number) => Math.max(0, time - nowMs)

  const told = records.flatMap((record) => resetFields.flatMap((name) => timeOf(record?.[name]) ?? []))[0]
  const retryAfter = parseRetryAfter(header, until)
  let resetAtMs = told ?? known?.resetAtMs ?? after(retryAfter)
  let retryAfterMs = known?.retryAfterMs ?? retryAfter

  // Of several limits the last one to be lifted counts.
  const windows = [
    ...windowHeaders.map((name) => timeOf(header(name))),
    ...durationHeaders.map((name) => after(parseDurationMs(header(name) ?? '') || undefined)),
  ]
  const last = Math.max(...windows.map((time) => time ?? 0))
  if (last > (resetAtMs ?? 0)) [resetAtMs, retryAfterMs] = [last, until(last)]

  resetAtMs ??=
    timeOf(header('x-ratelimit-reset')) ??
    timeOf(resetAtMsWord.exec(text)?.[1]) ??
    after(parseWait(text)) ??
    parseRetryClockTime(text, nowMs) ??
    parseDateMs(anyZonedTime.exec(text)?.[0] ?? '') ??
    timeOf(cachedResetAtMs)
  return { resetAtMs, retryAfterMs: retryAfterMs ?? (resetAtMs && until(resetAtMs)) }
}

/** The header has seconds or a date; a newer one has milliseconds. */
function parseRetryAfter(header: (name: string) => string | undefined, until: (time: number) => number) {
  const ms = Number(header('retry-after-ms'))
  if (ms > 0) return Math.round(ms)
  const told = header('retry-after')
  if (!told) return
  if (isNumeric(told)) return Number(told) >= 0 ? Number(told) * 1000 : undefined
  const date = parseDateMs(told)
  return date && until(date)
}

/** The trimmed value, whatever the case of the name. */
function getHeaderValue(headers: ResponseHeaders, name: string): string | undefined {
  const values =
    headers instanceof Headers
      ? headers.get(name)
      : Object.entries(headers).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1]
  return textOf(Array.isArray(values) ? values[0] : values)?.trim() || undefined
}
