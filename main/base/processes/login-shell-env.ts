import { spawn } from 'node:child_process'
import { homedir, userInfo } from 'node:os'
import path from 'node:path'
import { privateVariables } from '../env/key-env.ts'
import { isSmokeExit } from '../env/smoke-env.ts'
import { hearFrom, isSilent } from '../files/resolve-directory.ts'
import { statsOf } from '../files/stats-of.ts'
import { killProcessTree } from './process.ts'

/**
 * The environment that programs of the person's own are started with. A desktop starts us with hardly any, in which
 * their tools would not be found, so the login shell is asked for its own once.
 */
export type Environment = Readonly<Record<string, string>>

const probeLimit = 4500

/** Where people's tools are, whatever the shell says. */
const toolFolders = (home: string) => [
  `${home}/.vantrel/bin`,
  `${home}/.cargo/bin`,
  `${home}/.local/share/pnpm`,
  `${home}/Library/pnpm`,
  `${home}/.local/bin`,
  '/opt/homebrew/bin',
  '/opt/homebrew/sbin',
  '/usr/local/bin',
  '/nix/var/nix/profiles/default/bin',
  '/usr/bin',
  '/bin',
  '/usr/sbin',
  '/sbin',
]

/**
 * What a login begins with. The asked shell gets no more: what it finds in its PATH already, it may leave behind other
 * folders.
 */
const systemFolders = [
  ...['/usr/local/sbin', '/usr/local/bin', '/usr/sbin', '/usr/bin', '/sbin', '/bin'],
  ...['/usr/local/games', '/usr/games', '/snap/bin'],
]

let found: Environment | undefined
let search: Promise<Environment> | undefined

/** Asks the login shell once, for at most 4.5 s, and takes its folders into this process's own PATH. Never fails. */
export function resolveLoginShellEnv(): Promise<Environment> {
  search ??= findEnvironment().then((env) => {
    found = env
    return env
  })
  return search
}

/** For those who can't wait: the same when it's known, until then what this process has. */
export function snapshotProcessEnv(): Environment {
  if (found) return found
  const own = Object.fromEntries(
    Object.entries(process.env).filter((entry): entry is [string, string] => entry[1] !== undefined),
  )
  // Windows may call it `Path`, and finds it by either name only here.
  return { ...own, PATH: augmentPath(process.env.PATH ?? '') }
}

let onlyAtLogin: Environment = {}

/**
 * What agents' commands get besides, so that they build with the tools of the person's terminal, as by `JAVA_HOME`. Nothing
 * until the shell has answered.
 */
export const loginVariables = (): Environment => onlyAtLogin

/** The only other one that builds need and that can hold no key: addresses of packages that aren't public. */
const harmlessVariables = ['GOPRIVATE']
/** They tell where the shell was and where manuals are. */
const notForBuilds = ['PWD', 'OLDPWD', 'MANPATH', 'INFOPATH']

/** Any variable may be a key, unless it holds nothing but existing folders. */
async function findLoginVariables(login: Environment): Promise<Environment> {
  const found = Object.entries(login).map(async ([name, value]) => {
    if (notForBuilds.includes(name)) return []
    if (harmlessVariables.includes(name)) return [[name, value]]
    // `LD_LIBRARY_PATH=/opt/lib:$LD_LIBRARY_PATH` often ends in nothing, which would mean the project.
    const folders = foldersIn(value).filter(Boolean)
    return folders.length > 0 && (await areFolders(folders)) ? [[name, folders.join(':')]] : []
  })
  return Object.fromEntries((await Promise.all(found)).flat())
}

async function areFolders(folders: readonly string[]): Promise<boolean> {
  if (!folders.every(path.isAbsolute)) return false
  await hearFrom(...folders)
  return folders.every((folder) => !isSilent(folder) && statsOf(folder)?.isDirectory())
}

async function findEnvironment(): Promise<Environment> {
  const own = snapshotProcessEnv()
  const shell = loginShell()
  // Nushell has another command line, and Windows programs get all from the system.
  if (process.platform === 'win32' || isSmokeExit() || path.basename(shell).toLowerCase() === 'nu') return own
  const login = await probeLoginShellEnv(shell)
  if (!login) return own
  const loginFolders = foldersIn(login.PATH)
  // What a terminal has added, such as an active venv, stays in front.
  const added = foldersIn(process.env.PATH).filter((folder) => ![...loginFolders, ...systemFolders].includes(folder))
  process.env.PATH = augmentPath([...added, ...loginFolders, own.PATH].join(':'))
  onlyAtLogin = await findLoginVariables(login)
  return { ...login, ...own, PATH: process.env.PATH }
}

const foldersIn = (searchPath = '') => searchPath.split(':')

/** What a shell has set up when a person logs in, or null. Without the program's own keys, which no other may get. */
export async function probeLoginShellEnv(shell: string, limitMs = probeLimit): Promise<Environment | null> {
  // Many tools set themselves up only for shells that people type into. Some take seconds for that, so both begin at once.
  const outputs = ['-il', '-l'].map((mode) => runShell(shell, [mode, '-c', 'env -0'], limitMs))
  for (const output of outputs) {
    const env = parseEnvironment(await output)
    for (const name of [...privateVariables, 'VX_SPARK_MNEMONIC']) delete env[name]
    if (Object.keys(env).length > 0) return env
  }
  return null
}

/** What the shell has printed; empty when it failed or hangs. */
function runShell(shell: string, args: string[], limitMs: number): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>()
  // In a session of its own: an interactive shell would take the terminal that we were started from.
  const env = { ...process.env, PATH: systemFolders.join(':') }
  const child = spawn(shell, args, { env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  let output = ''
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text
  })
  const endWithUs = () => killGroup(child.pid)
  process.once('exit', endWithUs) // whoever quits right after the start doesn't wait for an answer
  const settle = () => {
    process.off('exit', endWithUs)
    clearTimeout(limit)
    resolve(child.exitCode === 0 ? output : '')
  }
  const limit = setTimeout(() => {
    // When the shell has ended, something that it left running holds its output open, and may go on.
    if (child.exitCode === null && child.pid) void killProcessTree(child.pid)
    settle()
  }, limitMs)
  child.on('error', settle)
  child.on('close', settle)
  return promise
}

function killGroup(leader: number | undefined) {
  try {
    if (leader) process.kill(-leader, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}

/** Reads `env -0`. Start scripts may have printed something before the first name. */
function parseEnvironment(output: string): Record<string, string> {
  const variables = output.split('\0').flatMap((variable) => {
    const [, name, value] = /^(?:[^=]*\n)?([^=\n]+)=([\s\S]*)$/.exec(variable) ?? []
    return name === undefined ? [] : [[name, value]]
  })
  return Object.fromEntries(variables)
}

/** A PATH with the usual folders for tools behind its own, each once. */
export function augmentPath(searchPath: string, home = homedir()): string {
  const folders = [...searchPath.split(path.delimiter), ...(process.platform === 'win32' ? [] : toolFolders(home))]
  return [...new Set(folders.map((folder) => folder.trim()).filter(Boolean))].join(path.delimiter)
}

function loginShell(): string {
  const configured = process.env.SHELL?.trim()
  if (configured) return configured
  try {
    return userInfo().shell || '/bin/sh'
  } catch {
    return '/bin/sh'
  }
}
