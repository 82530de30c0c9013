import type { CommandPart } from './command-parts.ts'
import type { Folder } from './folder.ts'

/** They find programs by their names. */
const finders = ['ps', 'pgrep', 'pidof']
const endingContainers = /\b(?:docker|podman)(?: container)? (?:kill|pause|restart|rm|stop)\b/
const allContainers = /^(?:docker|podman)(?: container)? (?:ls|ps)(?: -[aq]+| --all| --quiet)*$/

/**
 * Whether a command ends what others have started, among all that these commands find: `kill $(pgrep node)` does what
 * `pkill node` does.
 */
export function endsByName({ words }: CommandPart, finding: readonly CommandPart[], folder: Folder): boolean {
  const isFinder = (part: CommandPart): boolean => {
    const [name = '', ...args] = part.words
    return (finders.includes(name) && !seeksOwnProgram(args, folder)) || part.sources?.some(isFinder) === true
  }
  return (
    (words.includes('kill') && finding.some(isFinder)) ||
    (endingContainers.test(words.join(' ')) && finding.some((part) => allContainers.test(part.words.join(' '))))
  )
}

/**
 * Whether `pkill` and `pgrep` are told to look for a program that works with a file of the project: `-f "python3 server.py"`.
 * The text is a pattern, and any other sign or option could make it fit more.
 */
export function seeksOwnProgram(args: readonly string[], { isFolder, isHere, isThere, kindOf }: Folder): boolean {
  const [text = '', ...others] = args.filter((arg) => !plainOption.test(arg))
  const isFile = (word: string) =>
    /[^./]\.[^./]+$/.test(word) && kindOf(word) === 'own' && isThere(word) && !isFolder(word)
  return isHere && others.length === 0 && /^(?!-)[\p{L}\p{N}_ ./-]+$/u.test(text) && text.split(' ').some(isFile)
}
const plainOption = /^-(?:f|\d+|(?:SIG)?(?:HUP|INT|QUIT|KILL|TERM|USR[12]|STOP|CONT))$/
