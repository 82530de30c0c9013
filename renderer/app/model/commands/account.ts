import { hostCommand } from '#platform/page/index.ts'
import type { CloudSync } from '../../../cloud/sync/cloud-sync.ts'
import type { OAuthProvider } from '../messages/login.ts'
import type { AppMsg } from '../messages.ts'

/** Signing in, and the account's credits. */

export const StartAppMagicAuth = hostCommand<{ email: string }, AppMsg<'LoginMagicStartSettled'>>(
  'vantrel/StartAppMagicAuth',
)

export const VerifyAppMagicAuth = hostCommand<{ email: string; code: string }, AppMsg<'LoginAuthSettled'>>(
  'vantrel/VerifyAppMagicAuth',
)

export const StartAppOAuth = hostCommand<{ provider: OAuthProvider; emailHint?: string }, AppMsg<'LoginAuthSettled'>>(
  'vantrel/StartAppOAuth',
)

/** Signs out through the host; a page without one reloads. `turns` end with that, and other devices hear of it first. */
export const SignOut = hostCommand<{ turns: readonly EndedTurn[] }>('vantrel/SignOut')

export type EndedTurn = Parameters<CloudSync['saveAssistantTurn']>[0]

/** The credits of a team, or of the person. Those of the last one that was asked for are shown. */
export const FetchAppCredits = hostCommand<{ teamId?: string | null }, AppMsg<'CreditsStatusLoaded'>>(
  'vantrel/FetchAppCredits',
  { mode: 'switch' },
)

export const ConnectAppGitHub = hostCommand<{}, AppMsg<'CreditsGitHubConnectSettled'>>('vantrel/ConnectAppGitHub')
