import { isFilledIn } from './fillings.ts'
import type { Folder } from './folder.ts'
import type { JudgedEffect } from './judged-effect.ts'

/** One program that a command line starts, with what is needed to judge it. */
export interface ProgramCall extends Folder {
  /** Without its folder, in lower case. */
  readonly name: string
  readonly args: readonly string[]
  /** A file of the project, not a program that is installed. */
  readonly isOfProject: boolean
  /** What it reads as if it were typed. */
  readonly input?: string
  /** Nothing before it changes what it does: no other folder, no settings in its environment. */
  readonly isPlain: boolean
  /** The line says so: `RAILS_ENV=test`. */
  readonly isForTests: boolean
  /** Whether a name with stars stands for folders that `mkdir` has made before it. */
  readonly isMade: (place: string) => boolean
  /** Variables of its environment that hold keys or passwords. */
  readonly secretVariables: readonly string[]
  /** How it is called, with what its variables get from a file of settings that the line reads. */
  readonly wordsByFiles: () => readonly string[]
  /** Of the same program in another folder. */
  readonly inFolder: (folder: string, args: readonly string[]) => readonly JudgedEffect[]
  /** Of another program that this one starts. */
  readonly starting: (words: readonly string[]) => readonly JudgedEffect[]
  /** Of a command line that it hands to a shell. */
  readonly running: (line: string) => readonly JudgedEffect[]
}

export type Judge = (call: ProgramCall) => readonly JudgedEffect[]

export const sending: Judge = () => [{ effect: 'leaves' }]

export function forAll(names: readonly string[], judge: Judge): Record<string, Judge> {
  return Object.fromEntries(names.map((name) => [name, judge]))
}

/** All up to `--`. Behind it nothing is an option. */
export function beforeDashes(args: readonly string[]): readonly string[] {
  const end = args.indexOf('--')
  return end < 0 ? args : args.slice(0, end)
}

/** Arguments that are no options. */
export function operandsOf(args: readonly string[]): readonly string[] {
  const own = beforeDashes(args)
  return [...own.filter((arg) => !/^-./.test(arg)), ...args.slice(own.length + 1)]
}

/**
 * By these options a search hears what it looks for, or that it only lists files: its first name is a place. Others show what
 * doesn't fit, and behind `-v ~/.ssh/*` that is all but the first file.
 */
const seeking = /^(?:-\w*[efv]|--(?:re|inv|pass|(?:file|files|type-list)(?:=|$)))/
/** Behind these options stands their value. */
const valuedBySearch: Readonly<Record<string, RegExp>> = {
  grep: /^-[^-ABCm]*[ABCm]$|^--(?:include|exclude|exclude-dir)$/,
  rg: /^-[^-ABCMTdgmrt]*[ABCMTdgmrt]$|^--(?:i?glob|type|type-not|max-count|max-depth|context)$/,
}

/** Without what a search looks for, which is no place: `grep -rn "/home/" src`. */
export function withoutSought(program: string, args: readonly string[]): readonly string[] {
  const valued = Object.hasOwn(valuedBySearch, program) ? valuedBySearch[program] : undefined
  if (!valued || args.some((arg) => seeking.test(arg))) return args
  const dashes = args.indexOf('--')
  const isSought = (arg: string, index: number) =>
    (dashes >= 0 && index > dashes) || (!/^-./.test(arg) && !valued.test(args[index - 1] ?? ''))
  const sought = args.findIndex(isSought)
  return sought < 0 ? args : args.toSpliced(sought, 1)
}

/** Of programs of Windows: `-mir` for `/MIR` and `-MIR`. In bash the slash is often there twice. */
export const withDashes = (args: readonly string[]): readonly string[] =>
  args.map((arg) => (/^(?:-|\/\/?)[a-z?-]+(?::|$)/i.test(arg) ? arg.replace(/^\/+/, '-').toLowerCase() : arg))

/** Without the names of tests and what is said about a change: `-t 'drops a table'`. */
export const withoutNotes = (args: readonly string[]): readonly string[] =>
  args.filter((_, index) => !/^-(?:[gkmt]|-(?:body|grep|message|title))$/.test(args[index - 1] ?? ''))

/** Whether one of these options is given: letters for `-x`, also among others, and words for `--word`. */
export function hasOption(args: readonly string[], letters: string, ...words: readonly string[]): boolean {
  return beforeDashes(args).some((arg) =>
    arg.startsWith('--')
      ? words.some((word) => arg === `--${word}` || arg.startsWith(`--${word}=`))
      : /^-\w/.test(arg) && [...letters].some((letter) => arg.includes(letter)),
  )
}

/** What an option names, in any of its forms: `-o x`, `-ox`, `--out x`, `--out=x`. */
export function valuesOf(args: readonly string[], ...options: readonly string[]): readonly string[] {
  return args.flatMap((arg, index) => {
    const option = options.find((name) => arg === name || arg.startsWith(name.startsWith('--') ? `${name}=` : name))
    if (!option) return []
    if (arg === option) return args[index + 1] ?? []
    return arg.slice(option.length).replace(/^=/, '')
  })
}

/** What a letter names that may stand among others: `-uo x`, `-uox`. Behind one of `valued` the rest is its value. */
export function valuesOfLetter(args: readonly string[], letter: string, valued: string): readonly string[] {
  const option = new RegExp(`^-[^-${valued}]*?${letter}(.*)$`, 's')
  return beforeDashes(args).flatMap((arg, index) => {
    const [, attached] = option.exec(arg) ?? []
    return attached === undefined ? [] : attached || (args[index + 1] ?? [])
  })
}

/** The same of options whose names fit a pattern. */
export const valuesBehind = (args: readonly string[], option: RegExp): readonly string[] =>
  args.flatMap((arg, index) => {
    const [, name = arg, attached = args[index + 1] ?? ''] = /^(.+?)=(.+)$/s.exec(arg) ?? []
    return option.test(name) ? attached : []
  })

/** An address that another command has made up can carry anything. The scheme may be missing. */
export const isMadeUpAddress = (arg: string): boolean =>
  isFilledIn(arg) && /^(?:\w+:\/\/|[\w-]+(?:\.[\w-]+)+[/:?])/.test(arg)

/** Of this computer, also `:3000`. */
export const isOwnAddress = (address: string): boolean =>
  /^(?:\w+:\/\/)?(?:[^/@]*@)?(?:localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[?::1\]?|(?=:\d))(?:[:/]|$)/.test(address)

export const isDryRun = ({ args }: Pick<ProgramCall, 'args'>): boolean =>
  args.some((arg) => /^--?dry-?run(?!=(?:false|none))/.test(arg)) &&
  // What takes it back.
  !args.some((arg) => /^(?:--no-dry-?run|false)/.test(arg))
