import { execFile } from 'node:child_process'
import { access, constants, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { augmentPath, type Environment } from '../../base/processes/login-shell-env.ts'

/** From this version on it reads its tool servers from its input. On the command line others could read their keys. */
const readsServersFromInput = [2, 1, 326]
const versionLimitMs = 8000

/** The program that the person has installed; null without one. A chosen one that doesn't work isn't replaced by another. */
export async function findClaudeBinary(chosen: string, { PATH = '' }: Environment): Promise<string | null> {
  if (chosen) {
    const file = chosen.startsWith('~/') ? path.join(homedir(), chosen.slice(2)) : chosen
    return (await isProgram(file)) ? file : null
  }
  const name = process.platform === 'win32' ? 'claude.exe' : 'claude'
  const folders = [...augmentPath(PATH).split(path.delimiter), path.join(homedir(), '.claude/local')]
  for (const folder of folders) {
    const file = path.join(folder, name)
    if (await isProgram(file)) return file
  }
  return null
}

const isProgram = (file: string) =>
  Promise.all([stat(file), access(file, constants.X_OK)]).then(
    ([stats]) => stats.isFile(),
    () => false,
  )

/** Whether somebody has signed in with the program itself, as far as its files tell. */
export async function hasClaudeLogin({ CLAUDE_CONFIG_DIR = '' }: Environment): Promise<boolean> {
  const folder = CLAUDE_CONFIG_DIR.trim() || path.join(homedir(), '.claude')
  const files = ['.credentials.json', 'credentials.json', 'settings.json'].map((name) => path.join(folder, name))
  const found = [...files, path.join(homedir(), '.claude.json')].map((file) => access(file))
  return Promise.any(found).then(
    () => true,
    () => false,
  )
}

export interface ClaudeVersion {
  /** `2.1.326`, or whatever the program says of itself. */
  readonly text: string
  readonly readsServersFromInput: boolean
}

/** Fails when the program can't be run. */
export async function readClaudeVersion(program: string, env: Environment): Promise<ClaudeVersion> {
  const run = promisify(execFile)
  const { stdout, stderr } = await run(program, ['--version'], { env, timeout: versionLimitMs, windowsHide: true })
  const said = stdout.trim() || stderr.trim()
  const numbers = /(\d+)\.(\d+)\.(\d+)/.exec(said)?.slice(1).map(Number)
  return { text: numbers?.join('.') ?? said, readsServersFromInput: numbers !== undefined && isNewEnough(numbers) }
}

function isNewEnough(version: readonly number[]): boolean {
  const differing = readsServersFromInput.findIndex((wanted, index) => version[index] !== wanted)
  return differing < 0 || version[differing]! > readsServersFromInput[differing]!
}
