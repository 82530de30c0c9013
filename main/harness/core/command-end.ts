import { type Command, forEachChild, type PipelineNode, type Script, type SyntaxNode } from 'unbash'
import { nodesBelow, readShellLine, wordsAsWritten } from '../../base/processes/shell-line.ts'

/** How a command line has ended. */
export interface CommandEnd {
  readonly exit: number
  /** Exit codes of all parts of the last pipe that ran, where the shell can tell them. */
  readonly pipe?: readonly number[]
}

/** Commands that `|` joins; a single one, too. */
interface Pipe {
  /** What stands before it. */
  readonly joint: '&&' | '||' | ';'
  readonly commands: readonly string[]
}

/** Nobody read on, as with `| head`: what the command would have said isn't known. */
const brokenPipe = 141

/** They go well, so a line that failed has failed elsewhere. */
const sureToPass = /^(cd|echo|printf|export|set|source|true|sleep|date|pwd)(\s|$)/

/**
 * Gives a function that tells the exit code of one command in a line, as that of `npm test` in `cd app && npm test | tail`.
 * The command may be a line itself. Undefined when it isn't there, has never run, or nobody can tell.
 */
export function exitCodesIn(line: string, end: CommandEnd): (command: string) => number | undefined {
  const pipes = pipesOf(line)
  const holds = ({ commands }: Pipe, { commands: sought }: Pipe) =>
    sought.length === 1 ? commands.includes(sought[0]!) : commands.join('|') === sought.join('|')
  return (command) => {
    const isAll = onOneLine(command) === onOneLine(line)
    const wanted = pipesOf(command) ?? []
    const last = wanted.at(-1)
    if (!last || !pipes) return isAll ? end.exit : undefined
    const before = wanted.length - 1
    const place = pipes.findLastIndex((_, at) =>
      wanted.every((pipe, index) => at >= before && holds(pipes[at - before + index]!, pipe)),
    )
    const codes = place < 0 ? [] : exitCodesAt(pipes, place, end)
    const found = last.commands.map((one) => codes[pipes[place]?.commands.lastIndexOf(one) ?? -1])
    if (!found.includes(undefined)) return found.find((code) => code !== 0) ?? 0
    return isAll && end.exit !== 0 ? end.exit : undefined
  }
}

/** The single commands of a line, also within brackets and loops. A line that can't be read counts as one without a name. */
export function commandsIn(line: string): readonly string[] {
  const tree = treeOf(line)
  return tree ? commandsBelow(tree) : ['']
}

/** Of the commands of one pipe in a line. */
function exitCodesAt(pipes: readonly Pipe[], at: number, { exit, pipe }: CommandEnd): readonly (number | undefined)[] {
  const begin = Math.max(
    0,
    pipes.findLastIndex(({ joint }) => joint === ';'),
  )
  const { commands } = pipes[at]!
  // Only the end of the line tells how it went, and behind "or" nobody knows which command that was.
  if (at < begin || pipes.slice(begin).some(({ joint }) => joint === '||')) return []
  const lastIs = (code: number) => commands.map((_, index) => (index === commands.length - 1 ? code : undefined))
  const mayHaveEnded = ({ commands: own }: Pipe) =>
    !own.every((one) => sureToPass.test(one)) && (!pipe || pipe.length === own.length)
  const suspects =
    exit === 0 ? [pipes.length - 1] : [...pipes.keys()].filter((key) => key >= begin && mayHaveEnded(pipes[key]!))
  const [ended = -1] = suspects
  if (suspects.length !== 1 || at > ended) return []
  if (at < ended) return lastIs(0)
  if (pipe?.length !== commands.length) return lastIs(exit)
  return pipe.map((code, index) => (code === brokenPipe && index < pipe.length - 1 ? undefined : code))
}

/**
 * What a line runs one after the other. Nothing where it has more than plain commands with signs between them: nobody can tell
 * how each of them has ended.
 */
function pipesOf(line: string): readonly Pipe[] | undefined {
  const pipes = treeOf(line)?.commands.flatMap(({ background, command }) => {
    const { commands, operators } = command.type === 'AndOr' ? command : { commands: [command], operators: [] }
    return commands.map((node, index) => (background ? undefined : pipeOf(node, operators[index - 1] ?? ';')))
  })
  return pipes?.every((pipe) => pipe !== undefined) ? pipes : undefined
}

function pipeOf(node: PipelineNode, joint: Pipe['joint']): Pipe | undefined {
  const { commands, prefixes } = node.type === 'Pipeline' ? node : { commands: [node], prefixes: [] }
  const isPlain = commands.every(({ type }) => type === 'Command') && prefixes.every(({ type }) => type === 'Time')
  return isPlain ? { joint, commands: commands.flatMap(commandsBelow) } : undefined
}

/** `bash -lc "npm test"` is `npm test`. */
function treeOf(line: string): Script | undefined {
  const tree = readShellLine(line)
  const [only, ...others] = tree?.commands ?? []
  if (others.length > 0 || only?.background || only?.command.type !== 'Command') return tree
  const words = [only.command.name, ...only.command.args].map((word) => (word?.type === 'Word' ? word.value : ''))
  const order = words.findIndex((word) => /^-\w*c$/.test(word))
  const isInShell = /^(?:\S*\/)?(?:ba|z)?sh$/.test(words[0]!) && order > 0 && order === words.length - 2
  return isInShell ? treeOf(words.at(-1)!) : tree
}

/** Not those within words, unless nothing else runs: `out=$(npm test)`. */
function commandsBelow(node: SyntaxNode): readonly string[] {
  if (node.type === 'Command') {
    const run = node.name ? [node] : node.prefix.flatMap(nodesBelow)
    return run.flatMap((each) => (each.type === 'Command' && each.name ? textOf(each) : []))
  }
  const commands: string[] = []
  if (node.type !== 'Word' && node.type !== 'HereDoc')
    forEachChild(node, (child) => void commands.push(...commandsBelow(child)))
  return commands
}

const setting = /^\w+=/

/** Without what its output is written to and what goes before it. As it was written, so that it can be read again. */
function textOf(command: Command): string {
  const words = wordsAsWritten(command)
  const isBefore = (word: string, index: number) =>
    /^time(?:out)?$/.test(word) ||
    words[index - 1] === 'timeout' ||
    (word === 'env' && setting.test(words[index + 1] ?? '')) ||
    (setting.test(word) && words[0] === 'env')
  const start = words.findIndex((word, index) => !isBefore(word, index))
  return words.slice(Math.max(0, start)).join(' ')
}

const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
