import { randomBytes } from 'node:crypto'

/**
 * A repository may have come from anywhere, and names programs: hooks, filters, a helper for each protocol. Git obeys it only
 * where a caller says so. Everywhere else its settings are a copy, see `settings-copy.ts`; here stands what that can't tell.
 */

/** Besides files, newer versions of git take settings for hooks. These are the events of what we do there. */
const hookEvents = ['post-checkout', 'post-index-change', 'reference-transaction']

/** For commands that write files through the repository's filters: none of its hooks runs. */
export const withoutHooks: readonly string[] = [
  'core.hooksPath=/dev/null',
  ...hookEvents.map((event) => `hook.${event}.enabled=false`),
].flatMap((setting) => ['-c', setting])

/**
 * Nothing that we do needs another computer. The only protocol that git may use has a name that nobody can guess: for one
 * that the repository knows, it would name the program.
 */
export const trustingEnv: NodeJS.ProcessEnv = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_ALLOW_PROTOCOL: `no-${randomBytes(8).toString('hex')}`,
}

export const harmlessEnv: NodeJS.ProcessEnv = {
  ...trustingEnv,
  // Git-lfs has ways of its own to fetch large files, and the repository names them. So pointers to such files stay as they
  // are. It would call ssh even then.
  GIT_LFS_SKIP_SMUDGE: '1',
  GIT_SSH_COMMAND: 'false',
  // The person's own filters start in the project. Those in Python would take its files for their modules.
  PYTHONSAFEPATH: '1',
}

/** Names with umlauts or Chinese signs are written as they are, not as numbers. */
const everywhere = ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false']

const patchMakers = ['diff', 'log', 'show']
/** To tell whether a repository within this one has changed, git would obey that one's settings. */
const lookers = ['status', 'diff', 'diff-files', 'diff-index']

/** Where the command's name stands. */
const commandPlace = (args: readonly string[]): number =>
  args.findIndex((arg, place) => !arg.startsWith('-') && !['-c', '-C'].includes(args[place - 1] ?? ''))

/** These are about the real settings and the real folder, and start nothing. */
export function needsRealSettings(args: readonly string[]): boolean {
  const [command = '', ...words] = args.slice(commandPlace(args))
  return (
    ['config', 'init'].includes(command) ||
    // Without `--force`, git would first look for changes there.
    (command === 'worktree' && /^(?:list|remove --force)(?: |$)/.test(words.join(' '))) ||
    (command === 'rev-parse' && words.includes('--git-common-dir'))
  )
}

/** The folder that `git worktree add` makes. */
export function newWorkingTree(args: readonly string[]): string | undefined {
  const [command, subcommand, ...words] = args.slice(commandPlace(args))
  if (command !== 'worktree' || subcommand !== 'add') return
  return words.find(
    (word, place) => !word.startsWith('-') && !['-b', '-B', '--reason'].includes(words[place - 1] ?? ''),
  )
}

/** The arguments of a command for a repository that may start what it names. */
export const trustingGit = (args: readonly string[]): string[] => [...everywhere, ...args]

/** The arguments of a command for any other. Unlike settings in a file, these also hold for what git starts in submodules. */
export function harmlessGit(args: readonly string[]): string[] {
  const place = commandPlace(args)
  const command = args[place] ?? ''
  const flags = [
    ...(patchMakers.includes(command) ? ['--no-ext-diff', '--no-textconv'] : []),
    ...(lookers.includes(command) ? ['--ignore-submodules=dirty'] : []),
  ]
  return [...everywhere, ...withoutHooks, ...args.slice(0, place + 1), ...flags, ...args.slice(place + 1)]
}
