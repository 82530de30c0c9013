import { Effect } from 'effect'
import { EngineToolError, engineNames } from '../contract/common.ts'
import type { FoundKind } from './search-lines.ts'
import type { SearchNews, SearchWork } from './search-process.ts'
import { restSearchProcess, takeSearchProcess } from './search-processes.ts'

export interface Search {
  readonly cwd: string
  readonly arguments: readonly string[]
  readonly finds: FoundKind
  readonly limit: number
  /** Leaves only files that fit this glob. */
  readonly only?: string
}

export interface Found {
  /** Names of files, or matches: the name, `nameEnd`, and the line with its number. */
  readonly found: readonly string[]
  /** There was more than the limit, or no time to find it. */
  readonly more: boolean
}

/** A search through the whole system may come to files that never end. */
const timeLimitMs = 60_000

/** Files that the project's own ignore files name are left out, also where there is no repository. */
const everySearch = [
  '--no-config',
  '--null',
  // Bash takes "src\\a.ts" for "srca.ts".
  '--path-separator=/',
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
  const { cwd, arguments: rest, finds, limit, only } = search
  const { rgPath } = await import('@vscode/ripgrep')
  signal.throwIfAborted()
  // A glob may come from a model and take for ever, and nothing but the end of its process stops it.
  const helper = takeSearchProcess()
  const found: string[] = []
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
    if (news.type === 'found') found.push(...news.found)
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
  const work: SearchWork = { program: rgPath, arguments: [...everySearch, ...rest], cwd, finds, limit: limit + 1, only }
  helper.send(work)
  let hasEnded = false
  try {
    const ended = await end.promise
    hasEnded = ended !== 'late'
    const more = ended === 'late' || found.length > limit
    if (found.length > 0) return { found: found.slice(0, limit), more }
    if (ended === 'late') throw new Error('it took too long. Search in a smaller folder, or for something simpler.')
    // It also complains of single files that it can't read, beside what it found in the others.
    if (ended.code !== null && ended.code !== 0 && ended.code !== 1) throw new Error(ended.complaint)
    return { found, more }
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
