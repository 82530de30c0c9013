export type UsageLimitScope = 'rate_limit' | 'quota_exhausted' | 'capacity' | 'overloaded'
export type UsageWindowKind = 'session' | 'weekly' | 'daily' | 'monthly' | 'minute'

/** A provider refused because a limit is used up. The message is for the person. */
export interface UsageLimitFailure {
  code: 'usage_limit'
  /** `unknown` when nobody said which. */
  provider: string
  scope: UsageLimitScope
  message: string
  httpStatus?: number
  /** Whether waiting and asking again can help. */
  retryable: boolean
  resetAtMs?: number
  retryAfterMs?: number
  windowKind?: UsageWindowKind
  providerAccountId?: string
}
