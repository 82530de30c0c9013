import type { FileCalls } from '#shared/ipc/calls/files.ts'
import { textOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { readWorkspaceFile } from './workspace-file.ts'
import type { WorkspaceHost } from './workspace-host.ts'

/** What pages do with the files of the active folder. */
export const fileInvokes = invokeFamily<FileCalls, WorkspaceHost>({
  ideReadFile: async ({ activeCwd }, { relPath }) => ({
    ...(await readWorkspaceFile(activeCwd, textOf(relPath) ?? '')),
  }),
  idePickFolder: pickFolder,
  idePickDirectory: pickFolder,
})

async function pickFolder(host: WorkspaceHost) {
  await host.pickWorkingDirectory()
  const { branch } = await host.windowBus.refreshGitStatusAndPush()
  return { cwd: host.activeCwd, branch }
}
