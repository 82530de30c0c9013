/** How a command line has ended. */
export interface CommandEnd {
  readonly exit: number
  /** Exit codes of all parts of the last pipe that ran, where the shell can tell them. */
  readonly pipe?: readonly number[]
}

/** Commands that `|` joins; a single one, too. */
interface Pipe {
  /** What stands before it. */
  readonly joint: string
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
  const whole = plain(line)
  const holds = ({ commands }: Pipe, { commands: sought }: Pipe) =>
    sought.length === 1 ? commands.includes(sought[0]!) : commands.join('|') === sought.join('|')
  return (command) => {
    const isAll = plain(command) === whole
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

/** The single commands of a line. Where it can't be read without doubt, nobody can tell how each of them has ended. */
export const commandsIn = (line: string): readonly string[] =>
  pipesOf(line)?.flatMap(({ commands }) => commands) ?? bare(line).split(border).map(plain).filter(isCommand)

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

const piece =
  /<<|\\[\s\S]|'[^']*'|"(?:\\[\s\S]|[^"\\])*"|\$\{[^}]*\}|\$\([^()]*\)|\d*[<>]&\d?|&>>?|\|\||&&|[|;\n]|[^\\'"$|;&\n<>]+|[\s\S]/g
/**
 * Comments, and what `cat <<'EOF' > a.js` types, down to `EOF`, with the rest of its line as `rest`. Quotations are passed
 * over.
 */
const texts =
  /'[^']*'|"(?:\\[\s\S]|[^"\\])*"|(?<comment>(?<=^|[\s;])#.*)|(?<!<)<<-?\s*(?<quote>['"]?)(?<end>\w+)\k<quote>(?<rest>.*)\n(?<text>[\s\S]*?\n)??\t*\k<end>$/gm
/** Without quotation marks around `EOF`, commands in the text run. */
const running = /\$\(|`/

/** `bash -lc "npm test"` is `npm test`. */
const inShell =
  /^\s*(?:\S*\/)?(?:ba|z)?sh(?: -\w+)*? -\w*c (?:'(?<plain>[^']*)'|"(?<escaped>(?:\\[\s\S]|[^"\\])*)")\s*$/

function withoutShell(line: string): string {
  const { escaped, plain = escaped?.replace(/\\(["$\\`])/g, '$1') } = inShell.exec(line)?.groups ?? {}
  return plain ?? line
}

/** A line without comments, without what it types into files, and without a shell around it. */
const bare = (line: string): string =>
  withoutShell(line).replace(texts, (whole, ...found) => {
    const { comment, end, quote, rest, text = '' } = found.at(-1)
    if (comment) return ''
    return end === undefined || (!quote && running.test(text)) ? whole : rest
  })

/** Outside quotation marks these make a line that can't be read so simply. */
const unclear = /^(?:['"`&]|<<|.*[()`].*)$/
const keyword = /^(?:if|for|while|until|case|function|do|then|\{)(?:\s|$)/
/** Between the commands of such a line, as in `cd app && (npm test)` and `if npm test; then echo good; fi`. */
const border = /&&|\|\||[|;\n(){}]|(?<![<>])&(?!>)|(?<=^|[\s;])(?:if|elif|while|until|then|else|do)(?=\s)/
const isCommand = (part: string) => !/^(?:for .*|done|fi|)$/.test(part)

function pipesOf(line: string): readonly Pipe[] | undefined {
  const pipes: { joint: string; commands: string[] }[] = [{ joint: '', commands: [''] }]
  for (const [text] of bare(line).matchAll(piece)) {
    const last = pipes.at(-1)!
    if (text === '|') last.commands.push('')
    else if (['&&', '||', ';', '\n'].includes(text)) pipes.push({ joint: text === '\n' ? ';' : text, commands: [''] })
    else if (!/^['"$\\]./s.test(text) && unclear.test(text)) return
    else last.commands.push(`${last.commands.pop()}${text}`)
  }
  const clean = pipes
    .map(({ commands, joint }) => ({ joint, commands: commands.map(plain) }))
    .filter(({ commands }) => commands.join('') !== '')
  return clean.some(({ commands }) => commands.some((one) => !one || keyword.test(one))) ? undefined : clean
}

/** Without what its output is written to and the words that go before a command. */
const plain = (command: string): string =>
  command
    .replace(/\s+/g, ' ')
    .replace(/ ?(?:(?<!\d)\d*[<>]&\d|&?(?<!\d)\d*>>? ?[^ |;&]+)/g, '')
    .replace(/^ ?(?:(?:\w+=\S*|env(?= \w+=)|time|timeout \S+) )+/, '')
    .trim()
