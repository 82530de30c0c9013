import { Effect } from 'effect'
import { EngineToolError, engineNames } from '../contract/common.ts'
import type { LineFilter } from './search-lines.ts'
import type { SearchNews, SearchWork } from './search-process.ts'
import { restSearchProcess, takeSearchProcess } from './search-processes.ts'

export interface Search {
  readonly cwd: string
  readonly arguments: readonly string[]
  readonly limit: number
  /** Which lines of the output to keep; all when left out. */
  readonly only?: LineFilter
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

async function run(search: Search, signal: AbortSignal): Promise<Found> {
  const { cwd, arguments: rest, limit, only } = search
  const { rgPath } = await import('@vscode/ripgrep')
  signal.throwIfAborted()
  // A glob may come from a model and take for ever, and nothing but the end of its process stops it.
  const helper = takeSearchProcess()
  const lines: string[] = []
  const end = Promise.withResolvers<Extract<SearchNews, { type: 'ended' }> | 'late'>()
  let pid: number | undefined
  let isGivenUp = false
  const giveUp = () => {
    isGivenUp = true
    if (pid === undefined) return // its id is on the way
    endProcess(pid)
    helper.kill('SIGKILL')
  }
  const hear = (news: SearchNews) => {
    if (news.type === 'found') lines.push(...news.lines)
    else if (news.type === 'ended') end.resolve(news)
    else {
      pid = news.pid
      if (isGivenUp) giveUp()
    }
  }
  const limiting = setTimeout(() => end.resolve('late'), timeLimitMs)
  const interrupt = () => end.reject(signal.reason)
  signal.addEventListener('abort', interrupt)
  const lose = () => end.reject(new Error('it was cut off.'))
  helper.on('message', hear).once('close', lose)
  const work: SearchWork = { program: rgPath, arguments: [...everySearch, ...rest], cwd, limit: limit + 1, only }
  helper.send(work)
  let hasEnded = false
  try {
    const ended = await end.promise
    hasEnded = ended !== 'late'
    const more = ended === 'late' || lines.length > limit
    if (lines.length > 0) return { lines: lines.slice(0, limit), more }
    if (ended === 'late') throw new Error('it took too long. Search in a smaller folder, or for something simpler.')
    // It also complains of single files that it can't read, beside what it found in the others.
    if (ended.code !== null && ended.code !== 0 && ended.code !== 1) throw new Error(ended.complaint)
    return { lines, more }
  } finally {
    clearTimeout(limiting)
    signal.removeEventListener('abort', interrupt)
    if (hasEnded) restSearchProcess(helper.off('message', hear).off('close', lose))
    else giveUp()
  }
}

function endProcess(pid: number): void {
  try {
    process.kill(pid)
  } catch {
    // It has ended.
  }
}
