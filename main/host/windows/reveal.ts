import { desktopShell } from '../../base/shell.ts'

/** Shows a file or folder in the file manager. False when it doesn't exist. */
export function revealInFileManager(path: string): boolean {
  const target = path.trim()
  return target !== '' && desktopShell.files.showInFolder(target)
}
