/*
 * Decides which executable is used and whether its version will do. A path from the settings ends
 * the search whatever comes of it; otherwise the folders of PATH and some usual ones are tried in
 * turn, and the installed copy after them. A candidate has to be an executable file and then
 * answer `--version`; if it fails to, the reason comes back as text in the result instead of a
 * rejection. The glance leaves out the version step, so it calls a file supported without having
 * run it.
 */
import { execFile } from 'node:child_process'
import { access, constants, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import type { Environment } from '../../../base/processes/login-shell-env.ts'
import { isInside } from '../../../exec/workspace/paths.ts'
import { describeAntigravityError } from './describe-error.ts'
import { unattended } from './launch-environment.ts'
import type { Runtimes } from './runtimes.ts'
import { findVersion, isSupportedAntigravityVersion, supportedRange } from './version.ts'

/** The agent's program on this computer, and what is wrong with it. */
export interface AntigravityBinaryResolution {
  /**
   * May be set although the program can't be used, for example when a chosen file is missing.
   * Callers have to look at `isSupported` as well.
   */
  readonly binaryPath: string | null
  /** Chosen by the person, installed from here, or found. */
  readonly source: 'custom' | 'managed' | 'system' | null
  readonly version: string | null
  readonly isSupported: boolean
  /** For people. */
  readonly error: string | null
}

/**
 * In milliseconds. A program that hasn't answered after 8 seconds is stopped and counts as one
 * that doesn't run.
 */
const versionLimit = 8000
const isWindows = process.platform === 'win32'
const names = isWindows ? ['agy.exe', 'agy.cmd', 'antigravity.exe'] : ['agy', 'antigravity']

/** Finds the program: the one that the settings name and no other, or a good one of the person's, or the installed one. */
export async function resolveAntigravityBinary(
  chosen: string,
  runtimes: Runtimes,
  env: Environment,
): Promise<AntigravityBinaryResolution> {
  if (chosen.trim()) return tryChosen(chosen.trim(), env)
  let second: AntigravityBinaryResolution | undefined
  for (const file of systemPaths(env)) {
    // The order matters: `isManaged` rejects for a file that doesn't exist. A link on PATH to the
    // installed copy is passed over, so that it is reported as managed later and not as the
    // person's own.
    if (!(await isProgram(file)) || (await isManaged(file, runtimes))) continue
    const found = await tryProgram(file, 'system', env)
    if (found.isSupported) return found
    // Only the first failure is kept, to have something to report. With 1.4.9 in one folder and
    // 1.5.30 in a later one, 1.4.9 is remembered here and 1.5.30 is returned.
    second ??= found
  }
  return (await tryManaged(runtimes, env)) ?? second ?? nothing
}

/** The same without starting anything: what it finds may not work. */
export async function glanceAtProgram(
  chosen: string,
  runtimes: Runtimes,
  env: Environment,
): Promise<AntigravityBinaryResolution> {
  const managed = (await runtimes.readActive())?.binaryPath
  const found = chosen.trim() ? [expandHome(chosen.trim())] : [...systemPaths(env), ...(managed ? [managed] : [])]
  for (const file of found) {
    if (!(await isProgram(file))) continue
    const source = chosen.trim() ? 'custom' : file === managed ? 'managed' : 'system'
    return { binaryPath: file, source, version: null, isSupported: true, error: null }
  }
  return nothing
}

/** What the program calls its version; null when it doesn't say. Rejects when the program doesn't run. */
export async function probeAntigravityVersion(file: string, env: Environment): Promise<string | null> {
  // `unattended` comes last and so wins over the person's own variables.
  const options = { env: { ...env, ...unattended }, timeout: versionLimit, windowsHide: true }
  const { stderr, stdout } = await promisify(execFile)(file, ['--version'], options)
  // Both streams are searched, since a program may print its version to either.
  return findVersion(`${stdout} ${stderr}`)
}

const nothing: AntigravityBinaryResolution = {
  binaryPath: null,
  source: null,
  version: null,
  isSupported: false,
  error: null,
}

async function tryChosen(chosen: string, env: Environment): Promise<AntigravityBinaryResolution> {
  const file = expandHome(chosen)
  if (await isProgram(file)) return tryProgram(file, 'custom', env)
  const error = `Configured Antigravity binary is missing or not executable: ${file}`
  return { ...nothing, binaryPath: file, source: 'custom', error }
}

/**
 * Only a lone `~` or one before a slash is replaced: `~/bin/agy` leads into the home folder, while
 * `~other/agy` is taken as a relative path.
 */
const expandHome = (file: string) => path.resolve(file.replace(/^~(?=$|[\\/])/, homedir()))

async function tryProgram(
  file: string,
  source: 'custom' | 'system',
  env: Environment,
): Promise<AntigravityBinaryResolution> {
  const about = { binaryPath: file, source }
  try {
    const version = await probeAntigravityVersion(file, env)
    if (isSupportedAntigravityVersion(version)) return { ...about, version, isSupported: true, error: null }
    const error = `Antigravity CLI ${version ?? 'unknown'} is incompatible (${supportedRange}).`
    return { ...about, version, isSupported: false, error: `${error} Update it, then press Test.` }
  } catch (error) {
    return { ...about, version: null, isSupported: false, error: describeAntigravityError(error, 'Antigravity CLI') }
  }
}

/** A copy that isn't what was installed any more is of no use. */
async function tryManaged(runtimes: Runtimes, env: Environment): Promise<AntigravityBinaryResolution | undefined> {
  const active = await runtimes.readActive()
  if (!active || !(await isProgram(active.binaryPath))) return undefined
  // The source given here is only a placeholder that the last line replaces.
  const found = await tryProgram(active.binaryPath, 'system', env)
  // A record of 1.5.30 whose file says 1.5.22 is dropped. One that tells no version is kept, so
  // that its error reaches the person.
  if (found.version !== null && found.version !== active.version) return undefined
  return { ...found, source: 'managed' }
}

function systemPaths(env: Environment): string[] {
  // Windows often spells it `Path`, and a plain object, unlike `process.env`, doesn't ignore case.
  const [, searched = ''] = Object.entries(env).find(([name]) => name.toUpperCase() === 'PATH') ?? []
  const home = homedir()
  const usual = isWindows
    ? [path.join(env.LOCALAPPDATA ?? home, 'agy', 'bin'), path.join(home, '.gemini', 'bin')]
    : [path.join(home, '.local/bin'), path.join(home, '.gemini/bin'), '/opt/homebrew/bin', '/usr/local/bin']
  // Empty parts, as in `/a::/b`, are dropped, because joined with a name they would mean the
  // current folder.
  const folders = [...searched.split(path.delimiter).map((folder) => folder.trim()), ...usual].filter(Boolean)
  // A usual folder is often on PATH already; without the set its programs would be started twice.
  return [...new Set(folders.flatMap((folder) => names.map((name) => path.join(folder, name))))]
}

export async function isProgram(file: string): Promise<boolean> {
  const about = await stat(file).catch(() => undefined)
  if (!about?.isFile()) return false
  return (
    isWindows ||
    (await access(file, constants.X_OK).then(
      () => true,
      () => false,
    ))
  )
}

async function isManaged(file: string, { folder }: Runtimes): Promise<boolean> {
  // Links are resolved on both sides, or a link from elsewhere into this folder wouldn't be
  // noticed. The folder may not exist before the first installation.
  const root = await realpath(folder).catch(() => folder)
  return isInside(root, await realpath(file))
}
