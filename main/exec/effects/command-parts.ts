import type {
  AndOr,
  Assignment,
  Command,
  CommandNode,
  CompoundList,
  ParsedScript,
  PipelineNode,
  Redirection,
  Statement,
  Word,
} from 'unbash'
import { readShellLine } from '../../base/processes/shell-line.ts'
import { filling, found, quoted } from './fillings.ts'
import { innerCommands, type Run, readSum, textOfHereDoc, textOfWord, Unreadable, wordsOfTest } from './word-texts.ts'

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
  /** It gets what these print. Where there are none, it gets something of which nobody can tell more. */
  readonly sources?: readonly CommandPart[]
  /** The brackets around it, outermost first: where it goes by `cd` holds only within them. */
  readonly scope: readonly number[]
  /** The conditions on which it runs, outermost first: what it sets is sure only within them. */
  readonly branch: readonly number[]
  /** What stands before it has failed: it comes behind `||`. */
  readonly isFallback?: true
  /** What stands before it has succeeded: it comes behind `&&`. */
  readonly isSequel?: true
  /** It begins what runs instead of the commands before it: behind `else`, `elif` or a pattern of `case`. */
  readonly isElse?: true
  /** A loop begins with it. */
  readonly isLoop?: true
  /** It ends the loop that has begun with this one, and has no words. */
  readonly loop?: CommandPart
}

/** Its words, and the files that its signs name. */
export const textsOf = ({ appends, reads, words, writes }: CommandPart): readonly string[] => [
  ...words,
  ...writes,
  ...appends,
  ...reads,
]

/** Of a function, with its name and what it does: `function`, `f`, `{ ls; }`. */
export const defining = 'function'
/** It does nothing with what it gets. */
export const listing = ':'

const deepest = 20
const mostParts = 1000
const mostWords = 1000

/**
 * All commands of a line in the order in which they run, also those within brackets and words. Nothing when it can't be read
 * whole, or is too long.
 */
export function commandParts(line: string): readonly CommandPart[] | undefined {
  const tree = readShellLine(line)
  if (!tree) return
  const layout = new Layout()
  try {
    layout.addAll(tree.commands, { scope: [0], branch: [], fed: {}, text: line })
    return layout.parts
  } catch (error) {
    // Thousands of open brackets end the stack.
    if (error instanceof Unreadable || error instanceof RangeError) return
    throw error
  }
}

interface OpenPart extends Omit<CommandPart, 'words' | 'writes' | 'appends' | 'reads'> {
  readonly words: string[]
  readonly writes: string[]
  readonly appends: string[]
  readonly reads: string[]
  input?: string
  sources?: readonly CommandPart[]
  isFallback?: true
  isSequel?: true
  isElse?: true
  isLoop?: true
}

/** What holds for the commands at a place of the tree. */
interface Around extends Pick<CommandPart, 'scope' | 'branch'> {
  /** What they read, unless they say otherwise. */
  readonly fed: Pick<CommandPart, 'input' | 'sources'>
  /** In it, places of the tree count. Between backticks that is a text of its own. */
  readonly text: string
}

/**
 * Goes through the tree of a line, and lays its commands out one behind the other. One that it passed over would run unasked. So
 * it has a case for each kind of node, and any other makes the line unreadable.
 */
class Layout {
  readonly parts: OpenPart[] = []
  #words = 0
  #places = 0
  readonly #taken = new Set<Around['fed']>()

  /** Gives those whose output goes on from there. */
  addAll(statements: readonly Statement[], around: Around): readonly CommandPart[] {
    return statements.flatMap(({ background, command }) => {
      // Nothing changes by it for those that follow: `cd web && npm start & rm -r tmp`.
      const own = background ? this.#inBrackets(around) : around
      return command.type === 'AndOr' ? this.#addJoined(command, own) : this.#addPipe(command, own)
    })
  }

  #addList = ({ commands }: CompoundList, around: Around) => this.addAll(commands, around)

  #inBrackets(around: Around): Around {
    if (around.scope.length > deepest) throw new Unreadable()
    return { ...around, scope: [...around.scope, ++this.#places] }
  }

  #onCondition = (around: Around): Around => ({ ...around, branch: [...around.branch, ++this.#places] })

  /** Marks the first one of those that are added. */
  #marked<Added>(mark: 'isFallback' | 'isSequel' | 'isElse' | 'isLoop', add: () => Added): Added {
    const start = this.parts.length
    const added = add()
    const first = this.parts[start]
    if (first) first[mark] = true
    return added
  }

  /** In `a && b && c` the last one runs only if the others have, in `a || b && c` also without the second one. */
  #addJoined({ commands, operators }: AndOr, around: Around): readonly CommandPart[] {
    let conditions: readonly number[] = []
    return commands.flatMap((command, index) => {
      const [before, sign] = [operators[index - 2], operators[index - 1]]
      if (!sign) return this.#addPipe(command, around)
      if (sign !== before) conditions = [++this.#places]
      else if (sign === '||') conditions = [...conditions, ++this.#places]
      const own = { ...around, branch: [...around.branch, ...conditions] }
      const isFallback = (sign === '||') !== isNegated(commands[index - 1]!)
      return this.#marked(isFallback ? 'isFallback' : 'isSequel', () => this.#addPipe(command, own))
    })
  }

  /**
   * What its parts set ends with them. Only zsh runs the last one itself, so what that sets holds there for those that follow,
   * and in other shells it doesn't: as on a condition.
   */
  #addPipe(node: PipelineNode, around: Around): readonly CommandPart[] {
    if (node.type !== 'Pipeline') return this.#addCommand(node, around)
    let printing: readonly CommandPart[] = []
    for (const [index, command] of node.commands.entries()) {
      const own = index === 0 ? around : { ...this.#onCondition(around), fed: { sources: printing } }
      printing = this.#addCommand(command, index < node.commands.length - 1 ? this.#inBrackets(own) : own)
    }
    return printing
  }

  #addCommand(node: CommandNode, around: Around): readonly CommandPart[] {
    const run = this.#runIn(around)
    switch (node.type) {
      case 'Command':
        return [this.#addSimple(node, around)]
      case 'Redirected': {
        const part = newPart(around)
        const fed = node.redirects.reduce((before, each) => this.#redirect(each, part, around) ?? before, around.fed)
        if (textsOf(part).length > 0) this.#push(part)
        return this.#addCommand(node.command, { ...around, fed })
      }
      case 'BraceGroup':
        return this.#addList(node.body, around)
      case 'Subshell':
        return this.#addList(node.body, this.#inBrackets(around))
      case 'If': {
        const addThen = ({ clause, then }: Pick<typeof node, 'clause' | 'then'>, own: Around) => [
          ...this.#addList(clause, own),
          ...this.#addList(then, this.#onCondition(around)),
        ]
        const otherwise = node.else
        return [
          ...addThen(node, around),
          ...node.elif.flatMap((each) => this.#marked('isElse', () => addThen(each, this.#onCondition(around)))),
          ...(otherwise ? this.#marked('isElse', () => this.#addList(otherwise, this.#onCondition(around))) : []),
        ]
      }
      case 'Case':
        textOfWord(node.word, run)
        return node.items.flatMap(({ body, pattern }) => {
          for (const word of pattern) textOfWord(word, run)
          return this.#marked('isElse', () => this.#addList(body, this.#onCondition(around)))
        })
      case 'For':
      case 'Select': {
        const values = node.wordlist?.map((word) => textOfWord(word, run))
        return this.#addFor([plainNameOf(node.name), ...(values ? ['in', ...values] : [])], node.body, around)
      }
      case 'ArithmeticFor': {
        const head = around.text.slice(node.pos, node.body.pos)
        for (const sum of [node.initialize, node.test, node.update]) readSum(sum, sum ? '' : head, run)
        return this.#addFor([/^for\s*\(\(\s*(\w+)/.exec(head)?.[1] ?? '', 'in', found], node.body, around)
      }
      case 'While': {
        const start = this.parts.length
        const printing = [
          ...this.#marked('isLoop', () => this.#addList(node.clause, around)),
          ...this.#addList(node.body, this.#onCondition(around)),
        ]
        this.#push({ ...newPart(around), loop: this.parts[start]! })
        return printing
      }
      case 'TestCommand':
        return [this.#push({ ...newPart(around), words: ['[[', ...wordsOfTest(node.expression, run), ']]'] })]
      case 'ArithmeticCommand':
        readSum(node.expression, node.body, run)
        return [this.#push({ ...newPart(around), words: ['let', node.body] })]
      case 'Function': {
        // What it does is told where it is called.
        const body = around.text.slice(node.body.pos, node.body.end)
        this.#push({ ...newPart(around), words: [defining, plainNameOf(node.name), body] })
        return []
      }
      case 'Coproc':
        if (node.body.type === 'CompoundList') throw new Unreadable()
        this.#addCommand(node.body, { ...this.#inBrackets(around), fed: { sources: [] } })
        return []
      default:
        throw new Unreadable(node satisfies never)
    }
  }

  #addFor(words: readonly string[], body: CompoundList, around: Around): readonly CommandPart[] {
    const begin = this.#push({ ...newPart(around), words: ['for', ...words], isLoop: true })
    const printing = this.#addList(body, this.#onCondition(around))
    this.#push({ ...newPart(around), loop: begin })
    return printing
  }

  #addSimple({ name, prefix, suffix }: Command, around: Around): CommandPart {
    const part = newPart(around)
    const run = this.#runIn(around, part)
    let fed = this.#take(around.fed)
    for (const each of [...prefix, ...(name ? [name] : []), ...suffix]) {
      if (each.type === 'Word') part.words.push(textOfWord(each, run))
      else if (each.type === 'Assignment') part.words.push(this.#settingOf(each, around))
      else fed = this.#redirect(each, part, around) ?? fed
    }
    return this.#push(Object.assign(part, fed))
  }

  /** The first command reads it. What that leaves for others, nobody can tell. */
  #take(fed: Around['fed']): Around['fed'] {
    const isLeft = this.#taken.has(fed) && (fed.sources || fed.input !== undefined)
    this.#taken.add(fed)
    return isLeft ? { sources: [] } : fed
  }

  #push(part: OpenPart): OpenPart {
    this.#words += textsOf(part).length
    this.parts.push(part)
    if (this.parts.length > mostParts || this.#words > mostWords) throw new Unreadable()
    return part
  }

  /** Notes a file that a sign names, and gives what the command reads by it. */
  #redirect(node: Redirection, part: OpenPart, around: Around): Around['fed'] | undefined {
    const run = this.#runIn(around, part)
    if (node.type === 'HereDoc') return { input: quoted(textOfHereDoc(node, run)) }
    const { operator, target } = node
    if (!target) throw new Unreadable()
    if (operator === '<<<') return { input: quoted(textOfWord(target, run)) }
    const [inner] = target.parts ?? []
    if (operator === '<' && inner?.type === 'ProcessSubstitution') {
      part.reads.push(innerCommands)
      return { sources: this.#addScript(inner.script, around) }
    }
    const file = textOfWord(target, run)
    if (/&$/.test(operator) && /^(?:\d+-?|-)$/.test(file)) return // another stream
    if (operator === '<>') part.appends.push(file)
    if (!operator.startsWith('<')) (operator.endsWith('>>') ? part.appends : part.writes).push(file)
    else part.reads.push(file)
    return operator.startsWith('<') ? { sources: [] } : undefined
  }

  /** `a=b`, `a[1]+=b`, `a=(b c)` */
  #settingOf({ append, index, name, value }: Assignment, around: Around): string {
    const run = this.#runIn(around)
    const key = index ? `[${textOfWord(index, run)}]` : ''
    const held = value.type === 'Word' ? textOfWord(value, run) : this.#listOf(value.elements, around)
    return `${name}${key}${append ? '+' : ''}=${held}`
  }

  /** What a list holds is what a command would print for it. */
  #listOf(elements: readonly Word[], around: Around): string {
    const start = this.parts.length
    const words = elements.map((element) => textOfWord(element, this.#runIn(around)))
    this.#push({ ...newPart(this.#inBrackets(around)), words: [listing, ...words] })
    return this.#outputSince(start)
  }

  #outputSince = (start: number): string => filling(`${start}:${this.parts.length}`)

  /** For the words at a place; `user` is the command that has them. */
  #runIn(around: Around, user?: CommandPart): Run {
    return (script, isFed) => {
      const start = this.parts.length
      this.#addScript(script, around, isFed ? user : undefined)
      // Nothing runs there, so it was meant otherwise.
      if (start === this.parts.length) throw new Unreadable()
      return this.#outputSince(start)
    }
  }

  #addScript(script: ParsedScript | undefined, around: Around, source?: CommandPart): readonly CommandPart[] {
    if (!script || script.errors) throw new Unreadable()
    const fed = { sources: source ? [source] : [] }
    return this.addAll(script.commands, this.#inBrackets({ ...around, fed, text: script.source ?? around.text }))
  }
}

const newPart = ({ branch, scope }: Around): OpenPart => ({
  words: [],
  writes: [],
  appends: [],
  reads: [],
  scope,
  branch,
})

const isNegated = (node: PipelineNode): boolean =>
  node.type === 'Pipeline' && node.prefixes.some(({ type }) => type === 'Negation')

/** Of a loop or a function. The shell may fill in another one, with what a command prints. */
function plainNameOf({ parts, text }: Word): string {
  if (parts) throw new Unreadable()
  return text
}
