import { textOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../../host/runtime/desktop-runtime.ts'
import { readWorkspaceFile } from './workspace-file.ts'

/** What pages do with the files of the active folder. */
export const fileInvokes = invokeFamily<Pick<DesktopRuntime, 'activeCwd'>>({
  ideReadFile: async ({ activeCwd }, { relPath }) => ({
    ...(await readWorkspaceFile(activeCwd, textOf(relPath) ?? '')),
  }),
})
