import { desktopShell } from '../../base/shell.ts'

/** Shows a file or folder in the file manager. False when either doesn't exist. */
export async function revealInFileManager(path: string): Promise<boolean> {
  const target = path.trim()
  return target !== '' && desktopShell.files.showInFolder(target)
}
