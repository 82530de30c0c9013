import type { UntypedCalls } from '#shared/ipc/calls/call.ts'
import { textOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { readWorkspaceFile } from './workspace-file.ts'
import type { WorkspaceHost } from './workspace-host.ts'

/** What pages do with the files of the active folder. */
export const fileInvokes = invokeFamily<UntypedCalls, Pick<WorkspaceHost, 'activeCwd'>>({
  ideReadFile: async ({ activeCwd }, { relPath }) => ({
    ...(await readWorkspaceFile(activeCwd, textOf(relPath) ?? '')),
  }),
})
