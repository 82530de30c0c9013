/** `/tbench` and what stands behind it: practice with the tasks of Terminal-Bench. */

export type TBenchSubcommand =
  'help' | 'sync' | 'list' | 'status' | 'stop' | 'verify' | 'reset' | 'random' | 'load' | 'run'

/** `auto` is all suites. */
export type TBenchSuiteChoice = 'tb4' | 'tb2' | 'auto'

export interface TBenchCommand {
  /** The whole command, trimmed. */
  rawCommand: string
  subcommand: TBenchSubcommand
  /** The task that is meant, for `verify`, `reset`, `load` and `run`. */
  taskQuery: string
  /** For `list` and `random`. */
  filter: string
  suite: TBenchSuiteChoice
  /** The container is made ready, and nothing is sent to the agent. */
  loadOnly: boolean
  /** The verifier doesn't run by itself after the turn. */
  noVerify: boolean
  /** The image is built anew. */
  rebuild: boolean
  /** The image is fetched even when there is one. */
  pullImage: boolean
  /** What the person adds to the task. */
  extraPrompt: string
}

/** Null for an ordinary prompt. */
export function parseTBenchCommand(text: string): TBenchCommand | null {
  const rawCommand = text.trim()
  const command = /^\/(?:tbench|tb|terminal-bench)(?:\s+|$)/i.exec(rawCommand)
  if (!command) return null

  const [firstLine = '', ...otherLines] = rawCommand.slice(command[0].length).split('\n')
  const extraLines = otherLines.join('\n').trim()
  const { words, ...flags } = readFlags(tokenizeCommandWords(firstLine))
  const [first = '', second = '', ...rest] = words
  const plain = { rawCommand, taskQuery: '', filter: '', ...flags, extraPrompt: extraLines }
  const withGuidance = (guidance: readonly string[]) =>
    [guidance.join(' ').trim(), extraLines].filter(Boolean).join('\n')

  const subcommand = subcommands.get(first.toLowerCase())
  switch (subcommand) {
    case 'help':
    case 'sync':
    case 'status':
    case 'stop':
      return { ...plain, subcommand }
    case 'list':
    case 'random': {
      const suite = normalizeTBenchSuite(second)
      const filter = (suite ? rest : words.slice(1)).join(' ').trim()
      return { ...plain, subcommand, filter, suite: suite ?? plain.suite }
    }
    case 'verify':
      return { ...plain, subcommand, taskQuery: second, noVerify: false }
    case 'reset':
      return { ...plain, subcommand, taskQuery: second }
    case 'load': {
      const extraPrompt = withGuidance(rest)
      return { ...plain, subcommand: second ? 'load' : 'help', taskQuery: second, loadOnly: true, extraPrompt }
    }
    case 'run':
      if (!second) return { ...plain, subcommand: 'list', extraPrompt: withGuidance(rest) }
      return { ...plain, ...runOf(plain), taskQuery: second, extraPrompt: withGuidance(rest) }
  }
  if (!first) return { ...plain, subcommand: 'list' }
  return { ...plain, ...runOf(plain), taskQuery: first, extraPrompt: withGuidance(words.slice(1)) }
}

const runOf = ({ loadOnly }: Pick<TBenchCommand, 'loadOnly'>) => ({ subcommand: loadOnly ? 'load' : 'run' }) as const

const wordsOf: Readonly<Record<TBenchSubcommand, readonly string[]>> = {
  help: ['help', '--help', '-h', '?'],
  sync: ['sync', 'update', 'refresh'],
  list: ['list', 'ls', 'tasks'],
  status: ['status', 'info'],
  stop: ['stop', 'down', 'clean', 'close'],
  verify: ['verify', 'grade', 'test', 'check'],
  reset: ['reset', 'restart'],
  random: ['random', 'rand', 'practice'],
  load: ['load'],
  run: ['run', 'start'],
}

const subcommands = new Map(
  Object.entries(wordsOf).flatMap(([subcommand, words]) =>
    words.map((word) => [word, subcommand as TBenchSubcommand] as const),
  ),
)

type Flags = Pick<TBenchCommand, 'suite' | 'loadOnly' | 'noVerify' | 'rebuild' | 'pullImage'>

const flagTable: Readonly<Record<string, Partial<Flags>>> = {
  '--load-only': { loadOnly: true },
  '--no-run': { loadOnly: true },
  '--container-only': { loadOnly: true },
  '--no-verify': { noVerify: true },
  '--skip-verify': { noVerify: true },
  '--rebuild': { rebuild: true },
  '--build': { rebuild: true },
  '--pull': { pullImage: true },
  '--tb4': { suite: 'tb4' },
  '--tb41': { suite: 'tb4' },
  '--tb2': { suite: 'tb2' },
  '--legacy': { suite: 'tb2' },
}

/** Takes the flags out of the words, wherever they stand. */
function readFlags(given: readonly string[]): Flags & { words: readonly string[] } {
  const flags: Flags = { suite: 'auto', loadOnly: false, noVerify: false, rebuild: false, pullImage: false }
  const words: string[] = []
  for (let index = 0; index < given.length; index++) {
    const word = given[index]!
    const flag = word.toLowerCase()
    const nextSuite = flag === '--suite' ? normalizeTBenchSuite(given[index + 1] ?? '') : null
    if (nextSuite) {
      flags.suite = nextSuite
      index++
    } else if (flag.startsWith('--suite='))
      flags.suite = normalizeTBenchSuite(flag.slice('--suite='.length)) ?? flags.suite
    else if (Object.hasOwn(flagTable, flag)) Object.assign(flags, flagTable[flag])
    else words.push(word)
  }
  return { ...flags, words }
}

/** The suite that a word names, or null. */
export function normalizeTBenchSuite(word: string): TBenchSuiteChoice | null {
  const name = word.trim().toLowerCase()
  if (['tb4', 'tb4.1', '4.1', 'tasks', 'v4'].includes(name)) return 'tb4'
  if (['tb2', 'tb2.0', 'tb2.1', '2.0', 'legacy', 'v2'].includes(name)) return 'tb2'
  return ['auto', 'all'].includes(name) ? 'auto' : null
}

/** Words are parted by white space, except between quotes. */
export function tokenizeCommandWords(line: string): readonly string[] {
  const words = line.matchAll(/"((?:\\.|[^"\\])*)"|'((?:\\.|[^'\\])*)'|(\S+)/g)
  return [...words].map(([, double, single, plain]) => double ?? single ?? plain ?? '').filter(Boolean)
}
