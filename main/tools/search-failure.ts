import { numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

const restAfterRefusalMs = 300_000
const restAfterTroubleMs = 60_000
const shortestAskedRestMs = 5000
const longestAskedRestMs = 900_000

/** No key that counts, nothing paid, not allowed, or the plan is used up. */
const refusals: readonly (number | undefined)[] = [401, 402, 403, 432]

export interface SearchFailureInfo {
  readonly message: string
  readonly status?: number
  /** As the service has written it. */
  readonly retryAfter?: string
}

/** How long a search service is left alone after it has failed, and why in a word. */
export function webSearchCooldownFor({ message, status, retryAfter }: SearchFailureInfo, now: number) {
  if (status === 429) {
    return { restMs: parseRetryAfterMs(retryAfter, now) ?? restAfterRefusalMs, reason: 'rate_limited_429' }
  }
  return {
    restMs: refusals.includes(status) ? restAfterRefusalMs : restAfterTroubleMs,
    reason: status === undefined ? message : `http_${status}`,
  }
}

/** Seconds, or a date. */
export function parseRetryAfterMs(retryAfter: string | undefined, now: number): number | undefined {
  const text = retryAfter?.trim()
  if (!text) return undefined
  const seconds = Number(text)
  const delay = seconds >= 0 ? Math.round(seconds * 1000) : Date.parse(text) - now
  return Number.isNaN(delay) ? undefined : Math.min(Math.max(delay, shortestAskedRestMs), longestAskedRestMs)
}

/** Providers wrap the error of the service in errors of their own; the innermost one knows best. */
export function extractWebSearchErrorInfo(failure: unknown): SearchFailureInfo {
  const levels = errorLevels(failure).map((level) => recordOf(level) ?? { message: level })
  const responses = levels.map(({ response }) => recordOf(response) ?? {})
  const headers = responses.map((response) => recordOf(response.headers) ?? {})
  return {
    message: levels.map(({ message }) => trimmedTextOf(message)).findLast(Boolean) ?? 'Unknown web search error',
    status: responses.map(({ status }) => numberOf(status)).findLast((status) => status !== undefined),
    retryAfter: headers.map((each) => trimmedTextOf(each['retry-after'] ?? each['Retry-After'])).findLast(Boolean),
  }
}

const deepestLevel = 6

function errorLevels(failure: unknown): readonly unknown[] {
  const levels: unknown[] = []
  let level = failure
  while (level && !levels.includes(level) && levels.length < deepestLevel) {
    levels.push(level)
    const { cause, error } = recordOf(level) ?? {}
    level = cause ?? error
  }
  return levels
}
