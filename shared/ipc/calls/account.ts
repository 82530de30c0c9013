import type { JsonRecord } from '../../json/fields.ts'

/** Also why something didn't work, in the words of the cloud. */
type Told = { message?: string } & JsonRecord

/** The account of the person, and what the cloud answers for it. */
export interface AccountCalls {
  enterLocalOnly(): { selectedModel: string }
  exitLocalOnly(): void
  authMagicStart(said: { email: string }): Told
  authMagicVerify(said: { email: string; code: string }): Told
  authOAuth(said: { provider: string; emailHint?: string }): Told
  authLogout(): void
  authSyncToken(said: { forceRefresh?: boolean }): Told
  creditsStatus(said: { teamId?: string }): Told
  connectGitHub(): Told
  /** Only routes that pages may use. */
  cloudApi(said: {
    httpMethod: string
    path: string
    payload?: JsonRecord
    idempotencyKey?: string
  }): Told & { status?: number }
}
