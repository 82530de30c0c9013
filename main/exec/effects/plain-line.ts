import path from 'node:path'
import { kindOfFile, type Places, placeInBash } from './places.ts'
import { isKnown } from './plain-readers.ts'

/** How agents write messages: nothing in it is filled in. One shell also ends it at a line that only begins so. */
const message = /"\$\(cat <<'(?<end>\w+)'\n(?:(?!\k<end>).*\n)*\k<end>\n[ \t]*\)"/u.source
/** Between single quotes, one shell reads a backslash, too. */
const quoted = `'(?:[^'\\\\]|\\\\[^'\\\\])*'|"(?:[^"$\`\\\\]|\\\\[^\n]|\\$(?="))*"|${message}`
/**
 * No shell takes these for anything but letters of a word, or one star for more than names in a folder. So are all signs
 * beyond ASCII, as in `报告（最终）.txt`, but for blanks and what nobody sees. `VS` stands in emoji.
 */
const plain =
  /[\w./:,@%+!-]|[^\p{ASCII}\p{Z}\p{C}\p{DI}]|\p{VS}|(?<!\*)\*(?!\*)|(?<=[\w-])=|(?<=\w)#|(?<=\w)[~^](?![\p{L}_/])|\\[*().|?]/u
    .source
const nowhere = /(?:(?:[12&]?> ?|< ?)\/dev\/null|2>&1)(?=[\s;|&]|$)/u.source
/** On a line of its own. */
const comment = /(?<![^\n])[ \t]*#.*/u.source
const piece = new RegExp(
  `${comment}|[ \\t]+|(?<sign>&&|\\|\\|?|;|\n)|${nowhere}|(?<word>(?:${plain}|${quoted})+)`,
  'uy',
)
const inQuotes = new RegExp(`\\\\.|${quoted}`, 'gu')
const longestPlain = 10_000

/**
 * Whether a line proves that it does no more than its effects tell: plain words for known programs, and no file or link
 * that leads outside.
 */
export function isPlain(line: string, cwd: string, places: Places): boolean {
  if (line.length > longestPlain) return false
  const commands = commandsIn(line)
  if (!commands) return false
  const [first, second] = commands
  const [name, place = '', ...more] = first?.words ?? []
  if (name !== 'cd' || second?.sign === '|') return commands.every(({ words }) => isPlainCommand(words, cwd, places))
  const [folder = '', ...others] = namesFor(place, cwd, places) ?? []
  if (/^-|^$|\.\./.test(folder) || [...others, ...more].length > 0 || !staysInside(folder, cwd, places)) return false
  // It may fail to go there.
  const folders = [cwd, places.follow(from(cwd, folder, places))]
  return folders.every((each) => commands.slice(1).every(({ words }) => isPlainCommand(words, each, places)))
}

interface Command {
  /** Before it. */
  readonly sign: string
  readonly words: string[]
}

/** Nothing if anything but plain words stands there. */
function commandsIn(line: string): readonly Command[] | undefined {
  const commands: Command[] = [{ sign: '', words: [] }]
  piece.lastIndex = 0
  while (piece.lastIndex < line.length) {
    const { groups } = piece.exec(line) ?? {}
    if (!groups) return
    if (groups.sign) commands.push({ sign: groups.sign, words: [] })
    if (groups.word) commands.at(-1)!.words.push(groups.word)
  }
  return commands.filter(({ words }) => words.length > 0)
}

/** Behind a link `..` leads to where that one lies, so nothing is worked out yet. */
const from = (folder: string, name: string, places: Places) => {
  const place = placeInBash(name, places)
  return path.isAbsolute(place) ? place : `${folder}/${place}`
}

function isPlainCommand([program = '', ...args]: readonly string[], folder: string, places: Places): boolean {
  if (/^LC_ALL=C(?:\.UTF-8)?$/.test(program)) return isPlainCommand(args, folder, places)
  if (program === 'git' && args[0] === '--no-pager') return isPlainCommand([program, ...args.slice(1)], folder, places)
  const given = args.map((arg) => namesFor(arg, folder, places))
  if (!given.every((names) => names?.every((name) => staysInside(name, folder, places)))) return false
  if (program === 'git' && args[0] === '-C')
    return isPlainCommand([program, ...args.slice(2)], places.follow(from(folder, given[1]?.[0] ?? '', places)), places)
  const words = given.flatMap((names) => names ?? [])
  // It follows links in folders.
  const comparesFolders =
    program === 'diff' && words.some((word) => places.filesNamed(`${folder}/${word}/.`)?.length !== 0)
  return !comparesFolders && isKnown([program, ...words])
}

/** What a program gets for a word. A file may be called like an option. */
function namesFor(word: string, folder: string, places: Places): readonly string[] | undefined {
  const name = word.replace(inQuotes, textOf)
  if (!word.replace(inQuotes, '').includes('*')) return [name]
  if (/[?[{]/.test(name)) return
  const files = places.filesNamed(from(folder, name, places))
  return files?.length === 0 ? [name] : files?.map((file) => (name.includes('/') ? file : path.basename(file)))
}

function textOf(part: string): string {
  if (part.startsWith('\\')) return part.slice(1)
  const text = part.slice(1, -1)
  if (text.startsWith('$(')) return text.split('\n').slice(1, -2).join('\n').replace(/\n+$/, '')
  return part.startsWith('"') ? text.replace(/\\(["$`\\])/g, '$1') : text
}

/** A word that names nothing may begin with a slash, too: `rg /api`. */
function staysInside(name: string, folder: string, places: Places): boolean {
  const file = from(folder, name, places)
  const kind = kindOfFile(places, file)
  return kind === 'own' || kind === 'nowhere' || (kind !== 'private' && places.filesNamed(file)?.length === 0)
}
