/*
 * Answers what pages ask about the active folder: list, search, read, write, reveal, open in
 * another program. Handlers take the host first and the page's arguments second, and pass those
 * arguments through the field helpers before use. Reveal and open first resolve the path against
 * the active folder and go on with the absolute path they get back. Picking and switching change
 * the active folder itself, and both depend on the same sign-in check.
 */
import type { FileCalls } from '#shared/ipc/calls/files.ts'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { revealInFileManager } from '../../host/windows/reveal.ts'
import { detectExternalApps, openPathInExternalApp } from './external-apps.ts'
import { readWorkspaceFile, writeWorkspaceFile } from './workspace-file.ts'
import type { WorkspaceHost } from './workspace-host.ts'
import { listWorkspaceDir, searchWorkspaceFiles } from './workspace-listing.ts'
import { resolveWorkspacePath } from './workspace-path.ts'

export interface FileHost extends WorkspaceHost {
  readonly prefs: { readonly preferredEditor: string; readonly selectedModel: string }
  readonly authVerified: boolean
  readonly localOnlyMode: boolean
  /** Asks the person before it opens a folder that wasn't open before. */
  requestWorkingDirectory(
    folder: string,
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly reason: string }>
}

const foundFiles = 60
const mostFoundFiles = 200

/** What pages do with the files of the active folder. */
export const fileInvokes = invokeFamily<FileCalls, FileHost>({
  ideListDir: ({ activeCwd }, { relDir }) => listWorkspaceDir(activeCwd, textOf(relDir) ?? ''),
  async ideSearchFiles({ activeCwd }, { query, limit }) {
    // Rounded down, then kept from 1 to 200: a limit of 500 gives 200, 2.9 gives 2, 0 gives 1, and
    // no limit gives 60.
    const most = Math.min(Math.max(Math.floor(numberOf(limit) ?? foundFiles), 1), mostFoundFiles)
    return { files: await searchWorkspaceFiles(activeCwd, textOf(query) ?? '', most) }
  },
  ideReadFile: async ({ activeCwd }, { relPath }) => ({
    ...(await readWorkspaceFile(activeCwd, textOf(relPath) ?? '')),
  }),
  async ideWriteFile({ activeCwd, windowBus }, { relPath, content }) {
    const text = textOf(content)
    // Compared with undefined instead of tested for truth, so an empty string isn't refused here.
    if (text === undefined) return { ok: false, error: 'File content is required.' }
    const saved = await writeWorkspaceFile(activeCwd, textOf(relPath) ?? '', text)
    if (saved.ok) {
      // Not awaited: the page hears about its save without waiting for git, and a failed refresh
      // is logged but doesn't turn the save into a failure.
      windowBus
        .refreshGitStatusAndPush({ fresh: true })
        .catch((error) => logNonFatalError('desktop/git', error, 'saved-file'))
    }
    return saved
  },
  async ideRevealPath({ activeCwd }, { relPath }) {
    const found = await resolveWorkspacePath(activeCwd, textOf(relPath) ?? '')
    if (!found) return { ok: false, error: missing }
    return (await revealInFileManager(found.absPath)) ? { ok: true } : { ok: false, error: noFileManager }
  },
  ideDetectApps: async () => ({ apps: await detectExternalApps() }),
  async ideOpenInApp({ activeCwd, prefs }, { appId, relPath }) {
    const found = await resolveWorkspacePath(activeCwd, textOf(relPath) ?? '')
    if (!found) return { ok: false, error: missing }
    return openPathInExternalApp(trimmedTextOf(appId) ?? prefs.preferredEditor, found.absPath)
  },
  idePickFolder: pickFolder,
  idePickDirectory: pickFolder,
  // The host isn't destructured here, because `activeCwd` has to be read again after the switch.
  async ideSwitchFolder(host, { path }) {
    const folder = trimmedTextOf(path)
    const refuse = (error: string) => ({ ok: false, cwd: host.activeCwd, error })
    if (!folder) return refuse('Folder path is required.')
    if (!mayChangeFolder(host)) return refuse('Authentication required.')
    const change = await host.requestWorkingDirectory(folder)
    if (change.ok) return { ok: true, cwd: host.activeCwd }
    // Marked apart from the failures, so that a page can tell a person's "no" from an error.
    if (change.reason === 'canceled') return { ...refuse('Workspace switch canceled.'), canceled: true }
    return refuse(change.reason === 'invalid' ? 'Folder does not exist.' : 'Could not switch workspace folder.')
  },
})

/**
 * The handlers above read these only when they are called, after the module has run. `pickFolder`
 * is read while the family is built, which works because function declarations are hoisted.
 */
const missing = 'Path not found in workspace.'
const noFileManager = 'No program here opens folders'

/**
 * Without permission no picker opens, yet the answer has the same shape: the folder that is still
 * active, and its branch.
 */
async function pickFolder(host: FileHost) {
  if (mayChangeFolder(host)) await host.pickWorkingDirectory()
  const { branch } = await host.windowBus.refreshGitStatusAndPush()
  return { cwd: host.activeCwd, branch }
}

const mayChangeFolder = ({ authVerified, localOnlyMode, prefs }: FileHost) =>
  authVerified || localOnlyMode || shouldBypassCloudAuthForSubmit(prefs.selectedModel)
