/*
 * Gathers what an answer tells of a quota into one `Findings` object. The fields of the body are
 * read before the text, and an outer record before the ones inside it; since each value is set
 * with `??=`, the first finding of a kind stays. At the end a missing reset time or wait is worked
 * out from the other, or null is returned when nothing marked the answer as a quota.
 */
import { type JsonRecord, listOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { UsageLimitScope } from './failure.ts'
import { durationPhrase, parseDateMs, parseDurationMs, timeOf, zonedTime } from './retry-times.ts'

/** What a provider says of a quota that is used up. */
export interface ProviderQuotaMatch {
  scope?: UsageLimitScope
  resetAtMs?: number
  retryAfterMs?: number
  model?: string
}

/**
 * `isQuota` stands apart because a model name, or a wait in plain text without quota words, is
 * kept as a finding but doesn't prove a quota.
 */
interface Findings extends ProviderQuotaMatch {
  isQuota: boolean
}

const scopes: Readonly<Record<string, UsageLimitScope>> = {
  QUOTA_EXHAUSTED: 'quota_exhausted',
  INSUFFICIENT_QUOTA: 'quota_exhausted',
  MODEL_CAPACITY_EXHAUSTED: 'capacity',
  NO_CAPACITY: 'capacity',
  RATE_LIMIT_EXCEEDED: 'rate_limit',
}

/** Looks for a quota in the fields of an answer and in a text. Null when neither speaks of one. */
export function classifyProviderQuotaError(
  { body, text }: { body?: unknown; text?: string },
  nowMs = Date.now(),
): ProviderQuotaMatch | null {
  const found: Findings = { isQuota: false }
  readFields(recordOf(body) ?? parseRecord(textOf(body) ?? ''), found)
  readText((text ?? textOf(body) ?? '').trim(), found)
  const { isQuota, ...match } = found
  if (!isQuota) return null
  // Taken before either is filled in, so only a time that was found yields the other. With `nowMs`
  // 1,000,000 a wait of 60,000 gives a reset at 1,060,000; a reset already past gives a wait of 0.
  const { resetAtMs, retryAfterMs } = match
  if (retryAfterMs !== undefined) match.resetAtMs ??= nowMs + retryAfterMs
  if (resetAtMs !== undefined) match.retryAfterMs ??= Math.max(0, resetAtMs - nowMs)
  return match
}

/**
 * The outermost record has depth 0, so records at seven levels are read and deeper ones are passed
 * over.
 */
const deepest = 6

function readFields(told: JsonRecord | undefined, found: Findings, depth = 0): void {
  if (!told || depth > deepest) return
  const scope = scopes[trimmedTextOf(told.reason)?.toUpperCase() ?? '']
  const resetAtMs = timeOf(
    told.quotaResetTimeStamp ??
      told.quotaResetTimestamp ??
      told.quota_reset_timestamp ??
      told.resetTime ??
      told.resetTimestamp,
  )
  const delay = told.quotaResetDelay ?? told.quota_reset_delay ?? told.retryDelay ?? told.retry_delay
  // A delay of zero becomes undefined, so `0s` by itself doesn't make the answer a quota.
  const retryAfterMs = parseDurationMs(textOf(delay) ?? '') || undefined
  found.scope ??= scope
  found.resetAtMs ??= resetAtMs
  found.retryAfterMs ??= retryAfterMs
  found.model ??= trimmedTextOf(told.model)
  found.isQuota ||=
    trimmedTextOf(told.status)?.toUpperCase() === 'RESOURCE_EXHAUSTED' ||
    [scope, resetAtMs, retryAfterMs].some((finding) => finding !== undefined)

  for (const inner of [
    told.error,
    told.data,
    told.metadata,
    told.info,
    told.quota,
    ...listOf(told.details, recordOf),
  ]) {
    readFields(recordOf(inner), found, depth + 1)
  }
}

const assigned = String.raw`["']?\s*[:=]\s*["']?`
const reason = new RegExp(`\\breason${assigned}(QUOTA_EXHAUSTED|MODEL_CAPACITY_EXHAUSTED)\\b`, 'i')
const resetTime = new RegExp(`(?:quotaResetTimeStamp${assigned}|\\bresets? at\\s+)(${zonedTime})`, 'i')
/**
 * Needs a unit after the number: `retry after 30s` is captured, `retry after 30` is not.
 */
const wait = new RegExp(
  String.raw`\b(?:quotaResetDelay|resets?(?:[\s_-]*(?:after|in))?|retry[\s_-]*(?:after|in|delay)|try again in|available in)` +
    String.raw`["']?\s*[:=]?\s*["']?(${durationPhrase})`,
  'i',
)
const quotaWords = /\b(?:quota|exhausted|rate[\s_-]*limit|capacity|resets?\s+in)\b/i

function readText(text: string, found: Findings): void {
  // Greedy and across lines, from the first brace to the last, so a JSON answer within a message
  // keeps its nested records.
  readFields(parseRecord(/\{.*\}/s.exec(text)?.[0] ?? ''), found)

  const scope = scopes[reason.exec(text)?.[1]?.toUpperCase() ?? '']
  const resetAtMs = parseDateMs(resetTime.exec(text)?.[1] ?? '')
  const retryAfterMs = parseWait(text)
  found.scope ??= scope
  found.resetAtMs ??= resetAtMs
  found.retryAfterMs ??= retryAfterMs
  // Many other things want to be tried again later.
  found.isQuota ||= Boolean(scope ?? resetAtMs ?? (retryAfterMs && quotaWords.test(text)))
}

/** How long a text says to wait: `resets in 2 hours`, `retry after 500ms`. */
export const parseWait = (text: string): number | undefined => parseDurationMs(wait.exec(text)?.[1] ?? '') || undefined
