import { randomBytes } from 'node:crypto'

/**
 * A repository may have come from anywhere, and its settings name programs: hooks, filters, a helper for each protocol.
 * Git obeys them only where a caller says so.
 */

/** For commands that write files through the repository's filters: none of its hooks runs. */
export const withoutHooks: readonly string[] = ['-c', 'core.hooksPath=/dev/null']

/**
 * Nothing that we do needs another computer. The only protocol that git may use has a name that nobody can guess: for one
 * that the repository knows, it would name the program.
 */
export const harmlessEnv: NodeJS.ProcessEnv = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_ALLOW_PROTOCOL: `no-${randomBytes(8).toString('hex')}`,
}

/** Names with umlauts or Chinese signs are written as they are, not as numbers. */
const everywhere = ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false']

const withoutPrograms = [
  ...withoutHooks,
  // The repository names the program that makes and checks signatures, and one within it has settings of its own.
  ...['-c', 'log.showSignature=false', '-c', 'commit.gpgSign=false', '-c', 'diff.submodule=short'],
]

/** Else a look at what has changed locks the index, and the person's own `git commit` fails at that moment. */
const withoutLock = ['-c', 'diff.autoRefreshIndex=false']

/** They open no file of the folder, so no filter takes part. */
const openNoFile = [
  ...['rev-parse', 'rev-list', 'merge-base', 'config', 'for-each-ref'],
  ...['branch', 'check-attr', 'log', 'show'],
]

const patchMakers = ['diff', 'log', 'show']
/** To tell whether a repository within this one has changed, git would obey that one's settings. */
const lookers = ['status', 'diff', 'diff-files', 'diff-index']

/** With this setting a working tree has a file of settings beside the repository's. */
const treeSetting = 'extensions.worktreeconfig'

const ownFilters = [
  String.raw`filter\..*\.(clean|smudge|process|required)`,
  String.raw`merge\..*\.driver`,
  String.raw`lfs\.extension\..*`,
  treeSetting,
]

/** How git is asked for the filters that a repository brings along, and for what they would start. */
export const ownFiltersQuestion = (file: '--local' | '--worktree'): string[] => [
  ...['config', file, '--includes', '-z'],
  ...['--get-regexp', `^(${ownFilters.join('|')})$`],
]

/** Whether the answer for the repository isn't all: the question has to be put for the working tree, too. */
export const hasTreeSettings = (answer: string): boolean =>
  answer.split('\0').some((setting) => setting.split('\n', 1)[0] === treeSetting)

/** As git-lfs writes it where it is installed for one repository alone. */
const filterOfLfs: Readonly<Record<string, string>> = {
  'filter.lfs.clean': 'git-lfs clean -- %f',
  'filter.lfs.smudge': 'git-lfs smudge -- %f',
  'filter.lfs.process': 'git-lfs filter-process',
  'filter.lfs.required': 'true',
}

/** The names of those settings in an answer that may run any program. */
export function foreignFilters(answer: string): string[] {
  const settings = answer
    .split('\0')
    .filter(Boolean)
    .map((setting) => ({ name: setting.split('\n', 1)[0]!, value: setting.slice(setting.indexOf('\n') + 1) }))
    .filter(({ name }) => name !== treeSetting)
  // Its extensions are programs, too.
  const isExtended = settings.some(({ name }) => name.startsWith('lfs.'))
  const foreign = settings.filter(({ name, value }) => !name.startsWith('lfs.') && filterOfLfs[name] !== value)
  return [...foreign.map(({ name }) => name), ...(isExtended ? Object.keys(filterOfLfs) : [])]
}

const commandPlace = (args: readonly string[]): number =>
  args.findIndex((arg, place) => !arg.startsWith('-') && !['-c', '-C'].includes(args[place - 1] ?? ''))

export const opensFiles = (args: readonly string[]): boolean => !openNoFile.includes(args[commandPlace(args)] ?? '')

/** The arguments of a command for a repository that may start what it names. */
export const trustingGit = (args: readonly string[]): string[] => [...everywhere, ...args]

/** The arguments of a command for any other. Nothing if the repository names a filter that can't be left out. */
export function harmlessGit(args: readonly string[], foreign: readonly string[]): string[] | undefined {
  // Git would take the name to end there.
  if (foreign.some((name) => name.includes('='))) return
  const place = commandPlace(args)
  const command = args[place] ?? ''
  const filters = foreign.flatMap((name) => {
    const required = `${name.slice(0, name.lastIndexOf('.'))}.required`
    return [...(name === required ? [] : ['-c', `${name}=`]), '-c', `${required}=false`]
  })
  const flags = [
    ...(patchMakers.includes(command) ? ['--no-ext-diff', '--no-textconv'] : []),
    ...(lookers.includes(command) ? ['--ignore-submodules=dirty'] : []),
  ]
  const own = [...everywhere, ...withoutPrograms, ...withoutLock, ...filters]
  return [...own, ...args.slice(0, place + 1), ...flags, ...args.slice(place + 1)]
}
