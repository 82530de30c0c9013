/*
 * Works out where the program lies, which release it is, and which data folder and locale the
 * system gives it. It climbs from the entry file to the nearest folder with a package.json, and
 * takes a readable build-info.json in its resources as the sign of a packaged release.
 */
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

/** Where the program lies and which release it is. */
export interface Program {
  appPath: string
  resourcesPath: string
  isPackaged: boolean
  version: string
}

export function describeProgram(entry: string): Program {
  const appPath = folderWith('package.json', dirname(entry))
  const resourcesPath = join(appPath, 'resources')
  const release = readJson(join(resourcesPath, 'build-info.json'))
  // A release without a version gives 0.0.0; package.json is asked only when there is no release.
  const version = (release ?? readJson(join(appPath, 'package.json')))?.version
  return {
    appPath,
    resourcesPath,
    isPackaged: release !== null,
    version: typeof version === 'string' ? version : '0.0.0',
  }
}

/** The folder in which an OS wants a program's data. */
export function defaultUserDataPath(name: string, env: NodeJS.ProcessEnv): string {
  const home = env.HOME || homedir()
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', name)
  if (process.platform === 'win32') return join(env.APPDATA ?? join(home, 'AppData', 'Roaming'), name)
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), name)
}

export function systemLocale(): string {
  const { locale } = Intl.DateTimeFormat().resolvedOptions()
  // A locale such as "en-US-u-va-posix" becomes "en-US".
  return locale.includes('posix') ? 'en-US' : locale
}

function folderWith(file: string, start: string): string {
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, file))) return folder
    // The root is its own parent, which ends the climb.
    if (folder === dirname(folder)) return start
  }
}

function readJson(path: string): Record<string, unknown> | null {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return null
  }
}
