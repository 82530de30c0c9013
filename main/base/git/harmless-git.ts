/** Arguments before a command's own: none of the repository's hooks runs. */
export const withoutHooks = ['-c', 'core.hooksPath=/dev/null']

/** The repository names the program that checks signatures, and one within it has settings of its own. */
const withoutPrograms = ['-c', 'log.showSignature=false', '-c', 'diff.submodule=short']

/** Else a look at what has changed locks the index, and the person's own `git commit` fails at that moment. */
const withoutLock = ['-c', 'diff.autoRefreshIndex=false']

const patchMakers = ['diff', 'log', 'show']
/** They compare files with what the repository holds, through its filters. */
const lookers = ['status', 'diff']
const readers = [...patchMakers, 'status', 'rev-parse', 'rev-list', 'ls-files', 'branch', 'for-each-ref']

/** With this setting a working tree has a file of settings beside the repository's. */
const treeSetting = 'extensions.worktreeconfig'

/** How git is asked for the filters that a repository brings along, and for what they would start. */
export const ownFiltersQuestion = (file: '--local' | '--worktree'): string[] => [
  ...['config', file, '--includes', '-z'],
  ...['--get-regexp', String.raw`^(filter\..*\.(clean|process|required)|lfs\.extension\..*|${treeSetting})$`],
]

/** Whether the answer for the repository isn't all: the question has to be put for the working tree, too. */
export const hasTreeSettings = (answer: string): boolean =>
  answer.split('\0').some((setting) => setting.split('\n', 1)[0] === treeSetting)

/** As git-lfs writes it where it is installed for one repository alone. */
const filterOfLfs: Readonly<Record<string, string>> = {
  'filter.lfs.clean': 'git-lfs clean -- %f',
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

export const looksAtFiles = (args: readonly string[]): boolean => lookers.includes(args[commandPlace(args)] ?? '')

/**
 * The arguments of a git command, so that a repository which came from somewhere can't make it run programs by its
 * settings. Commands that change something keep the hooks and filters that the person has for them.
 */
export function harmlessGit(args: readonly string[], ownFilters: readonly string[] = []): string[] {
  const place = commandPlace(args)
  const command = args[place] ?? ''
  // Names with umlauts or Chinese signs are written as they are, not as numbers.
  const settings = ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false']
  if (!readers.includes(command)) return [...settings, ...args]
  const filters = ownFilters.flatMap((name) => ['-c', name.endsWith('.required') ? `${name}=false` : `${name}=`])
  const flags = [
    ...(patchMakers.includes(command) ? ['--no-ext-diff', '--no-textconv'] : []),
    ...(lookers.includes(command) ? ['--ignore-submodules=dirty'] : []),
  ]
  const own = [...settings, ...withoutHooks, ...withoutPrograms, ...withoutLock, ...filters]
  return [...own, ...args.slice(0, place + 1), ...flags, ...args.slice(place + 1)]
}
