import { isFilledIn } from './command-parts.ts'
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
  /** Variables of its environment that hold keys or passwords. */
  readonly secretVariables: readonly string[]
  /** What its variables get from a file of settings that the line reads. */
  readonly serversInFiles: () => readonly string[]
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

/** Arguments that are no options. */
export function operandsOf(args: readonly string[]): readonly string[] {
  const end = args.indexOf('--')
  const isOption = (arg: string) => /^-./.test(arg)
  return end < 0
    ? args.filter((arg) => !isOption(arg))
    : [...args.slice(0, end).filter((arg) => !isOption(arg)), ...args.slice(end + 1)]
}

/** Whether one of these options is given: letters for `-x`, also among others, and words for `--word`. */
export function hasOption(args: readonly string[], letters: string, ...words: readonly string[]): boolean {
  const end = args.indexOf('--')
  return args
    .slice(0, end < 0 ? undefined : end)
    .some((arg) =>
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

/** An address that another command has made up can carry anything. The scheme may be missing. */
export const isMadeUpAddress = (arg: string): boolean =>
  isFilledIn(arg) && /^(?:\w+:\/\/|[\w-]+(?:\.[\w-]+)+[/:?])/.test(arg)

/** Of this computer. */
export const isOwnAddress = (address: string): boolean =>
  /^(?:\w+:\/\/)?(?:[^/@]*@)?(?:localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[?::1\]?)(?:[:/]|$)/.test(address)

export const isDryRun = ({ args }: Pick<ProgramCall, 'args'>): boolean =>
  args.some((arg) => /^--?dry-?run(?!=(?:false|none))/.test(arg)) &&
  // What takes it back.
  !args.some((arg) => /^(?:--no-dry-?run|false)/.test(arg))
