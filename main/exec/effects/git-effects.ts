/*
 * Turns one git call into a list of judged effects: what it changes, throws away, sends off or
 * starts. The options in front of the command are split off and judged first, since they can lead
 * to another folder or give the command another meaning. The rest passes some checks that hold for
 * whole groups of commands, and then a switch on the command's name. Effects on files come from
 * the functions that the call carries; here they are chosen, combined and marked with what git
 * would discard or redirect. Whether a commit or push gets its verb depends on `isPlain`, which
 * the options in front can take away.
 */
import { movingAll } from './file-effects.ts'
import type { Discarded, JudgedEffect } from './judged-effect.ts'
import { steersGit } from './places.ts'
import { isKnown } from './plain-readers.ts'
import { hasOption, isDryRun, isMadeUpAddress, operandsOf, type ProgramCall, valuesOf } from './program-call.ts'

/**
 * The word behind one of these is taken for its value, not for the command. Written as
 * `--git-dir=a`, the option is a single word, and the next one may be the command again.
 */
const valueOptions = ['-C', '-c', '--git-dir', '--work-tree', '--namespace', '--exec-path', '--config-env']

/** Settings by which git runs a program whenever somebody calls it. */
const startsPrograms =
  /^(?:set=)?(?:core\.(?:fsmonitor|sshcommand|hookspath|gitproxy|pager|editor)=(?!true$|false$).|alias\.[^=]+=!)/i
/** Their arguments are files, branches and messages. */
const askingNobody = ['add', 'branch', 'checkout', 'commit', 'merge', 'mv', 'notes', 'restore', 'rm', 'stash', 'tag']

/** The person may have ordered them. */
const ordered = ['add', 'commit', 'push']

/** What git does. */
export function gitEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args } = call
  // In `-C docs -c user.name=Ann commit -m x`, `docs` and `user.name=Ann` stand behind options
  // with values, so the command is found at index 4. `before` gets the four words ahead of it,
  // `rest` gets `-m x`.
  const start = args.findIndex((arg, index) => !arg.startsWith('-') && !valueOptions.includes(args[index - 1] ?? ''))
  const before = start < 0 ? args : args.slice(0, start)
  const [command = '', ...rest] = start < 0 ? [] : args.slice(start)
  // A word of somebody's own stands for any command.
  if (before.some((arg) => /^(?:--config-env=?)?alias\./i.test(arg))) return [{ effect: 'unclear' }]
  const folder = before.indexOf('-C')
  // The pair is cut out before the call is handed on, so the same `-C` isn't met again. The other
  // options stay in the arguments.
  if (folder >= 0) return call.inFolder(before[folder + 1] ?? '', args.toSpliced(folder, 2))
  const otherPlaces = before.flatMap((arg, index) => {
    const [option, value = before[index + 1] ?? ''] = arg.split('=')
    if (option === '--work-tree') return call.changing(value)
    // "Undo" keeps no history.
    return option === '--git-dir' ? call.changing(value).map(({ endangers, ...judged }) => judged) : []
  })
  /** Also `-c user.name=Ann`. */
  const isHarmless = (arg: string, index: number) =>
    /^(?:--no-pager|-P|user\.\w+=.*)$/s.test(arg === '-c' ? (before[index + 1] ?? '') : arg)
  // Both words of `-c user.name=Ann` pass: `-c` by the word behind it, the setting by itself. With
  // `-c core.pager=less` the call is no longer plain, and `commit` and `push` lose their verb.
  const isPlain = call.isPlain && before.every(isHarmless)
  return [...otherPlaces, ...commandEffects({ ...call, args: rest, isPlain }, command)]
}

/**
 * The order counts. `--abort` and `--skip` come first, whatever the command is, then what is known
 * to be harmless, then addresses, and the switch gets what remains.
 */
function commandEffects(call: ProgramCall, command: string): readonly JudgedEffect[] {
  const { args, changing } = call
  const operands = operandsOf(args)
  const [first = ''] = operands
  // Without `discards`, nothing tells which folder or which kinds of files are concerned.
  // `discarding` falls back to it where the folder has no known path.
  const losing: readonly JudgedEffect[] = [...changing(), { effect: 'loses' }]
  const discarding = (kinds: Discarded['kinds'], place = '.'): readonly JudgedEffect[] => {
    const folder = call.pathOf(place)
    return folder ? [...changing(place), { effect: 'loses', discards: { folder, kinds } }] : losing
  }
  // Of a merge, a rebase and the like: what was solved by hand goes.
  if (hasOption(args, '', 'abort', 'skip')) return discarding(['changed'])
  /** Files take the place of what was changed in them. Others in the same folder stay. */
  const replacing = (files: readonly string[]): readonly JudgedEffect[] => {
    const folder = call.pathOf('.')
    const discards = folder && { discards: { folder, kinds: ['changed'] } as const }
    // What `deleting` finds for a file serves to learn its paths; the effect is then turned into
    // `changes`. Results without `endangers` are dropped. A branch, as in `git checkout main`,
    // goes the same way as a file.
    const named = files.flatMap((file) => call.deleting(file).filter(({ endangers }) => endangers))
    return [...changing(), ...named.map((judged) => ({ ...judged, ...discards, effect: 'changes' }) as const)]
  }

  /** It stays after "Undo", which is to name it. So more than the folder changes. */
  const newRepository = (folder?: string) => [...changing(), ...(folder ? changing(folder) : [])]

  // `add`, `commit` and `push` are kept from this shortcut, so that the switch can still give them
  // their verbs.
  if (!ordered.includes(command) && isKnown(['git', command, ...args])) {
    const looksByGit = call.pathOf('.')
    return [{ effect: 'changes', ...(looksByGit && { looksByGit }) }, ...call.looking('.')]
  }
  // As this stands before the switch, a `push` to such an address gets no verb, and `--dry-run`
  // doesn't make it harmless.
  if (!askingNobody.includes(command) && args.some(isMadeUpAddress)) return [...changing(), { effect: 'leaves' }]
  switch (command) {
    case 'push':
      return isDryPush(args) ? changing() : [pushing(call)]
    case 'send-email':
    case 'send-pack':
      return [{ effect: 'leaves' }]
    case 'subtree':
    case 'lfs':
    case 'svn':
      return ['push', 'dcommit', 'lock', 'unlock'].includes(first) ? [{ effect: 'leaves' }] : changing()
    case 'credential':
      return [{ effect: 'private' }]
    case 'remote':
      return changing().map((judged) => ({ ...judged, redirects: true }))
    case 'add':
    case 'commit':
      return changing().map((judged) =>
        call.isPlain && judged.effect === 'changes' ? { ...judged, verb: 'commit' } : judged,
      )
    case 'config':
      if (hasOption(args, '', 'global', 'system')) {
        const isAsking = hasOption(args, 'l', 'list', 'get', 'get-all', 'get-regexp') || /^(?:get|list)$/.test(first)
        // `--global user.name` asks for a value. `--global user.name Ann` has two operands and
        // `--global --unset user.name` a further option, so both change settings outside the
        // project.
        const isName =
          operands.length === 1 && args.every((arg) => !arg.startsWith('-') || /^--(?:global|system)$/.test(arg))
        return isAsking || isName ? changing() : [{ effect: 'changesOutside' }]
      }
      // Joined by `=`, the operands `core.pager less` and `set core.pager less` both fit the
      // pattern, as `core.pager=less` would behind `-c`. A name alone has no `=` and doesn't fit.
      if (startsPrograms.test(operands.join('='))) return [steersGit]
      return [...changing(), ...valuesOf(args, '-f', '--file').flatMap(changing)].map((judged) =>
        first.startsWith('user.') ? judged : { ...judged, redirects: true },
      )
    case 'worktree': {
      if (first === 'add') return newRepository(operands[1])
      if (first !== 'remove') return changing()
      if (hasOption(args, 'f', 'force')) return discarding(['changed', 'new', 'ignored'], operands[1])
      // For other files git refuses.
      const folder = call.pathOf(operands[1] ?? '')
      return [
        ...changing(),
        ...(folder ? [{ effect: 'loses', discards: { folder, kinds: ['ignored'] } } as const] : []),
      ]
    }
    case 'clone':
    case 'init':
      return newRepository(operands[command === 'clone' ? 1 : 0])
    case 'reset':
      return hasOption(args, '', 'hard', 'merge') ? discarding(['changed']) : changing()
    case 'filter-repo':
      // Behind it there is nothing to go back to.
      return losing
    case 'reflog':
      // Only by it git finds what no branch leads to.
      return first === 'expire' || first === 'delete' ? losing : changing()
    case 'clean':
      // Not `-e.env`, which only spares a file.
      if (isDryRun(call) || args.some((arg) => /^-[dfiqxX]*n/.test(arg))) return changing()
      // `X` is asked for first: it removes ignored files and spares new ones, while `x` removes
      // both.
      return discarding(hasOption(args, 'X') ? ['ignored'] : hasOption(args, 'x') ? ['new', 'ignored'] : ['new'])
    case 'stash':
      return first === 'drop' || first === 'clear' ? losing : changing()
    case 'switch':
      return hasOption(args, 'f', 'force', 'discard-changes') ? discarding(['changed']) : changing()
    case 'checkout':
      if (hasOption(args, 'f', 'force')) return discarding(['changed'])
      return hasOption(args, 'bB', 'orphan') ? changing() : replacing(operands)
    case 'restore':
      // With `--staged` alone, git resets its index and leaves the files as they are. `--worktree`
      // beside it brings them back into play.
      return hasOption(args, 'S', 'staged') && !hasOption(args, 'W', 'worktree') ? changing() : replacing(operands)
    case 'rm':
      return hasOption(args, '', 'cached') ? changing() : operands.flatMap((file) => call.deleting(file))
    case 'mv':
      return [...changing(), ...movingAll(call)]
    case 'branch':
    case 'tag': {
      const isOfBranches = command === 'branch' && ({ deletesBranches: true } as const)
      return hasOption(args, 'dD', 'delete') ? [...changing(), { effect: 'deletes', ...isOfBranches }] : changing()
    }
    case 'submodule':
      if (first === 'foreach') return call.running(operands.slice(1).join(' '))
      // What somebody has changed in one isn't asked of git.
      return ['update', 'deinit'].includes(first) && hasOption(args, 'f', 'force') ? losing : changing()
    case 'bisect':
      // Taken from `args` and not from `operands`, so that the started program keeps its own
      // options.
      return first === 'run' ? call.starting(args.slice(args.indexOf('run') + 1)) : changing()
    case 'rebase': {
      // Where neither option stands, the index is -1 + 1 = 0 and `line` is the first argument. The
      // test for `x` and `exec` below keeps `git rebase main` from running `main`.
      const line = args[args.findIndex((arg) => arg === '-x' || arg === '--exec') + 1]
      return hasOption(args, 'x', 'exec') && line ? [...changing(), ...call.running(line)] : changing()
    }
    default:
      return changing()
  }
}

/** Other options could take it for their value, or take it back. */
const isDryPush = (args: readonly string[]): boolean =>
  args.some((arg) => dryPushOption.test(arg)) &&
  args.every((arg) => !arg.startsWith('-') || dryPushOption.test(arg) || usualPushOptions.test(arg))
/**
 * `-fn` is a dry run, but `-on` isn't: there `n` is the value of `-o`.
 */
const dryPushOption = /^(?:--dry-run|-[fquv]*n[fnquv]*)$/

/** Orders are given for a remote by its name and for branches as they are, not for an address or for deletions. */
function pushing({ args, isPlain }: ProgramCall): JudgedEffect {
  const [remote = '', ...branches] = operandsOf(args)
  const isUsual = args.every((arg) => !arg.startsWith('-') || usualPushOptions.test(arg))
  // The remote may be empty, as in plain `git push`. `..` is a path, and the colon in `:old` or
  // `main:other` isn't allowed, so these get no verb. They still count as leaving.
  const isNamed =
    /^[\p{L}\p{M}\p{N}_.-]*$/u.test(remote) &&
    !/^\.+$/.test(remote) &&
    branches.every((name) => /^\+?[\p{L}\p{M}\p{N}_./@#-]+$/u.test(name))
  const isForced =
    hasOption(args, 'f', 'force', 'force-with-lease', 'force-if-includes') ||
    branches.some((name) => name.startsWith('+'))
  return {
    effect: 'leaves',
    ...(isForced && { reason: 'It can overwrite what others have pushed.' }),
    ...(isPlain && isUsual && isNamed && { verb: isForced ? 'force-push' : 'push' }),
  }
}
/**
 * An option missing here, such as `--delete` or `--mirror`, costs a push its verb and keeps
 * `--dry-run` from being believed.
 */
const usualPushOptions =
  /^(?:-[fquv]+|--(?:set-upstream|tags|follow-tags|force|force-with-lease|force-if-includes|quiet|verbose|progress|porcelain|atomic))$/
