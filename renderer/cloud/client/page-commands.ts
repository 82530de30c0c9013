import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { openExternalUrl } from '../../host-bridge/desktop-calls.ts'
import {
  clearLocalWorkspaceState,
  persistWorkspaceContext,
  rememberSessionEnvironment,
  type WorkspaceContext,
} from '../sync/local-workspace.ts'

/** Loads another page in place of this one. */
export const NavigateLocation = command<{ href: string }>('vantrel/NavigateLocation', ({ href }) =>
  Effect.sync(() => location.assign(href)),
)

/** Only encrypted pages of the web are opened. */
export const OpenExternalLink = command<{ url: string }>('vantrel/OpenExternalLink', ({ url }) =>
  Effect.sync(() => {
    if (url.trim().startsWith('https://')) openExternalUrl(url)
  }),
)

/** Remembers where the person works, also for the session; `clear` forgets it all. */
export const PersistWorkspaceContext = command<
  Pick<WorkspaceContext, 'activeTeamId' | 'activeProjectId'> &
    Partial<WorkspaceContext> & { readonly sessionId?: string; readonly clear?: boolean }
>('vantrel/PersistWorkspaceContext', ({ clear, sessionId, ...context }) =>
  Effect.sync(() => {
    if (clear) return clearLocalWorkspaceState()
    persistWorkspaceContext(context)
    const { accountId, activeEnvId } = context
    if (sessionId && activeEnvId !== undefined) rememberSessionEnvironment(sessionId, activeEnvId, accountId)
  }),
)
