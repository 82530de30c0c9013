import type { CommandPart } from './command-parts.ts'
import { joined, unknown } from './fillings.ts'
import { type Folder, perhapsAt } from './folder.ts'
import type { Places } from './places.ts'
import { assignment } from './started-programs.ts'

/** Of a variable. By `x=$x$x` it could grow without end. */
const longestValue = 10_000

/** What commands so far have changed for those that follow. */
export interface Surroundings {
  readonly folder: Folder
  /** Where `cd -` leads. */
  readonly before: Folder
  readonly variables: ReadonlyMap<string, string>
  /** Those of `variables` that other programs get, too, besides what the environment has. */
  readonly exported: ReadonlySet<string>
  /** What functions do, by their names. */
  readonly functions: ReadonlyMap<string, string>
  /** `$0`, `$1` … of a function or a line behind `-c`. */
  readonly given?: readonly string[] | undefined
  /** Nobody has set variables that the line doesn't name, as `. ./.env` and `export $(cat .env)` do. */
  readonly isTold: boolean
  /** Nobody has changed the environment of programs. */
  readonly isPlain: boolean
}

/** Where a `cd` on a condition has led away from, or where it would have led if it hadn't failed on that condition. */
interface LeftFolder extends Pick<CommandPart, 'branch' | 'scope'> {
  readonly folder: Folder
  readonly isGoal?: true
  /** No command behind the condition runs if it holds. */
  isFinal?: true
}

/** A variable that was set on a condition, with what it holds behind that, within the same brackets. */
interface Doubt extends Pick<CommandPart, 'branch' | 'scope'> {
  readonly name: string
  readonly value: string
}

/** What holds for each command of a line. Within brackets, what changes ends with them. */
export class Scopes {
  readonly #start: Surroundings
  #changed = new Map<string, Surroundings>()
  #doubts: readonly Doubt[] = []
  /** The conditions of each are those of the one before it, and perhaps more. */
  readonly #left: LeftFolder[] = []
  /** What held before the first loop. */
  #beforeLoops: ReadonlyMap<string, Surroundings> | undefined
  /** What has held at the end of each loop, by the command with which it begins. */
  readonly #rounds = new Map<CommandPart, { readonly last: CommandPart; readonly around: Surroundings }>()
  /** The outermost one that has begun. */
  #loop: CommandPart | undefined
  readonly #places: Places

  constructor(start: Surroundings, places: Places) {
    this.#start = start
    this.#places = places
  }

  at(scope: readonly number[]): Surroundings {
    return this.#changed.get(scope.join()) ?? (scope.length > 1 ? this.at(scope.slice(0, -1)) : this.#start)
  }

  /** For the commands behind this one, within the same brackets. */
  keep({ scope }: Pick<CommandPart, 'scope'>, changed: Partial<Surroundings>): void {
    this.#changed.set(scope.join(), { ...this.at(scope), ...changed })
  }

  /** `value` is what a variable holds behind the condition on which it was set. */
  noteCondition({ branch, scope }: CommandPart, name: string, value: string): void {
    const isSame = (doubt: Doubt) =>
      doubt.name === name && doubt.branch.join() === branch.join() && doubt.scope.join() === scope.join()
    // Of several on one condition, the first one counts.
    if (!this.#doubts.some(isSame)) this.#doubts = [...this.#doubts, { branch, name, scope, value }]
  }

  /** For the commands behind a `cd`. It is sure for those of `branch`, if that is given. */
  enter(part: CommandPart, folder: Folder, branch = part.branch): void {
    const before = this.at(part.scope).folder
    if (branch.length > 0 && this.#places.isHere) this.#noteLeft({ ...part, branch, folder: before })
    this.keep(part, { folder, before })
  }

  /** Behind `cd dist ||` nobody has gone there. The second argument is what the `cd` has left behind. */
  stay({ branch, scope }: Pick<CommandPart, 'branch' | 'scope'>, { before, folder }: Surroundings): void {
    this.#left.push({ branch, folder, isGoal: true, scope })
    this.keep({ scope }, { folder: before })
  }

  /** By `exit` and the like: `cd dist || exit 1`. */
  end({ branch, scope }: CommandPart): void {
    const isEnded = (left: LeftFolder) => left.branch.join() === branch.join() && left.scope.join() === scope.join()
    for (const left of this.#left) if (left.isGoal && isEnded(left)) left.isFinal = true
  }

  /** Before the commands from the first loop on run once more: what has come after it changes nothing for them. */
  repeat(): void {
    this.leaveBranches({ branch: [] })
    this.#changed = new Map(this.#beforeLoops)
  }

  /** A round begins with what the last one has left behind, not with what has come after the loop. */
  beginRound(part: CommandPart): void {
    if (!part.isLoop || this.#loop) return
    this.#loop = part
    this.#beforeLoops ??= new Map(this.#changed)
    const round = this.#rounds.get(part)
    // It may begin with a pipe, and holds for more than that: `while ls | grep a; do …`.
    if (round) this.keep(round.last, round.around)
  }

  endRound(last: CommandPart): void {
    if (!last.loop || last.loop !== this.#loop) return
    this.#rounds.set(last.loop, { last, around: this.at(last.scope) })
    this.#loop = undefined
  }

  /** Of several on one condition, the first one counts. */
  #noteLeft({ branch, folder, scope }: LeftFolder): void {
    const isSame = (left: LeftFolder) =>
      !left.isGoal && left.branch.length === branch.length && left.scope.join() === scope.join()
    if (!this.#left.some(isSame)) this.#left.push({ branch, folder, scope })
  }

  /** Behind a condition nobody knows whether it held: `[ -d dist ] && cd dist; rm *.md`. */
  #leaveFolders({ branch, isElse }: Pick<CommandPart, 'branch' | 'isElse'>): void {
    const sharedWith = (left: LeftFolder) => left.branch.filter((condition, depth) => branch[depth] === condition)
    const isWithin = (left: LeftFolder) => sharedWith(left).length === left.branch.length
    const ended = this.#left.splice(this.#left.findLastIndex(isWithin) + 1)
    for (const left of ended.toReversed()) {
      const { folder } = this.at(left.scope)
      if (left.isFinal) this.keep(left, { folder: left.folder })
      if (left.isFinal || folder.path === left.folder.path) continue
      if (left.isGoal) {
        const [perhaps, most] = left.folder.exists() ? [folder, left.folder] : [left.folder, folder]
        this.keep(left, { folder: perhapsAt(perhaps, most, this.#places) })
        continue
      }
      // Behind `else` it didn't hold for sure.
      const [perhaps, most] = isElse ? [folder, left.folder] : [left.folder, folder]
      this.keep(left, { folder: perhapsAt(perhaps, most, this.#places) })
    }
    for (const left of ended)
      if (!left.isGoal && sharedWith(left).length > 0) this.#noteLeft({ ...left, branch: sharedWith(left) })
  }

  /** What was set on a condition may be something else for a command that runs anyway. */
  leaveBranches(part: Pick<CommandPart, 'branch' | 'isElse'>): void {
    this.#leaveFolders(part)
    const isLeft = ({ branch }: Doubt) => !branch.every((condition, depth) => part.branch[depth] === condition)
    for (const { name, scope, value } of this.#doubts.filter(isLeft))
      this.keep({ scope }, { variables: new Map([...this.at(scope).variables, [name, value]]) })
    this.#doubts = this.#doubts.filter((doubt) => !isLeft(doubt))
  }
}

/** Variables that are set before a command, and the command. */
export function partSettings(
  words: readonly string[],
): readonly [settings: readonly string[], command: readonly string[]] {
  const start = words.findIndex((word) => !assignment.test(word))
  return start < 0 ? [words, []] : [words.slice(0, start), words.slice(start)]
}

export const nameIn = (setting: string): string => assignment.exec(setting)?.[1] ?? ''

/** What a program finds behind `a=1 b=2`. */
export function withSettings(around: Surroundings, settings: readonly string[]): Surroundings {
  const variables = new Map(around.variables)
  for (const setting of settings) {
    const [, name = '', value = ''] = assignment.exec(setting) ?? []
    const before = setting.startsWith(`${name}+`) ? (variables.get(name) ?? unknown) : ''
    const isTold = before.length + value.length <= longestValue && !setting.startsWith(`${name}[`)
    variables.set(name, isTold ? joined(before, value) : unknown)
  }
  return { ...around, variables, isPlain: around.isPlain && settings.every(isHarmlessSetting) }
}

/** It changes nothing that a program does for the person. */
const isHarmlessSetting = (setting: string): boolean =>
  /^(?:(?:CI|LANG|LC_\w+|TZ|GIT_TERMINAL_PROMPT|NO_COLOR|FORCE_COLOR)\+?=|(?:GIT_)?PAGER=(?:cat)?$|\w+\+?=$)/.test(
    setting,
  )
