import { type CommandPart, leadingWords } from './command-parts.ts'
import { joined, unknown } from './fillings.ts'
import type { Folder } from './folder.ts'
import { assignment } from './started-programs.ts'

/** Of a variable. By `x=$x$x` it could grow without end. */
const longestValue = 10_000
const closingWords = ['fi', 'done', 'esac', '}', ')']

/** What commands so far have changed for those that follow. */
export interface Surroundings {
  readonly folder: Folder
  /** Where `cd -` leads. */
  readonly before: Folder
  readonly variables: ReadonlyMap<string, string>
  /** What functions do, by their names. */
  readonly functions: ReadonlyMap<string, string>
  /** `$0`, `$1` … of a function or a line behind `-c`. */
  readonly given?: readonly string[] | undefined
  /** Nobody has set variables that the line doesn't name, as `. ./.env` and `export $(cat .env)` do. */
  readonly isTold: boolean
  /** Nobody has changed the environment of programs. */
  readonly isPlain: boolean
}

/** What holds for each command of a line. Within brackets, what changes ends with them. */
export class Scopes {
  readonly #start: Surroundings
  readonly #changed = new Map<string, Surroundings>()
  /** Variables that were set on a condition, with that. */
  readonly #doubtful = new Map<string, readonly number[]>()

  constructor(start: Surroundings) {
    this.#start = start
  }

  at(scope: readonly number[]): Surroundings {
    return this.#changed.get(scope.join()) ?? (scope.length > 1 ? this.at(scope.slice(0, -1)) : this.#start)
  }

  /** For the commands behind this one, within the same brackets. */
  keep({ scope }: CommandPart, changed: Partial<Surroundings>): void {
    this.#changed.set(scope.join(), { ...this.at(scope), ...changed })
  }

  /** It matters unless the value from before would do as well. */
  noteCondition({ branch }: CommandPart, variable: string, matters: boolean): void {
    if (branch.length > 0 && matters) this.#doubtful.set(variable, branch)
    else this.#doubtful.delete(variable)
  }

  /** What was set on a condition may be something else for a command that runs anyway. */
  leaveBranches(part: CommandPart): void {
    for (const [name, branch] of this.#doubtful) {
      if (branch.every((condition, depth) => part.branch[depth] === condition)) continue
      this.#doubtful.delete(name)
      this.keep(part, { variables: new Map([...this.at(part.scope).variables, [name, unknown]]) })
    }
  }
}

/** Variables that are set before a command, and the command; without the words of the shell before both. */
export function partSettings(words: readonly string[]): readonly [settings: string[], command: string[]] {
  const rest = [...words]
  while (leadingWords.includes(rest[0] ?? '')) rest.shift()
  if (closingWords.includes(rest[0] ?? '')) rest.shift()
  const start = rest.findIndex((word) => !assignment.test(word))
  return start < 0 ? [rest, []] : [rest.slice(0, start), rest.slice(start)]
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
