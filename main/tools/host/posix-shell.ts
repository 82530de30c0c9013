import { gitBash } from '#platform/engine/index.ts'

/**
 * What runs a line written for `sh`: on Windows the bash that comes with Git. Elsewhere it leads a process group of its own,
 * so that `endGroup` ends all that it has started. It needs no login shell: the program has taken in the folders of its
 * person's own at the start, and a login shell would replace them.
 */
export function posixShell(): { readonly program: string; readonly detached: boolean } {
  const isWindows = process.platform === 'win32'
  return { program: isWindows ? (gitBash() ?? 'sh') : '/bin/sh', detached: !isWindows }
}
