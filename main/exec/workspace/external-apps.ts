/*
 * Finds out which known editors, terminals and file managers this computer has, and opens a path
 * in one of them. Both halves share the tables, one for each platform: detection looks for the
 * files that an entry names, and `openingCommand` turns the entry with the wanted id into a
 * program and its arguments. A missing target or a failed start comes back as `ok: false` with a
 * text.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { access, constants, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type { ExternalApp } from '#shared/ipc/calls/files.ts'
import { messageOf } from '#shared/text/message-of.ts'

const anyones = ['/Applications', path.join(homedir(), 'Applications')]
/** Id, name, kind, the name by which the system opens it, and the folders in which it may lie. */
const macApps = [
  ['cursor', 'Cursor', 'editor', 'Cursor', anyones],
  ['vscode', 'VS Code', 'editor', 'Visual Studio Code', anyones],
  ['zed', 'Zed', 'editor', 'Zed', anyones],
  ['xcode', 'Xcode', 'editor', 'Xcode', ['/Applications']],
  ['ghostty', 'Ghostty', 'terminal', 'Ghostty', anyones],
  ['iterm', 'iTerm', 'terminal', 'iTerm', anyones],
  ['terminal', 'Terminal', 'terminal', 'Terminal', ['/System/Applications/Utilities']],
  ['finder', 'Finder', 'file-manager', 'Finder', ['/System/Library/CoreServices']],
] as const
/** The same for programs on the search path: any of the last ones tells that the app is there. */
const windowsApps = [
  ['vscode', 'VS Code', 'editor', 'code', ['code.cmd', 'code.exe']],
  ['cursor', 'Cursor', 'editor', 'cursor', ['cursor.cmd', 'cursor.exe']],
  ['explorer', 'File Explorer', 'file-manager', 'explorer.exe', ['explorer.exe']],
] as const
const linuxApps = [
  ['cursor', 'Cursor', 'editor', 'cursor', ['cursor']],
  ['vscode', 'VS Code', 'editor', 'code', ['code']],
  ['zed', 'Zed', 'editor', 'zed', ['zed']],
  ['files', 'File Manager', 'file-manager', 'xdg-open', ['xdg-open']],
] as const

/** The programs of this computer in which people look at their files. */
export async function detectExternalApps(): Promise<readonly ExternalApp[]> {
  const isMac = process.platform === 'darwin'
  const apps = isMac ? macApps : process.platform === 'win32' ? windowsApps : linuxApps
  const search = (process.env.PATH ?? '').split(path.delimiter).filter(Boolean)
  const found = await Promise.all(
    apps.map(async ([id, name, kind, program, places]) => {
      // On macOS an app is one bundle, such as `/Applications/Zed.app`. Elsewhere each file name
      // is tried in each folder of the search path: two names and ten folders make twenty
      // candidates.
      const files = isMac
        ? places.map((folder) => path.join(folder, `${program}.app`))
        : places.flatMap((file) => search.map((folder) => path.join(folder, file)))
      return (await isAnyThere(files)) ? [{ id, name, kind }] : []
    }),
  )
  return found.flat()
}

/**
 * `Promise.any` also rejects for an empty list, so with an empty search path no app counts as
 * there.
 */
const isAnyThere = (files: readonly string[]) =>
  Promise.any(files.map((file) => access(file, constants.X_OK))).then(
    () => true,
    () => false,
  )

/** The app gets a life of its own. */
export async function openPathInExternalApp(appId: string, target: string): Promise<{ ok: boolean; error?: string }> {
  const stats = await stat(target).catch(() => undefined)
  if (!stats) return { ok: false, error: 'Target path does not exist.' }
  // Only macOS gives an empty command for an unknown id. The other platforms fall back to their
  // file manager or to `xdg-open`.
  const [program, ...args] = openingCommand(appId, target, stats.isDirectory())
  if (!program) return { ok: false, error: `Unknown app: ${appId}` }
  try {
    const isWindows = process.platform === 'win32'
    // On Windows `openingCommand` has already set the quotes, and Node would otherwise add its own
    // and escape these.
    const options = { detached: true, windowsHide: true, windowsVerbatimArguments: isWindows } as const
    const child = spawn(program, args, { ...options, stdio: 'ignore' })
    // A program that can't be started is told by an `error` event, not by an exception from
    // `spawn`. `once` rejects on that event, which brings it to the `catch`.
    await once(child, 'spawn')
    child.unref()
    return { ok: true }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

function openingCommand(appId: string, target: string, isFolder: boolean): readonly string[] {
  if (process.platform === 'darwin') {
    const [, , , application] = macApps.find(([id]) => id === appId) ?? []
    // With `-R` Finder shows the file selected in its folder, where a plain `open` would start the
    // file's default app.
    if (application === 'Finder') return isFolder ? ['open', target] : ['open', '-R', target]
    return application ? ['open', '-a', application, target] : []
  }
  if (process.platform === 'win32') {
    // With `/s`, `cmd.exe` takes off the first and the last quote only: from `"code "C:\a b.ts""`
    // it runs `code "C:\a b.ts"`, and the space stays within the path.
    const editor = windowsApps.find(([id, , kind]) => id === appId && kind === 'editor')?.[3]
    // They are scripts, which only the command interpreter runs. A path holds no quotes there.
    return editor ? ['cmd.exe', '/d', '/s', '/c', `"${editor} "${target}""`] : ['explorer.exe', `"${target}"`]
  }
  return [linuxApps.find(([id]) => id === appId)?.[3] ?? 'xdg-open', target]
}
