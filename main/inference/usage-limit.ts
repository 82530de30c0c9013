/*
 * Decides whether a failure means that a usage limit was reached, and describes the limit.
 * readFailure first gathers status, codes and words from wherever they stand, and the later checks
 * work on that. A quota notice settles the matter at once; otherwise a normally finished turn is
 * ruled out unless its status is a limit's, and a known provider error or one of the signs in
 * isUsageLimit is required. Scope and reset time then decide whether another try is worthwhile.
 */
import { numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { sanitizeNoticeText } from '#shared/text/redact.ts'
import type { UsageLimitFailure, UsageLimitScope } from './usage-limit/failure.ts'
import { findReset, type ResponseHeaders } from './usage-limit/find-reset.ts'
import { classifyProviderQuotaError, type ProviderQuotaMatch } from './usage-limit/provider-quota-error.ts'
import { classifyQuotaWindow, parseQuotaResetNotice } from './usage-limit/quota-reset-notice.ts'
import { scopeFromWords, speaksOfUsageLimit } from './usage-limit/wording.ts'

/** Whatever is known of a turn or request that failed. */
export interface ProviderFailure {
  provider?: string
  providerAccountId?: string
  status?: number
  headers?: ResponseHeaders
  /** As text or decoded. */
  body?: unknown
  /** What was told in place of a reply. */
  text?: string
  /** Why the turn ended. */
  ending?: string
  /** From an earlier failure. */
  cachedResetAtMs?: number
  nowMs?: number
}

const LONGEST_MESSAGE = 512

/**
 * Used when nothing is left of the failure's own text.
 */
const messages: Readonly<Record<UsageLimitScope, string>> = {
  overloaded: 'Provider is temporarily overloaded.',
  capacity: 'Provider capacity temporarily exhausted.',
  quota_exhausted: 'Provider usage quota exceeded.',
  rate_limit: 'Provider rate limit exceeded.',
}

/** Whether the provider refused because a limit is reached, and until when. Null for every other failure. */
export function classifyUsageLimitFailure(failure: ProviderFailure): UsageLimitFailure | null {
  const { provider = 'unknown', providerAccountId, headers = {}, cachedResetAtMs, nowMs = Date.now() } = failure
  const told = readFailure(failure)
  const notice = parseQuotaResetNotice(told.text, nowMs)
  // Comes before the check for finished turns, because a notice can arrive as the text of a turn
  // that ended normally.
  if (notice) {
    const { notice: message, ...limit } = notice
    const maker = provider === 'unknown' ? 'google' : provider
    return { code: 'usage_limit', provider: maker, message, retryable: true, ...limit, providerAccountId }
  }
  const isFinished = ['finished', 'completed', 'end_turn'].includes(told.ending)
  // The text of a finished turn is a reply, which may well speak of rate limits. Only the status
  // passed in counts here, not one found in the body.
  if (isFinished && !isLimitStatus(failure.status)) return null

  const known = classifyProviderQuotaError({ body: failure.body, text: told.text || undefined }, nowMs)
  if (!known && !isUsageLimit(told)) return null
  const records = [told.rateLimit, told.fields, told.error]
  const reset = findReset({ known, records, headers, text: told.text, cachedResetAtMs }, nowMs)
  const scope = scopeOf(told, known)
  // Only an exhausted quota without a known reset isn't retryable. With a reset time, even one
  // from an earlier failure, it is.
  return {
    code: 'usage_limit',
    provider,
    scope,
    message: sanitizeNoticeText(told.text, LONGEST_MESSAGE) || messages[scope],
    httpStatus: told.status,
    retryable: scope !== 'quota_exhausted' || reset.resetAtMs !== undefined,
    ...reset,
    windowKind: classifyQuotaWindow(told.words),
    providerAccountId: providerAccountId?.trim() || undefined,
  }
}

/** What the failure says, wherever its provider puts it. */
type Told = ReturnType<typeof readFailure>

function readFailure({ body, ending = '', status, text }: ProviderFailure) {
  const fields = recordOf(body) ?? parseRecord(textOf(body) ?? '')
  // Without a nested error record the outermost one serves as the error, so a code is found at
  // either level.
  const error = recordOf(fields?.error) ?? fields
  // Either a record with a status or plain text; as text it joins the codes below.
  const codexErrorInfo = error?.codexErrorInfo ?? fields?.codexErrorInfo
  const upstreamStatus = numberOf(recordOf(codexErrorInfo)?.httpStatusCode)
  const rateLimit = recordOf(
    fields?.rate_limit_info ?? recordOf(fields?.api_error_params)?.rate_limit_info ?? error?.rate_limit_info,
  )
  // The caller's text goes before the message in the body.
  const failureText = (text ?? textOf(error?.message) ?? '').trim()
  // Whatever has no text drops out, since flatMap spreads an empty list into nothing.
  const codes = [error?.type, error?.code, error?.status, codexErrorInfo].flatMap((code) => textOf(code) || [])
  return {
    fields,
    error,
    rateLimit,
    codes,
    ending: ending.trim().toLowerCase(),
    status: status ?? upstreamStatus,
    /** Statuses that stand in the body. */
    toldStatuses: [upstreamStatus, numberOf(error?.code)],
    text: failureText,
    /** All words together. */
    words: [failureText, ...codes, textOf(rateLimit?.rateLimitType)].filter(Boolean).join(' '),
  }
}

const isLimitStatus = (status: number | undefined) => status === 429 || status === 529

const limitCodes = [
  ...['rate_limit_error', 'overloaded_error', 'rate_limit_exceeded', 'insufficient_quota', 'usage_limit'],
  ...['RESOURCE_EXHAUSTED', 'usageLimitExceeded', 'rateLimitExceeded'],
]
/**
 * Codes that stand for a used-up quota, not for too many requests at once. They are compared
 * exactly, including case.
 */
const exhaustedCodes = ['insufficient_quota', 'usageLimitExceeded', 'RESOURCE_EXHAUSTED']

/**
 * Any one sign is enough. The body's statuses are looked at separately because an outer one hides
 * them: with status 500 and an upstream 429, status is 500, yet toldStatuses contains 429.
 */
const isUsageLimit = ({ codes, ending, fields, rateLimit, status, toldStatuses, words }: Told) =>
  isLimitStatus(status) ||
  toldStatuses.includes(429) ||
  ['usage_limit', 'no_capacity'].includes(ending) ||
  codes.some((code) => limitCodes.includes(code)) ||
  rateLimit?.status === 'rejected' ||
  fields?.error === 'rate_limit' ||
  speaksOfUsageLimit(words)

function scopeOf({ codes, ending, status, words }: Told, known: ProviderQuotaMatch | null): UsageLimitScope {
  if (known?.scope === 'capacity') return 'capacity'
  const byWords = scopeFromWords(words)
  // Overload goes before an exhausted quota: a 529 with the code insufficient_quota is
  // 'overloaded'. The ending 'no_capacity' makes it 'capacity' only within this case.
  if (status === 529 || byWords === 'overloaded') return ending === 'no_capacity' ? 'capacity' : 'overloaded'
  const isExhausted = known?.scope === 'quota_exhausted' || codes.some((code) => exhaustedCodes.includes(code))
  return isExhausted ? 'quota_exhausted' : byWords
}
