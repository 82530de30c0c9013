import { resolveDirectory } from '../files/resolve-directory.ts'
import { type DesktopStore, getDesktopStore, type WorkspaceState } from '../settings/desktop-store.ts'

let launchWorkspace: WorkspaceState | undefined

/**
 * The folder that the program starts in: the one from the command line, else the last one. Found once; what a person
 * opens later is the runtime's to know.
 */
export function resolveLaunchWorkspace(): WorkspaceState {
  launchWorkspace ??= openWorkspace(getDesktopStore(), process.argv.slice(2))
  return launchWorkspace
}

export function openWorkspace(store: DesktopStore, args: readonly string[]): WorkspaceState {
  const stored = store.getWorkspaceState()
  const option = args.findIndex((arg) => arg === '--cwd' || arg === '--folder')
  const folder = resolveDirectory(args[option + 1] ?? '')
  if (option < 0 || !folder || folder === stored.cwd) return stored
  return { cwd: folder, recentCwds: store.saveWorkspaceState(folder, stored.recentCwds) }
}
