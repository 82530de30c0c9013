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
export const trustingEnv: NodeJS.ProcessEnv = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_ALLOW_PROTOCOL: `no-${randomBytes(8).toString('hex')}`,
}

/**
 * Git-lfs has ways of its own to fetch large files, and the repository names them. So pointers to such files stay as they
 * are. It would call ssh even then.
 */
export const harmlessEnv: NodeJS.ProcessEnv = { ...trustingEnv, GIT_LFS_SKIP_SMUDGE: '1', GIT_SSH_COMMAND: 'false' }

/** Names with umlauts or Chinese signs are written as they are, not as numbers. */
const everywhere = ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false']

const withoutPrograms = [
  ...withoutHooks,
  // The repository names the program that makes and checks signatures, and one within it has settings of its own.
  ...['-c', 'log.showSignature=false', '-c', 'format.pretty=medium', '-c', 'commit.gpgSign=false'],
  ...['-c', 'diff.submodule=short'],
  // Git tidies up after a commit, and newer ones ask a program what may go.
  ...['-c', 'maintenance.auto=false'],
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

interface Setting {
  readonly name: string
  readonly value: string
}

/**
 * How git is asked for all settings that it obeys in a folder. What is included depends on all others, so the repository's
 * own can't be asked for alone.
 */
export const settingsQuestion: readonly string[] = ['config', '--list', '--show-scope', '-z']

/** Of the answer, all but the person's own settings. */
function settingsOfRepository(answer: string): Setting[] {
  const settings = answer.matchAll(/(\w+)\0([^\n\0]*)\n?([^\0]*)\0/gy)
  return [...settings].flatMap(([, scope = '', name = '', value = '']) =>
    /^(?:system|global|command)$/.test(scope) ? [] : { name, value },
  )
}

/** As git-lfs writes it where it is installed for one repository alone. */
const filterOfLfs: Readonly<Record<string, string>> = {
  'filter.lfs.clean': 'git-lfs clean -- %f',
  'filter.lfs.smudge': 'git-lfs smudge -- %f',
  'filter.lfs.process': 'git-lfs filter-process',
  'filter.lfs.required': 'true',
}

const filterOrDriver = /^(?:filter\..*\.(?:clean|smudge|process|required)|merge\..*\.driver)$/s

/** The names of those settings by which git would start any program for a file. */
function foreignFilters(settings: readonly Setting[]): string[] {
  const foreign = settings.filter(({ name, value }) => filterOrDriver.test(name) && filterOfLfs[name] !== value)
  // Its extensions are programs, too.
  const isExtended = settings.some(({ name }) => name.startsWith('lfs.extension.'))
  return [...foreign.map(({ name }) => name), ...(isExtended ? Object.keys(filterOfLfs) : [])]
}

/** A driver merges as git does without one; for want of a filter git would fail where it is required. */
const withoutFilter = (name: string): string[] =>
  name.startsWith('merge.')
    ? ['-c', `${name}=git merge-file %A %O %B`]
    : ['-c', `${name}=`, '-c', name.replace(/[^.]*$/, 'required=false')]

const commandPlace = (args: readonly string[]): number =>
  args.findIndex((arg, place) => !arg.startsWith('-') && !['-c', '-C'].includes(args[place - 1] ?? ''))

export const opensFiles = (args: readonly string[]): boolean => !openNoFile.includes(args[commandPlace(args)] ?? '')

/** The arguments of a command for a repository that may start what it names. */
export const trustingGit = (args: readonly string[]): string[] => [...everywhere, ...args]

/**
 * The arguments of a command for any other, which has given this answer to `settingsQuestion`. Nothing if it names a filter
 * that can't be left out.
 */
export function harmlessGit(args: readonly string[], answer: string): string[] | undefined {
  const place = commandPlace(args)
  const [command = '', subcommand] = args.slice(place)
  const settings = settingsOfRepository(answer)
  const foreign = foreignFilters(settings)
  // Git would take such a name to end at the "=". One that isn't in UTF-8 can't be written at all.
  if (foreign.some((name) => /[=\uFFFD]/.test(name))) return
  // Settings may be included for the new working tree alone.
  const hasConditions = settings.some(({ name }) => name.startsWith('includeif.'))
  if (hasConditions && command === 'worktree' && subcommand === 'add') return
  const flags = [
    ...(patchMakers.includes(command) ? ['--no-ext-diff', '--no-textconv'] : []),
    ...(lookers.includes(command) ? ['--ignore-submodules=dirty'] : []),
  ]
  const own = [...everywhere, ...withoutPrograms, ...withoutLock, ...foreign.flatMap(withoutFilter)]
  return [...own, ...args.slice(0, place + 1), ...flags, ...args.slice(place + 1)]
}
