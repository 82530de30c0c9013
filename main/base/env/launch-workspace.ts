import path from 'node:path'
import { hearFrom, isSilent, resolveDirectory } from '../files/resolve-directory.ts'
import { type DesktopStore, getDesktopStore, type WorkspaceState } from '../settings/desktop-store.ts'

export interface LaunchWorkspace extends WorkspaceState {
  /** Where the program should have started: it isn't there, or its drive doesn't answer. */
  readonly missingFolder?: string
}

let launchWorkspace: LaunchWorkspace | undefined

/** To be awaited before the first window asks for them. */
export const hearFromLaunchFolders = (): Promise<void> =>
  hearFrom(...getDesktopStore().rememberedFolders(), namedFolder(process.argv.slice(2)))

/**
 * The folder that the program starts in: the one from the command line, else the last one. Found once; what a person
 * opens later is the runtime's to know.
 */
export function resolveLaunchWorkspace(): LaunchWorkspace {
  launchWorkspace ??= openWorkspace(getDesktopStore(), process.argv.slice(2))
  return launchWorkspace
}

export function openWorkspace(store: DesktopStore, args: readonly string[]): LaunchWorkspace {
  const stored = store.getWorkspaceState()
  const folder = askedFolder(args)
  if (!folder) {
    const named = namedFolder(args)
    const [last = ''] = store.rememberedFolders()
    const missingFolder = isSilent(named) ? named : resolveDirectory(last) ? '' : last
    return { ...stored, ...(missingFolder && { missingFolder }) }
  }
  if (folder === stored.cwd) return stored
  return { cwd: folder, recentCwds: store.saveWorkspaceState(folder, stored.recentCwds) }
}

/** The folder that a command line names, if there is one. */
export const askedFolder = (args: readonly string[]): string | null => resolveDirectory(namedFolder(args))

/** The same, whether or not it is there; "" for none. It may have been typed in another folder than this process's. */
export function namedFolder(args: readonly string[], typedIn = process.cwd()): string {
  const option = args.findIndex((arg) => arg === '--cwd' || arg === '--folder')
  const named = option < 0 ? '' : (args[option + 1]?.trim() ?? '')
  return named && !named.startsWith('~') ? path.resolve(typedIn, named) : named
}
