/*
 * Asks the desktop program around the page for a local folder or a sign-in, and turns its untyped
 * replies into tagged results. On the web each command answers Cancelled at once; on the desktop
 * it calls the bridge with a time limit. Both sign-in commands share `signIn` and one decoder. A
 * sign-in can take two steps: NeedOrg carries `pending`, which DesktopSelectOrg takes together
 * with the chosen organization's id. A failed bridge call becomes a Failed value, so callers read
 * the result instead of catching an error.
 */
import { Effect } from 'effect'
import { hostCommand, type Tagged, tagged } from '#platform/page/index.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { callDesktopBridge } from '../../host-bridge/desktop-calls.ts'

/** Folders and accounts of a desktop program around the page. On the web there is none: nothing is chosen there. */

interface Failure {
  Cancelled: {}
  Failed: { message: string }
}

/** `branch` is empty outside a git repository. */
type FolderResults = Failure & { Picked: { folder: string; branch: string } }
export type LocalFolderPickResult = Tagged<FolderResults>
const Folder = tagged<FolderResults>()

/** `pending` names a sign-in that still needs something of the person. */
interface AuthResults extends Failure {
  SignedIn: {}
  NeedOrg: { pending: string; organizations: readonly { id: string; name: string }[] }
  VerifyEmail: { pending: string }
}
export type DesktopAuthResult = Tagged<AuthResults>
const Auth = tagged<AuthResults>()

/**
 * Two minutes to pick a folder and three to sign in, as both wait for a person; passing on an
 * organization already chosen gets thirty seconds.
 */
const FOLDER_WITHIN_MS = 120_000
const SIGN_IN_WITHIN_MS = 180_000
const ORGANIZATION_WITHIN_MS = 30_000

export const PickLocalFolder = hostCommand<{}, LocalFolderPickResult>('vantrel/PickLocalFolder', {
  mode: 'switch',
}).hosts({
  layerWeb: () => Effect.succeed(Folder.Cancelled()),
  layerDesktop: () =>
    Effect.match(callDesktopBridge('workspace.pickFolder', {}, FOLDER_WITHIN_MS), {
      onSuccess(reply) {
        // A reply that is no record, or has no folder text, ends as Cancelled, so Picked never
        // carries an empty folder.
        const { folder, branch } = recordOf(reply) ?? {}
        const chosen = textOf(folder)
        return chosen ? Folder.Picked({ folder: chosen, branch: textOf(branch) ?? '' }) : Folder.Cancelled()
      },
      onFailure: ({ message }) => Folder.Failed({ message }),
    }),
})

export const DesktopOAuthLogin = hostCommand<
  { provider: 'GoogleOAuth' | 'AppleOAuth' | 'GitHubOAuth'; emailHint?: string },
  DesktopAuthResult
>('vantrel/DesktopOAuthLogin', { mode: 'switch' }).hosts({
  layerWeb: () => Effect.succeed(Auth.Cancelled()),
  layerDesktop: ({ provider, emailHint }) => {
    const hint = emailHint?.trim()
    // A hint of blanks trims to an empty string, and spreading that adds no key, so the host is
    // not sent an empty `emailHint`.
    return signIn('account.oauthLogin', { provider, ...(hint && { emailHint: hint }) }, SIGN_IN_WITHIN_MS)
  },
})

export const DesktopSelectOrg = hostCommand<{ pending: string; organizationId: string }, DesktopAuthResult>(
  'vantrel/DesktopSelectOrg',
  { mode: 'switch' },
).hosts({
  layerWeb: () => Effect.succeed(Auth.Cancelled()),
  layerDesktop: (choice) => signIn('account.selectOrg', choice, ORGANIZATION_WITHIN_MS),
})

const signIn = (method: string, params: JsonRecord, withinMs: number) =>
  Effect.match(callDesktopBridge(method, params, withinMs), {
    onSuccess: decodeDesktopAuthResult,
    onFailure: ({ message }) => Auth.Failed({ message }),
  })

export function decodeDesktopAuthResult(value: unknown): DesktopAuthResult {
  const reply = recordOf(value)
  const pending = textOf(reply?.pending) ?? ''
  switch (reply?.state) {
    case 'cancelled':
      return Auth.Cancelled()
    case 'need-org':
      // `decodeOrganization` gives null for an entry without an id, and `listOf` leaves such
      // entries out.
      return Auth.NeedOrg({ pending, organizations: listOf(reply.organizations, decodeOrganization) })
    case 'verify-email':
      return Auth.VerifyEmail({ pending })
  }
  const isSignedIn = reply !== undefined && reply.state !== 'error' && reply.ok !== false
  return isSignedIn
    ? Auth.SignedIn()
    : Auth.Failed({ message: trimmedTextOf(reply?.message) ?? 'Log-in did not finish.' })
}

function decodeOrganization(value: unknown) {
  const told = recordOf(value)
  const id = textOf(told?.id)
  return id ? { id, name: textOf(told?.name) ?? id } : null
}
