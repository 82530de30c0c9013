import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { Effect } from 'effect'
import { EngineToolError, engineNames } from '../contract/common.ts'

export interface Search {
  readonly cwd: string
  readonly arguments: readonly string[]
  readonly limit: number
  /** Which lines of the output to keep; all when left out. */
  readonly keep?: (line: string) => boolean
}

export interface Found {
  readonly lines: readonly string[]
  /** There was more than the limit, or no time to find it. */
  readonly more: boolean
}

/** A search through the whole system may come to files that never end. */
const timeLimitMs = 60_000

/** Files that the project's own ignore files name are left out, also where there is no repository. */
const everySearch = [
  '--no-config',
  '--no-require-git',
  '--hidden',
  '--glob=!.git',
  `--glob=!${engineNames.projectFolder}`,
]

/** Runs ripgrep until it has found enough. Interrupting it ends the process. */
export const ripgrep = (search: Search): Effect.Effect<Found, EngineToolError> =>
  Effect.tryPromise({
    try: (signal) => run(search, signal),
    catch: (error) => new EngineToolError({ message: `The search failed: ${(error as Error).message}` }),
  })

async function run({ cwd, arguments: rest, limit, keep = () => true }: Search, signal: AbortSignal): Promise<Found> {
  const { rgPath } = await import('@vscode/ripgrep')
  const program = spawn(rgPath, [...everySearch, ...rest], { cwd, signal, stdio: ['ignore', 'pipe', 'pipe'] })
  let isLate = false
  const limiting = setTimeout(() => {
    isLate = program.kill()
  }, timeLimitMs)
  const collect = async (): Promise<Found> => {
    const lines: string[] = []
    let begun = ''
    for await (const text of program.stdout.setEncoding('utf8')) {
      const arrived = (begun + text).split(/\r?\n/)
      begun = arrived.pop() ?? ''
      lines.push(...arrived.filter(keep))
      if (lines.length > limit) {
        program.kill()
        return { lines: lines.slice(0, limit), more: true }
      }
    }
    return { lines, more: isLate }
  }
  const [found, complaints, [code]] = await Promise.all([
    collect(),
    program.stderr.setEncoding('utf8').toArray(),
    once(program, 'close'),
  ]).finally(() => clearTimeout(limiting))
  if (isLate && found.lines.length === 0) throw new Error('it took too long. Search in a smaller folder.')
  // It also complains of single files that it can't read, beside what it found in the others.
  if (code === 2 && found.lines.length === 0) throw new Error(complaints.join('').trim())
  return found
}
