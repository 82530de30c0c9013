import path from 'node:path'
import { inputOf } from './command-input.ts'
import { type CommandPart, textsOf } from './command-parts.ts'
import {
  changedBy,
  fillings,
  found,
  foundAmong,
  isFilledIn,
  isFound,
  isQuoted,
  quoted,
  unknown,
  withinFolder,
} from './fillings.ts'
import { namesFoundBy } from './found-names.ts'
import type { JudgedEffect } from './judged-effect.ts'
import type { Places } from './places.ts'
import { assignment } from './started-programs.ts'
import type { Scopes, Surroundings } from './surroundings.ts'

/** A line whose commands are being judged. */
export interface LineAtWork {
  readonly places: Places
  readonly parts: () => readonly CommandPart[]
  readonly scopes: Scopes
  /** Also of one whose turn comes later. */
  readonly effectsOf: (part: CommandPart) => readonly JudgedEffect[]
  /** Something else than the line's plain settings may change a variable. */
  readonly mentions: (variable: string) => boolean
}

/** Stands between words that one has become. No word holds it. */
const between = '\0'
/** Of variables that the shell sets by itself. */
const ownNames = /^(?:_|REPLY|OLDPWD|DIRSTACK|MAPFILE|OPTARG|BASH_\w+)?$/
/** The same, of those that hold a number or a word: `notes-$RANDOM.md`. */
const ownWords = /^(?:S?RANDOM|SECONDS|EPOCH\w+|LINENO|E?UID|PPID|HOST(?:NAME|TYPE)|MACHTYPE|OSTYPE)$/

/** What the words of a line stand for, as far as it can be told before it runs. */
export class LineValues {
  readonly #line: LineAtWork
  /** Of each command, as it was judged last. */
  readonly #words = new Map<CommandPart, readonly string[]>()

  constructor(line: LineAtWork) {
    this.#line = line
  }

  wordsOf(part: CommandPart, around: Surroundings): readonly string[] {
    const words = part.words.flatMap((word) => this.fill(word, around))
    this.#words.set(part, words)
    return words
  }

  /** Puts in what is known. A variable can make several words, unless it stands between quotation marks. */
  fill(word: string, around: Surroundings): readonly string[] {
    const filled = word.replace(fillings, (filling, name: string) => {
      const inner = this.partsIn(name)
      const value = inner ? this.#outputOf(inner) : this.#changedValueOf(name, around)
      return isQuoted(filling) ? value : value.replace(/\s+/g, between)
    })
    if (assignment.test(word)) return [withinFolder(filled.replaceAll(between, ' '))]
    const isVariable = word !== filled && word.replace(fillings, '') === ''
    return isVariable ? filled.split(between).filter(Boolean) : filled.split(between).map(withinFolder)
  }

  partsIn(filled: string): readonly CommandPart[] | undefined {
    const [, first, end] = /^(\d+):(\d+)$/.exec(filled) ?? []
    return end === undefined ? undefined : this.#line.parts().slice(Number(first), Number(end))
  }

  /** `name%.js` */
  #changedValueOf(filled: string, around: Surroundings): string {
    const [, name = '', change = ''] = /^(@|\w*)(.*)$/s.exec(filled) ?? []
    const value = this.valueOf(name, around)
    // Without a value the command doesn't run.
    if (change.startsWith(':?')) return value || found
    if (!change.startsWith(':-')) return change ? changedBy(change, value) : value
    const instead = change.slice(2)
    // What the line sets may be set only in some cases.
    return around.variables.has(name) && value !== instead ? unknown : value || instead
  }

  valueOf(name: string, { folder, given, isTold, variables }: Surroundings): string {
    if (/^(?:\d+|@)$/.test(name))
      return given ? (name === '@' ? given.slice(1).join(between) : (given[Number(name)] ?? '')) : unknown
    if (name === 'HOME') return this.#line.places.home
    if (name === 'PWD') return folder.path ?? unknown
    if (ownNames.test(name)) return unknown
    const value = variables.get(name)
    if (value !== undefined) return value
    if (ownWords.test(name)) return found
    // Whoever hands on a key hands on what nobody should see.
    const isSecret = this.#line.places.secretVariables.includes(name)
    if (isSecret || !isTold || this.#line.mentions(name)) return unknown
    return this.#line.places.variable(name) ?? unknown
  }

  #outputOf(parts: readonly CommandPart[]): string {
    const [only] = parts.length === 1 ? parts : []
    if (only?.words.join() === 'pwd') return this.#line.scopes.at(only.scope).folder.path ?? unknown
    if (only && isTemporary(only)) return '/tmp/mktemp'
    if (only && tellsSystem(only)) return 'system'
    return parts.every((part) => this.#isHarmless(part)) ? this.foundBy(parts.slice(-1)) : unknown
  }

  /** Of the environment, with keys or passwords. */
  secretVariables({ variables }: Surroundings): readonly string[] {
    return this.#line.places.secretVariables.filter((name) => !variables.has(name))
  }

  /**
   * The words of a command with what files tell of them: `source .env && psql "$DATABASE_URL"`. Nothing where the line names no
   * such file.
   */
  wordsByFiles(part: CommandPart | undefined, around: Surroundings): readonly string[] {
    const texts = this.#line.parts().flatMap(textsOf)
    const settings = texts
      .filter((text) => /\.env[\w.-]*$/.test(text))
      .flatMap((file) => Object.entries(this.#line.places.settingsIn(around.folder.pathOf(file) ?? '')))
      .map(([name, value = '']) => [name, value] as const)
    if (!part || settings.length === 0) return []
    const variables = new Map([...settings, ...around.variables])
    const words = part.words.flatMap((word) => this.fill(word, { ...around, variables }))
    // `psql "$(grep DATABASE_URL .env | cut -d= -f2)"`
    const named = new Set(words.some(isFilledIn) ? texts.flatMap((text) => text.split(/\W+/)) : [])
    return [...words, ...settings.flatMap(([name, value]) => (named.has(name) ? value : []))]
  }

  /** What it prints can hardly name a place outside. */
  #isHarmless(part: CommandPart): boolean {
    const around = this.#line.scopes.at(part.scope)
    const { folder } = around
    const isClean = this.#line.effectsOf(part).every(({ effect }) => effect === 'looks' || effect === 'changes')
    const strays = this.#wordsOf(part)
      .slice(1)
      .some((word) => /^[~/]|\.\./.test(word) && folder.kindOf(word) !== 'own')
    return isClean && !strays && !this.#namesParent(part, around) && this.#areHarmless(part.sources ?? [])
  }

  /** Of commands whose output comes together. There, `while read a; do echo "$a"; done < list` tells names from elsewhere. */
  #areHarmless(parts: readonly CommandPart[]): boolean {
    const isPassingOn = parts.length > 1 && parts.some((part) => this.#wordsOf(part).includes(unknown))
    return !isPassingOn && parts.every((part) => this.#isHarmless(part))
  }

  /** As they were judged last. */
  #wordsOf = (part: CommandPart): readonly string[] => this.#words.get(part) ?? part.words

  /** `dirname $PWD` names a folder that the command itself doesn't touch. */
  #namesParent({ words: [program, ...args] }: CommandPart, around: Surroundings): boolean {
    const named = program === 'dirname' ? args.flatMap((arg) => this.fill(arg, around)) : []
    return named.some((file) => !isFilledIn(file) && around.folder.kindOf(path.posix.dirname(file)) !== 'own')
  }

  /** What `read` gets: names that stand in the line, or that other commands have found. */
  readBy({ input, sources }: CommandPart, around: Surroundings): string {
    if (input === undefined) return this.foundBy(sources)
    const names = this.fill(input, around).flatMap((text) => text.split(/[\s,;|]+/).filter(Boolean))
    if (names.every(isFound)) return names[0] ?? ''
    return names.every((name) => around.folder.kindOf(name) === 'own') ? foundAmong(names) : unknown
  }

  /** `rm $(find . -name '*.md')` */
  foundBy(parts: readonly CommandPart[] = []): string {
    const isSafe = parts.length > 0 && this.#areHarmless(parts)
    return isSafe ? foundAmong(namesFoundBy(parts, (part) => this.#wordsOf(part))) : unknown
  }

  /** What a command reads as if it were typed. */
  inputOf(part: CommandPart | undefined, around: Surroundings): string | undefined {
    const input = inputOf(part)
    return input && this.fill(quoted(input), around).join(' ')
  }
}

/** It prints the name of a new file or folder for temporary things, unless an argument says where. */
const isTemporary = ({ words: [name, ...args] }: CommandPart) =>
  name === 'mktemp' && args.every((arg) => /^-(?!p|-tmpdir=)/.test(arg))

/** It prints a word or two about the computer, as for the address of a download. */
export const tellsSystem = ({ words: [name = '', ...args] }: CommandPart) =>
  /^(?:uname|arch|nproc|date)$/.test(name) && !args.some(isFilledIn)
