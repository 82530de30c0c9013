import type { CommandPart } from './command-parts.ts'
import { isPattern } from './key-places.ts'
import { operandsOf } from './program-call.ts'

/** They hand on some of the names that they get. */
const filters = ['grep', 'egrep', 'head', 'tail', 'sort', 'uniq']

/**
 * The names, with stars, of all files that a command could find, as in `find . -name '*.md' | xargs rm`. Nothing where only
 * the shell knows them.
 */
export function namesFoundBy(part: CommandPart | undefined): readonly string[] | undefined {
  const [program = '', ...args] = part?.words ?? []
  if (program === 'find') return namesOfFind(args)
  if (program === 'ls' && operandsOf(args).some(isPattern)) return operandsOf(args)
  return filters.includes(program) ? namesFoundBy(part?.source) : undefined
}

/** Behind a `!` stands what it spares. */
export function namesOfFind(args: readonly string[]): readonly string[] {
  const isWanted = (arg: string, index: number) => /^-i?name$/.test(arg) && !/^(?:!|-not)$/.test(args[index - 1] ?? '')
  const sparesGroup = args.some((arg, index) => arg === '(' && /^(?:!|-not)$/.test(args[index - 1] ?? ''))
  const names = sparesGroup ? [] : args.flatMap((arg, index) => (isWanted(arg, index) ? (args[index + 1] ?? []) : []))
  return foldersOfFind(args).flatMap((folder) =>
    names.length > 0 ? names.map((name) => `${folder}/**/${name}`) : folder,
  )
}

export function foldersOfFind(args: readonly string[]): readonly string[] {
  const firstTest = args.findIndex((arg) => /^[-(!]/.test(arg) && !/^-[HLPO]/.test(arg))
  const starts = args.slice(0, firstTest < 0 ? undefined : firstTest).filter((arg) => !arg.startsWith('-'))
  return starts.length > 0 ? starts : ['.']
}
