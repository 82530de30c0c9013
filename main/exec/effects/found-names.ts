import path from 'node:path'
import { type CommandPart, listing } from './command-parts.ts'
import { found, namesAmong } from './fillings.ts'
import { isPattern } from './key-places.ts'
import { hasOption, operandsOf } from './program-call.ts'

/** Of a list in a file: it may name any file of the project. */
export const anyBelow = '**/*'
/** They print what files hold. By these letters `grep` names them instead. */
const readers = /^(?:cat|head|tail|sort|cut|awk|sed|jq|grep(?! .*-\w*[lLr])) /
/** They print nothing: `(cd docs && ls) | xargs rm`. */
const silent = /^(?:cd|set|sleep|test|\[\[?)$/
/** They tell something of each file, with its name. */
const tellers = /^(?:file|grep|printf|realpath|stat|wc|\w+sum)$/
const listsUntracked = /^git ls-files .*(?:-\w*[oi]|--(?:others|ignored))/

/**
 * The names, with stars, of all files that a command could find, as in `find . -name '*.md' | xargs rm`. Nothing where only
 * the shell knows them. `wordsOf` knows what stands for variables.
 */
export function namesFoundBy(
  parts: readonly CommandPart[],
  wordsOf: (part: CommandPart) => readonly string[],
): readonly string[] | undefined {
  const names = parts.map((part) => namesFoundByOne(part, wordsOf))
  return names.every((each) => each === undefined) ? undefined : names.flatMap((each) => each ?? [anyBelow])
}

function namesFoundByOne(part: CommandPart, wordsOf: (part: CommandPart) => readonly string[]) {
  const [program = '', ...args] = wordsOf(part)
  if (silent.test(program)) return []
  const names = operandsOf(args)
  if (program === 'find') return namesOfFind(args)
  if (part.sources?.length) {
    const handed = namesFoundBy(part.sources, wordsOf)
    // `sed 's/JPG$/CR2/'`
    return program === 'sed' ? handed?.map((name) => name.replace(/[^/]+$/, '*')) : handed
  }
  // `all=($(find . -name '*.md')); rm "${all[@]}"`
  if (program === listing || program === 'echo')
    return names.flatMap((name) => (namesAmong(name).length > 0 ? namesAmong(name) : name))
  if (program === 'du') return names.length > 0 ? names : ['*']
  if (program === 'dirname') return names.map((name) => path.posix.dirname(name))
  if (program === 'basename') return names.slice(0, 1).map((name) => path.posix.basename(name, names[1]))
  const patterns = names.filter((name) => isPattern(name) && !/\s/.test(name))
  if (program === 'ls') {
    if (patterns.length > 0) return patterns
    return hasOption(args, 'aA', 'all', 'almost-all') ? ['*', '.*'] : ['*']
  }
  const line = [program, ...args].join(' ')
  if (readers.test(line) || listsUntracked.test(line)) return [anyBelow]
  return tellers.test(program) ? patterns : undefined
}

/** Links and empty files: with them nothing is lost, however much lies beside them. */
const findingLittle = /^(?!.* (?:!|-not|-o|-or|,) ).* -(?:empty|size 0|x?type l)(?: |$)/s

/** Behind a `!` stands what it spares. */
export function namesOfFind(args: readonly string[]): readonly string[] {
  if (findingLittle.test(` ${args.join(' ')}`)) return foldersOfFind(args).map((folder) => `${folder}/${found}`)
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
