/*
 * Tells what a call of git does to files, to commits and beyond the computer. Options before the
 * command are handled first, as they can move the call to another folder or give a word a new
 * meaning; then the command itself is looked up. Places are judged by the functions that come with
 * the call, so they follow the same rules as for other programs. A command without a case of its
 * own counts as a change in the current folder.
 */
import type { JudgedEffect } from './judged-effect.ts'
import { hasOption, isDryRun, operandsOf, type ProgramCall } from './program-call.ts'

/**
 * Their value can be the next word, which would otherwise be taken for the command.
 */
const valueOptions = ['-C', '-c', '--git-dir', '--work-tree', '--namespace', '--exec-path', '--config-env']

/** They change nothing by themselves. */
const lookers = [
  ...['status', 'diff', 'log', 'show', 'blame', 'shortlog', 'describe', 'rev-parse', 'rev-list', 'merge-base'],
  ...['ls-files', 'ls-tree', 'cat-file', 'grep'],
]
/** Options that write files or start programs. */
const isMore = (arg: string) => /^(?:-O|--(?:output|open|ext-diff|textconv|filters|show-sig|no-index|exec))/.test(arg)

/** What git does. */
export function gitEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args } = call
  // In `-C sub status` the word `sub` is passed over as a value, so `status` at index 2 is the
  // command.
  const start = args.findIndex((arg, index) => !arg.startsWith('-') && !valueOptions.includes(args[index - 1] ?? ''))
  const before = start < 0 ? args : args.slice(0, start)
  const [command = '', ...rest] = start < 0 ? [] : args.slice(start)
  // A word of somebody's own stands for any command.
  if (before.some((arg) => /^(?:--config-env=?)?alias\./i.test(arg))) return [{ effect: 'unclear' }]
  const folder = before.indexOf('-C')
  // Removes one `-C` with its value and judges the rest from there. With `-C a -C b` the second is
  // thus resolved within the first, as git does it.
  if (folder >= 0) return call.inFolder(before[folder + 1] ?? '', args.toSpliced(folder, 2))
  const other = before.flatMap((arg, index) => {
    // Takes both `--git-dir=x` and `--git-dir x`; the next word counts only when there is no `=`.
    const [option, value = before[index + 1] ?? ''] = arg.split('=')
    return option === '--git-dir' || option === '--work-tree' ? call.changing(value) : []
  })
  // Any other option here, such as `-c`, can change how git behaves and ends the plain state.
  const isPlain = call.isPlain && before.every((arg) => arg === '--no-pager' || arg === '-P')
  return [...other, ...commandEffects({ ...call, args: rest, isPlain }, command)]
}

function commandEffects(call: ProgramCall, command: string): readonly JudgedEffect[] {
  const { args, changing } = call
  const operands = operandsOf(args)
  const [first = ''] = operands
  const losing: readonly JudgedEffect[] = [...changing(), { effect: 'loses' }]
  /** Files take the place of what was changed in them. */
  const replacing = (files: readonly string[]): readonly JudgedEffect[] => [
    ...changing(),
    { effect: 'changes', endangers: files.flatMap((file) => call.pathOf(file) ?? []) },
  ]

  // With one of those options, or when the call isn't plain, even `diff` goes on to the default
  // and counts as an ordinary change.
  if (lookers.includes(command) && call.isPlain && !args.some(isMore)) {
    const looksByGit = call.pathOf('.')
    return changing().map((judged) => ({ ...judged, ...(looksByGit && { looksByGit }) }))
  }
  switch (command) {
    case 'push':
      return isDryRun(call) || hasOption(args, 'n') ? changing() : [pushing(call)]
    case 'send-email':
      return [{ effect: 'leaves' }]
    case 'add':
    case 'commit':
      // The verb is given only for a plain call among the own places; otherwise the effect stays
      // as it was judged.
      return changing().map((judged) =>
        call.isPlain && judged.effect === 'changes' ? { ...judged, verb: 'commit' } : judged,
      )
    case 'config':
      // One operand only reads a setting, two or more write it: `--global user.name x` changes
      // something outside.
      return hasOption(args, '', 'global', 'system') && operands.length > 1
        ? [{ effect: 'changesOutside' }]
        : changing()
    case 'clone':
    case 'init':
    case 'worktree': {
      const isRemoval = command === 'worktree' && first === 'remove' && hasOption(args, 'f', 'force')
      // The target is the second operand of `clone` and of `worktree add`, and the first of
      // `init`. Without one it is the current folder.
      const place =
        command === 'worktree' ? (first === 'add' ? operands[1] : undefined) : operands[command === 'clone' ? 1 : 0]
      return isRemoval ? losing : changing(place)
    }
    case 'reset':
      return hasOption(args, '', 'hard', 'merge') ? losing : changing()
    case 'clean':
      return hasOption(args, 'n') || isDryRun(call) ? changing() : losing
    case 'stash':
      return first === 'drop' || first === 'clear' ? losing : changing()
    case 'switch':
      return hasOption(args, 'f', 'force', 'discard-changes') ? losing : changing()
    case 'checkout':
      if (hasOption(args, 'f', 'force')) return losing
      // A branch and a file look alike here, so each operand is also named as a file that may lose
      // its changes.
      return hasOption(args, 'bB', 'orphan') ? changing() : replacing(operands)
    case 'restore':
      // With `--staged` alone the files themselves stay as they are.
      return hasOption(args, 'S', 'staged') && !hasOption(args, 'W', 'worktree') ? changing() : replacing(operands)
    case 'rm':
      return hasOption(args, '', 'cached') ? changing() : deleting(call, operands)
    case 'branch':
    case 'tag':
      return hasOption(args, 'dD', 'delete') ? [...changing(), { effect: 'deletes' }] : changing()
    case 'submodule':
      return first === 'foreach' ? call.running(operands.slice(1).join(' ')) : changing()
    case 'bisect':
      // Everything after `run` is a command with its arguments, so options among them are kept.
      return first === 'run' ? call.starting(args.slice(args.indexOf('run') + 1)) : changing()
    case 'rebase': {
      const line = args[args.findIndex((arg) => arg === '-x' || arg === '--exec') + 1]
      return hasOption(args, 'x', 'exec') && line ? [...changing(), ...call.running(line)] : changing()
    }
    default:
      return changing()
  }
}

/** Orders are given for a remote by its name and for branches as they are, not for an address or for deletions. */
function pushing({ args, isPlain }: ProgramCall): JudgedEffect {
  const [remote = '', ...branches] = operandsOf(args)
  const isUsual = args.every((arg) => !arg.startsWith('-') || usualPushOptions.test(arg))
  const isNamed =
    /^[\w.-]*$/.test(remote) && !/^\.+$/.test(remote) && branches.every((name) => /^\+?[\w./@-]+$/.test(name))
  // Without a verb it is a push of an unusual kind. `origin :old`, a deletion, fails by its colon,
  // and an address fails by its slashes.
  if (!isPlain || !isUsual || !isNamed) return { effect: 'leaves' }
  const isForced = hasOption(args, 'f', 'force', 'force-with-lease', 'force-if-includes')
  // A plus before a branch forces that one, so `origin +main` is a force-push without any option.
  return { effect: 'leaves', verb: isForced || branches.some((name) => name.startsWith('+')) ? 'force-push' : 'push' }
}
const usualPushOptions =
  /^(?:-[fquv]+|--(?:set-upstream|tags|follow-tags|force|force-with-lease|force-if-includes|quiet|verbose|progress|porcelain|atomic))$/

/** Deletions of files: git has what was committed. */
export function deleting(
  call: Pick<ProgramCall, 'changing' | 'pathOf'>,
  files: readonly string[],
): readonly JudgedEffect[] {
  return files.flatMap((file) => {
    const place = call.pathOf(file)
    // With it goes all that git could give back.
    if (place && /\/\.git(?:\/|$)/.test(place)) return [{ effect: 'loses' }]
    // Only a change among the own places turns into a deletion; effects outside or unclear ones
    // pass through unchanged.
    return call
      .changing(file)
      .map((judged) =>
        judged.effect === 'changes' ? { effect: 'deletes', ...(place && { endangers: [place] }) } : judged,
      )
  })
}
