import { Effect } from 'effect'
import { command, hostCommand } from '#platform/page/index.ts'
import { openExternalUrl } from '../../host-bridge/desktop-calls.ts'
import {
  clearLocalWorkspaceState,
  persistWorkspaceContext,
  rememberSessionEnvironment,
  type WorkspaceContext,
} from '../sync/local-workspace.ts'
import { WriteOutcome } from './write.ts'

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

const ok = () => Effect.succeed(WriteOutcome.Ok())

/** Marks the place from which a page tries the cloud anew. There is nothing to ask for. */
export const ResetCloudSync = hostCommand<{}, WriteOutcome>('vantrel/ResetCloudSync', { mode: 'queue' }).hosts({
  layerBrowser: ok,
  layerNoop: ok,
})
