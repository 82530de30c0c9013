import type { UsageLimitScope, UsageWindowKind } from './failure.ts'
import { classifyProviderQuotaError, parseWait } from './provider-quota-error.ts'

/** What some agents print in place of a reply when a quota is used up. */
export interface QuotaResetNotice {
  /** In one line. */
  notice: string
  scope: UsageLimitScope
  windowKind: UsageWindowKind
  resetAtMs?: number
  retryAfterMs?: number
}

const longestNotice = 4096
const mostLines = 6
const firstLine =
  /^\u26a0\ufe0f?\s*\b(?:individual quota reached|quota exhausted|you have exhausted your (?:quota|capacity) on this model)\b/i
const furtherLine =
  /^(?:(?:quota|resets?|retry|try again|please wait|please try again|available again)\b|\{.*\}$|reason\s*[:=])/i

/** Null for an ordinary reply, also one that speaks of quotas. */
export function parseQuotaResetNotice(text: string | undefined, nowMs = Date.now()): QuotaResetNotice | null {
  const trimmed = text?.trim() ?? ''
  if (!trimmed || trimmed.length > longestNotice) return null
  const lines = trimmed.split('\n').flatMap((line) => line.trim() || [])
  const [first = '', ...others] = lines
  if (lines.length > mostLines || !firstLine.test(first) || !others.every((line) => furtherLine.test(line))) return null

  const notice = lines.join(' ')
  const match = classifyProviderQuotaError({ text: notice }, nowMs)
  const retryAfterMs = match?.retryAfterMs ?? parseWait(notice)
  return {
    notice,
    scope: /\bcapacity\b/i.test(notice) ? 'capacity' : 'quota_exhausted',
    windowKind: classifyQuotaWindow(notice) ?? 'session',
    resetAtMs: match?.resetAtMs ?? (retryAfterMs && nowMs + retryAfterMs),
    retryAfterMs,
  }
}

const windows: readonly (readonly [kind: UsageWindowKind, words: RegExp])[] = [
  ['session', /five_hour|5-hour|session/i],
  ['weekly', /weekly|seven_day|7-day/i],
  ['daily', /daily|per day|24h/i],
  ['monthly', /monthly|billing/i],
  ['minute', /rpm|tpm|per minute/i],
]

/** Over what time the quota is counted that a text names. */
export const classifyQuotaWindow = (text: string): UsageWindowKind | undefined =>
  windows.find(([, words]) => words.test(text))?.[0]
