import { filling, fillingOf, found, isFilledIn, quoted, unknown } from './fillings.ts'
import { loops, OpenBlocks } from './open-blocks.ts'

/** One command of a line, as the shell would start it. */
export interface CommandPart {
  /** Without quotation marks. What the shell fills in is found by `fillings`. */
  readonly words: readonly string[]
  /** Files behind `>`, `>>` and `<`. */
  readonly writes: readonly string[]
  readonly appends: readonly string[]
  readonly reads: readonly string[]
  /** What it reads as if it were typed: the text behind `<<END`. */
  readonly input?: string
  /** The shell has filled nothing into `input`, as behind `<<'END'`. */
  readonly isInputPlain?: true
  /** Gets what this one prints. For `while read a; do …; done < <(ls)` it stands behind the loop. */
  readonly source?: CommandPart
  /** The brackets around it, outermost first: where it goes by `cd` holds only within them. */
  readonly scope: readonly number[]
  /** The conditions on which it runs, outermost first: what it sets is sure only within them. */
  readonly branch: readonly number[]
  /** What stands before it has failed: it comes behind `||`. */
  readonly isFallback?: true
  /** What stands before it has succeeded: it comes behind `&&`. */
  readonly isSequel?: true
  /** It begins what runs instead of the commands before it: behind `else`, `elif` or the next pattern of `case`. */
  readonly isElse?: true
  /** A loop begins with it. */
  readonly isLoop?: true
  /** It ends the loop that has begun with this one. */
  readonly loop?: CommandPart
}

/** Its words, and the files that its signs name. */
export const textsOf = ({ appends, reads, words, writes }: CommandPart): readonly string[] => [
  ...words,
  ...writes,
  ...appends,
  ...reads,
]

/** Stands for `<(…)`, as the shell itself names it. */
export const innerCommands = '/dev/fd/63'

/** Words of the shell that stand before a command; `-p` belongs to `time`. */
export const leadingWords = ['if', 'then', 'elif', 'else', 'while', 'until', 'do', '!', '{', 'time', '-p', 'coproc']

/** Of a function, with its name and what it does: `function`, `f`, `{ ls; }`. */
export const defining = 'function'
/** It does nothing with what it gets. */
export const listing = ':'

const deepest = 20
const mostParts = 1000
const mostWords = 1000

/** All commands of a line, also those within brackets and words. Nothing when it can't be read whole, or is too long. */
export function commandParts(line: string): readonly CommandPart[] | undefined {
  const parts: OpenCommand[] = []
  try {
    new LineReader(line, parts, [0]).readCommands()
    return countWords(parts) > mostWords ? undefined : parts
  } catch (error) {
    // Thousands of open brackets end the stack.
    if (error instanceof Unreadable || error instanceof RangeError) return
    throw error
  }
}

const countWords = (parts: readonly CommandPart[]): number => parts.reduce((sum, part) => sum + textsOf(part).length, 0)

/** What stands for them behind a backslash, as in `$'a\n'`. */
const spaces: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t' }

const longestRange = 100
/** `{1..3}` is `{1,2,3}`, and `{01..12}` keeps its zeros. Of a long one any name may be meant. */
function listOf(start: number, end: number, digits: number): string {
  const numbers = Array.from({ length: Math.min(Math.abs(end - start) + 1, longestRange + 1) }, (_, index) =>
    String(start < end ? start + index : start - index).padStart(digits, '0'),
  )
  return numbers.length > longestRange ? '*' : numbers.length > 1 ? `{${numbers.join()}}` : numbers[0]!
}

class Unreadable extends Error {}

interface OpenCommand {
  words: string[]
  writes: string[]
  appends: string[]
  reads: string[]
  input?: string
  isInputPlain?: true
  source?: CommandPart
  scope: readonly number[]
  branch: readonly number[]
  isFallback?: true
  isSequel?: true
  isElse?: true
  isLoop?: true
  loop?: CommandPart
}

interface PendingText {
  readonly command: OpenCommand
  readonly end: string
  readonly isPlain: boolean
  readonly isIndented: boolean
}

class LineReader {
  readonly #text: string
  readonly #parts: OpenCommand[]
  readonly #scope: readonly number[]
  #at = 0
  #command: OpenCommand
  #pending: PendingText[] = []
  readonly #blocks: OpenBlocks<OpenCommand>
  /** Between the brackets of `a=(b c)`, also over several lines. */
  #isList = false
  /** A command has to follow, perhaps on the next line. */
  #isOpen = false

  constructor(text: string, parts: OpenCommand[], scope: readonly number[], branch: readonly number[] = []) {
    if (scope.length > deepest) throw new Unreadable()
    this.#text = text
    this.#parts = parts
    this.#scope = scope
    this.#blocks = new OpenBlocks(branch, parts.length)
    this.#command = this.#newCommand()
  }

  /** Up to the end of the text, or behind the bracket that closes these commands. */
  readCommands(end = ''): void {
    while (this.#at < this.#text.length) {
      const isClosing = this.#text[this.#at] === ')' && this.#blocks.cases === 0
      if (isClosing && end !== ')') throw new Unreadable()
      if (isClosing) this.#at++
      else this.#readNext()
      if (isClosing || (end === '}' && this.#blocks.groups < 0)) {
        this.#endCommand()
        return
      }
    }
    if (end) throw new Unreadable()
    this.#endCommand()
  }

  #readNext(): void {
    const char = this.#text[this.#at]!
    if (char === '(') this.#openBracket()
    else if (/[<>]/.test(char) || this.#startsWith('&>')) this.#readRedirection()
    else if (/[\s|&;#)]/.test(char)) this.#readSign()
    else this.#addWord(this.#readWord())
  }

  /** What stands between words and commands. */
  #readSign(): void {
    const [sign = ''] = /^(?:\|[|&]|&&|.)/s.exec(this.#text.slice(this.#at, this.#at + 2)) ?? []
    this.#at += sign.length
    const goesOn = sign === '\n' && this.#isOpen && textsOf(this.#command).length === 0
    if (/^[\n;&|]/.test(sign) && !this.#isList && !goesOn) {
      this.#endCommand(sign === '|' || sign === '|&')
      if (sign === '&') this.#separate(this.#blocks.first)
      if (/^\|&?$/.test(sign)) this.#separate(this.#blocks.firstOfPart)
      this.#blocks.join(sign, this.#at, this.#parts.length)
      this.#isOpen = /^(?:&&|\|)/.test(sign)
      if (sign === '||') this.#command.isFallback = true
      if (sign === '&&') this.#command.isSequel = true
    }
    if (sign === '\n') this.#readPendingTexts()
    // Behind a pattern of `case`.
    if (sign === ')') {
      this.#command = this.#newCommand()
      this.#command.isElse = true
      this.#blocks.change('else', this.#at, this.#command, this.#parts.length)
    }
    if (sign === '#') this.#at += this.#text.slice(this.#at).search(/\n|$/)
  }

  /** In the background, or before a pipe, nothing changes for those that follow: `cd web && npm start & rm -r tmp`. */
  #separate(first: number): void {
    const depth = this.#scope.length
    for (const part of this.#parts.slice(first)) {
      part.scope = [...this.#scope, -this.#at, ...part.scope.slice(depth)]
      if (part.scope.length > deepest) throw new Unreadable()
    }
  }

  #newCommand(source?: CommandPart): OpenCommand {
    return { words: [], writes: [], appends: [], reads: [], scope: this.#scope, branch: [], ...(source && { source }) }
  }

  #endCommand(isPipe = false): void {
    const command = this.#command
    command.branch = this.#branch
    if (textsOf(command).length > 0) this.#parts.push(command)
    if (this.#parts.length > mostParts) throw new Unreadable()
    const last = this.#parts.at(-1)
    this.#command = this.#newCommand(isPipe ? last : undefined)
  }

  get #branch(): readonly number[] {
    return this.#blocks.branch
  }

  #addWord(word: string): void {
    const { words } = this.#command
    // All of them are looked through for each new one.
    if (words.length === mostWords) throw new Unreadable()
    if (words.every((each) => leadingWords.includes(each))) {
      this.#blocks.change(word, this.#at, this.#command, this.#parts.length)
      if (word === 'else' || word === 'elif') this.#command.isElse = true
      if (loops.includes(word)) this.#command.isLoop = true
      if (word === 'done' && this.#blocks.lastLoop) this.#command.loop = this.#blocks.lastLoop
    }
    // `for a do`
    if (word === 'do' && words.at(-2) === 'for') {
      this.#endCommand()
      this.#blocks.change(word, this.#at, this.#command, this.#parts.length)
    }
    // The number of a stream before its redirection.
    if (/^\d+$/.test(word) && /[<>]/.test(this.#text[this.#at] ?? '')) return
    this.#command.words.push(word)
    if (words.length === 2 && words[0] === defining) this.#readFunction(word)
  }

  /** What it does is told where it is called. */
  #readFunction(name: string): void {
    const [before] = /^\s*(?:\(\s*\)\s*)?/.exec(this.#text.slice(this.#at, this.#at + 99))!
    const start = this.#at + before.length
    const inner = new LineReader(this.#text, [], [...this.#scope, start], this.#branch)
    inner.#at = start + 1
    inner.readCommands(this.#text[start] === '{' ? '}' : ')')
    this.#at = inner.#at
    this.#command.words = [defining, name, this.#text.slice(start, this.#at)]
  }

  #startsWith(text: string): boolean {
    return this.#text.startsWith(text, this.#at)
  }

  /** A group of commands, the head of a function, or a list that a variable gets. */
  #openBracket(): void {
    const { words } = this.#command
    if (words.at(-1) === 'for' && this.#startsWith('((')) {
      const [, counter = ''] = /^\(\(\s*(\w+)/.exec(this.#text.slice(this.#at, this.#at + 99)) ?? []
      words.push(counter, 'in', this.#readSum())
      this.#endCommand() // `do` may follow without a semicolon
      return
    }
    this.#at++
    if (words.every((word) => leadingWords.includes(word))) {
      this.#readInner(')')
      this.#isOpen = false
      return
    }
    if (words.at(-1)?.endsWith('=')) {
      words[words.length - 1] += this.#readList()
      return
    }
    if (/^\s*\)/.test(this.#text.slice(this.#at, this.#at + 9))) {
      this.#at = this.#text.indexOf(')', this.#at) + 1
      this.#readFunction(words.at(-1)!)
      return
    }
    throw new Unreadable()
  }

  /** `(a b c)`: what it holds is what a command would print for it. */
  #readList(): string {
    const first = this.#parts.length
    const inner = new LineReader(this.#text, this.#parts, [...this.#scope, this.#at], this.#branch)
    inner.#isList = true
    inner.#command.words.push(listing)
    inner.#at = this.#at
    inner.readCommands(')')
    this.#at = inner.#at
    return this.#outputSince(first)
  }

  /** Commands with a scope of their own, from here to the closing bracket. */
  #readInner(end: string, parts = this.#parts, source?: CommandPart): void {
    const inner = new LineReader(this.#text, parts, [...this.#scope, this.#at + 1], this.#branch)
    inner.#command = inner.#newCommand(source)
    if (this.#command.isFallback) inner.#command.isFallback = true
    if (this.#command.isSequel) inner.#command.isSequel = true
    if (this.#command.isElse) inner.#command.isElse = true
    inner.#at = this.#at
    inner.readCommands(end)
    this.#at = inner.#at
  }

  #readRedirection(): void {
    const [sign = ''] = /^(?:&>>?|<<<|<<-?|<>|<&|<|>>|>&|>\||>)/.exec(this.#text.slice(this.#at, this.#at + 3)) ?? []
    this.#at += sign.length
    const isFile = sign === '<' || sign === '>'
    if (isFile && this.#text[this.#at] === '(') {
      this.#command.words.push(this.#readInnerFile(sign, 1))
      return
    }
    while (/[ \t]/.test(this.#text[this.#at] ?? '')) this.#at++
    const start = this.#at
    const word = isFile && this.#startsWith(`${sign}(`) ? this.#readInnerFile(sign, 2) : this.#readWord()
    if (this.#at === start) throw new Unreadable()
    const isOfLoop = this.#command.words[0] === 'done' && sign.startsWith('<')
    const command = (isOfLoop && this.#blocks.lastLoop) || this.#command
    if (word === innerCommands && sign === '<') command.source ??= this.#parts.at(-1)
    if (sign === '<<' || sign === '<<-') {
      const isPlain = /['"\\]/.test(this.#text.slice(start, this.#at))
      this.#pending.push({ command, end: word, isPlain, isIndented: sign === '<<-' })
    } else if (sign === '<<<') {
      command.input = word
      if (!isFilledIn(word)) command.isInputPlain = true
    } else if (/&$/.test(sign) && /^(\d+|-)$/.test(word))
      return // another stream
    else if (sign.startsWith('<')) command.reads.push(word)
    else (sign.endsWith('>>') ? command.appends : command.writes).push(word)
    if (sign === '<>') command.appends.push(word)
  }

  /** Commands whose output or input is used as a file. The bracket before them ends after so many characters. */
  #readInnerFile(sign: string, opened: number): string {
    this.#at += opened
    this.#readInner(')', this.#parts, sign === '>' ? this.#command : undefined)
    return innerCommands
  }

  /** The lines after this one belong to commands that have asked for them. */
  #readPendingTexts(): void {
    for (const { command, end, isIndented, isPlain } of this.#pending.splice(0)) {
      const lines: string[] = []
      while (this.#at < this.#text.length) {
        const next = this.#text.indexOf('\n', this.#at)
        const line = this.#text.slice(this.#at, next < 0 ? undefined : next)
        this.#at = next < 0 ? this.#text.length : next + 1
        const plain = isIndented ? line.replace(/^\t+/, '') : line
        if (plain === end) break
        lines.push(plain)
      }
      const text = lines.join('\n')
      if (isPlain) command.isInputPlain = true
      else new LineReader(text, this.#parts, [...this.#scope, this.#at + 1], this.#branch).#readFilledText('')
      command.input = isPlain ? text : text.replace(/\\(?:([$`\\])|\n)/g, '$1')
    }
  }

  /** Stops before what ends a word. */
  #readWord(): string {
    let word = ''
    while (this.#at < this.#text.length) {
      const char = this.#text[this.#at]!
      if (/[\s;&|<>()]/.test(char)) break
      this.#at++
      if (char === '$' && this.#text[this.#at] === '"') continue // to be translated
      if (char === '\\') {
        const next = this.#text[this.#at++] ?? ''
        word += next === '\n' ? '' : next
      } else if (char === "'") word += this.#readUpTo("'")
      else if (char === '"') word += quoted(this.#readFilledText('"'))
      else if (char === '$' || char === '`') word += this.#readFilling(char)
      else if (char === '{') word += this.#readBraces()
      else word += char
    }
    return word
  }

  #readUpTo(end: string): string {
    const place = this.#text.indexOf(end, this.#at)
    if (place < 0) throw new Unreadable()
    const text = this.#text.slice(this.#at, place)
    this.#at = place + end.length
    return text
  }

  /** Text between double quotation marks, or behind `<<END`: the shell fills in variables and the output of commands. */
  #readFilledText(end: string): string {
    let text = ''
    while (this.#at < this.#text.length) {
      const char = this.#text[this.#at++]!
      if (char === end) return text
      if (char === '\\' && /["$`\\\n]/.test(this.#text[this.#at] ?? '')) {
        const next = this.#text[this.#at++]
        text += next === '\n' ? '' : next
      } else text += char === '$' || char === '`' ? this.#readFilling(char) : char
    }
    if (end) throw new Unreadable()
    return text
  }

  /** Behind a `$` or a backtick. */
  #readFilling(sign: string): string {
    if (sign === '`') {
      let inner = ''
      for (let char = this.#text[this.#at++]; char !== '`'; char = this.#text[this.#at++]) {
        if (char === undefined) throw new Unreadable()
        inner += char === '\\' ? (this.#text[this.#at++] ?? '') : char
      }
      const first = this.#parts.length
      new LineReader(inner, this.#parts, [...this.#scope, this.#at], this.#branch).readCommands()
      return this.#outputSince(first)
    }
    if (this.#startsWith('((')) return this.#readSum()
    if (this.#startsWith('(')) {
      this.#at++
      const first = this.#parts.length
      this.#readInner(')')
      return this.#outputSince(first)
    }
    if (this.#startsWith('{')) {
      this.#at++
      return fillingOf(this.#readFilledText('}'))
    }
    if (this.#startsWith("'")) {
      this.#at++
      const text = this.#readUpTo("'").replace(/\\(.)/gs, (all, sign: string) => spaces[sign] ?? all)
      return text.includes('\\') ? unknown : text
    }
    const [name = ''] = /^(?:[a-z_]\w*|[\d@*#?$!-])/i.exec(this.#text.slice(this.#at, this.#at + 99)) ?? []
    this.#at += name.length
    if (!name) return '$'
    if (/^[$?!#]$/.test(name)) return found // a number
    return name === '*' || name === '-' ? unknown : filling(name)
  }

  /** A number, but the shell also fills in the output of commands. */
  #readSum(): string {
    this.#at += 2
    const sum = this.#readUpTo('))')
    if (/^[^(]*\)/.test(sum)) throw new Unreadable() // commands after all: `$((ls); ls)`
    new LineReader(sum, this.#parts, [...this.#scope, this.#at], this.#branch).#readFilledText('')
    return found
  }

  #outputSince(first: number): string {
    const end = this.#parts.length
    if (first === end) throw new Unreadable() // nothing runs there, so it was meant otherwise
    return filling(`${first}:${end}`)
  }

  /** `{a,b}` makes several words of one. They lie in the same folder, unless one leads elsewhere. */
  #readBraces(): string {
    const [range = '', start, end] = /^(\d+)\.\.(\d+)\}/.exec(this.#text.slice(this.#at, this.#at + 30)) ?? []
    if (range) {
      this.#at += range.length
      return listOf(Number(start), Number(end), start!.length)
    }
    const [list = ''] = /^[^\s{}]*,[^\s{}]*\}/.exec(this.#text.slice(this.#at, this.#at + 200)) ?? []
    return /(?:^|,)[/~]|\.\.|[$`]/.test(list) ? `{${unknown}` : '{'
  }
}
