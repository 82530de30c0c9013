/*
 * Finds a browser to start. A path from the environment is taken as it stands; otherwise
 * `candidates` lists paths by platform without touching the disk, and the first one that
 * `isProgram` accepts wins, so the order of the lists is the order of preference.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const linuxPrograms = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
]
const macApps = ['Google Chrome', 'Chromium', 'Microsoft Edge']
const windowsPrograms = ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe']

/** The program of the installed browser, or null. `VX_BROWSER_PATH` wins; "none" stands for no browser at all. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env, platform = process.platform): string | null {
  const chosen = env.VX_BROWSER_PATH?.trim()
  if (chosen) return chosen === 'none' ? null : chosen
  return candidates(env, platform).find(isProgram) ?? null
}

function candidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '', 'Applications')]
    // Folder before app: Chromium in `/Applications` wins over Chrome in the home.
    return folders.flatMap((folder) => macApps.map((app) => join(folder, `${app}.app`, 'Contents/MacOS', app)))
  }
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LocalAppData ?? env.LOCALAPPDATA]
    return windowsPrograms.flatMap((program) => folders.filter((f) => f).map((folder) => join(folder!, program)))
  }
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder)
  // Name before folder: `chromium` in the last folder of `PATH` wins over `google-chrome` in the
  // first.
  return linuxPrograms.flatMap((program) => folders.map((folder) => join(folder, program)))
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    // Folders can pass the check for execution, too.
    return statSync(path).isFile()
  } catch {
    return false
  }
}
