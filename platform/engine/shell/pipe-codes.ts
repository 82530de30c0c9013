import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { ShellCreateEvent } from '../contract/plugin.ts'

interface PipeShell {
  /** What the shell reads before a command. Programs that it starts must not find this in their surroundings. */
  readonly variable: 'BASH_ENV' | 'ZDOTDIR'
  /** What the variable says: the file, or the folder that holds it. */
  readonly value: (folder: string, file: string) => string
  readonly codes: string
  /** Reads the person's own file, which the variable keeps from being read. */
  readonly goOn: string
}

const startFile = '.zshenv'

const pipeShells: Readonly<Record<string, PipeShell>> = {
  bash: {
    variable: 'BASH_ENV',
    value: (_, file) => file,
    codes: 'PIPESTATUS',
    goOn: 'if [ -n "$BASH_ENV" ]; then . "$BASH_ENV"; fi',
  },
  zsh: {
    variable: 'ZDOTDIR',
    value: (folder) => folder,
    codes: 'pipestatus',
    goOn: `if [ -f "\${ZDOTDIR:-$HOME}/${startFile}" ]; then . "\${ZDOTDIR:-$HOME}/${startFile}"; fi`,
  },
}

export interface WatchedPipe {
  /** The surroundings that the command gets. */
  readonly env: ShellCreateEvent['env']
  /** The exit codes of its last pipe, when it has ended; undefined when its shell hasn't told them. */
  readonly codes: () => Promise<readonly number[] | undefined>
}

/**
 * Lets the shell of a command tell how each part of a pipe has ended: `npm test | tail` itself ends well when the tests
 * fail. Text, output and exit code of the command stay as they are. What is needed for it lies in `folder` meanwhile.
 */
export async function watchPipe({ command, env, shell }: ShellCreateEvent, folder: string): Promise<WatchedPipe> {
  const unwatched: WatchedPipe = { env, codes: async () => undefined }
  const pipeShell = pipeShells[basename(shell, '.exe')]
  // With this variable bash would leave ours to the programs that it starts.
  if (!pipeShell || !command.includes('|') || env.POSIXLY_CORRECT !== undefined) return unwatched
  const { codes, goOn, value, variable } = pipeShell
  const file = join(folder, startFile)
  const own = env[variable]
  const script = [
    own === undefined ? `unset ${variable}` : `export ${variable}=${quoted(own)}`,
    // In a group, so that nothing of it is seen when the command traces its steps.
    `trap ${quoted(`{ echo "\${${codes}[@]}" >| ${quoted(file)}; } 2>/dev/null`)} EXIT`,
    goOn,
  ]
  try {
    await mkdir(folder, { recursive: true })
    await writeFile(file, script.join('\n'))
  } catch {
    return unwatched // The command matters more.
  }
  return {
    env: { ...env, [variable]: value(folder, file) },
    async codes() {
      const told = await readFile(file, 'utf8').catch(() => '')
      await rm(folder, { recursive: true, force: true })
      return /^[\d ]+\n$/.test(told) ? told.trim().split(' ').map(Number) : undefined
    },
  }
}

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`
