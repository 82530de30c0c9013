import { CodeNames, lastOf } from './code-names.ts'
import { type Token, tokensOf } from './code-tokens.ts'
import { combined, isHidden, itemsOf, listsOf, partOf, resultOf, shortened, type Value } from './code-values.ts'
import { unknown } from './fillings.ts'

export interface Argument {
  /** `data` of `urlopen(a, data=b)` and of `send({ data: b })`. */
  readonly name?: string
  /** Its name stands in quotation marks: `dump({ 'path': b }, c)` gets no path. */
  readonly isData?: true
  /** What it may be. Nothing when the code alone doesn't tell. */
  readonly values: readonly Value[]
  /** It is a function: `os.remove` in `map(os.remove, files)`. */
  readonly called?: string
}

/** A call in code, with the texts that it gets. */
export interface CodeCall {
  /** With what stands before its dots: `os.path.join`. For `print > "a"` and `print | "a"` it is the sign. */
  readonly name: string
  /** First what it is called on, if that is a text: `Path('a').unlink()`. */
  readonly args: readonly Argument[]
}

/**
 * All calls in code, in whatever language. A text gets to them directly, by a name, or through what hands it on: calls such
 * as `join`, loops, and functions of the code itself. `given` are the arguments of the program. Nothing when it is too long.
 */
export function callsIn(code: string, given: readonly string[] = []): readonly CodeCall[] | undefined {
  const tokens = tokensOf(code)
  if (!tokens) return
  const isSparing = tokens.some(({ kind, text }) => kind !== 'text' && sparing.includes(text))
  const endings = new Map()
  const read = (earlier: ReadonlyMap<string, readonly Value[]>) => {
    const names = new CodeNames(earlier, isSparing ? undefined : endings)
    const calls: CodeCall[] = []
    new CodeReader(tokens, names, calls).readAll()
    return { calls, names }
  }
  const start = new Map([['argv', [given]]])
  // Some names stand before what gives them a text: `[remove(a) for a in files]`.
  return read(new Map([...start, ...read(start).names.known])).calls
}

const [deepest, mostCalls, mostNames, mostFilled] = [60, 2000, 6, 30]

/** They stand around values. */
const keywords = new Set(
  `and as assert async await begin BEGIN break case catch class const continue del do elif else elsif end END ensure
  except export extends finally from global if import in instanceof is let local my new not of or our pass private public
  raise rescue return static then throw try typeof unless until var void when while with yield`.split(/\s+/),
)
const definitions = ['def', 'function', 'sub']
const loops = ['for', 'foreach']
/** By them code may spare what it asks about. */
const sparing = ['not', '!', 'unless', 'else', 'elif', 'continue', 'next']
/** They give each text of a list to a function. */
const loopCall = /^(?:each\w*|for_?each|(?:array_)?map|flatMap|filter|select|reject|collect|[ls]apply)$/i
const assigning = ['=', ':=', '<-', '+=', '.=']
const ending = [',', ';', ')', ']', '}', '\n']
/** What may stand around the names of a loop. */
const aroundNames = ['const', 'let', 'var', 'my', 'await', ',', '(', ')', '[', ']']

class CodeReader {
  readonly #tokens: readonly Token[]
  readonly #names: CodeNames
  readonly #calls: CodeCall[]
  #at = 0
  #depth: number
  /** What stood last in braces: `{ a: 'b' }`. */
  #entries: readonly Argument[] = []
  /** What was read last, without what stands before its dots. */
  #name = ''

  constructor(tokens: readonly Token[], names: CodeNames, calls: CodeCall[], depth = 0) {
    this.#tokens = tokens
    this.#names = names
    this.#calls = calls
    this.#depth = depth
  }

  /** Up to the end, or behind the sign that closes a block. Returns what stands first. */
  readAll(end?: string): readonly Value[] {
    const entries: Argument[] = []
    let first: readonly Value[] | undefined
    while (this.#at < this.#tokens.length && !this.#take(end)) {
      const start = this.#at
      const isEntry = end !== undefined && !this.#isSign() && this.#isSign(':', 1)
      if (isEntry) this.#at += 2
      const values = this.#readValue()
      const { kind, text } = this.#tokens[start]!
      if (isEntry) entries.push({ name: text, values, ...(kind === 'text' && { isData: true }) })
      first ??= values
      if (this.#at === start) this.#at++
    }
    this.#entries = entries
    return first ?? []
  }

  #textAt(ahead = 0): string {
    const token = this.#tokens[this.#at + ahead]
    return token && token.kind !== 'text' ? token.text : ''
  }

  #isSign(sign?: string, ahead = 0): boolean {
    const token = this.#tokens[this.#at + ahead]
    return token?.kind === 'sign' && (sign === undefined || token.text === sign)
  }

  #take(sign: string | undefined): boolean {
    const isNext = sign !== undefined && this.#isSign(sign)
    if (isNext) this.#at++
    return isNext
  }

  #isName(ahead = 0): boolean {
    const { kind, text = '' } = this.#tokens[this.#at + ahead] ?? {}
    return kind === 'word' && !/^\d/.test(text) && !keywords.has(text) && !loops.includes(text)
  }

  /** Up to a comma, a closing bracket or the end of the line. */
  #readValue(): readonly Value[] {
    if (this.#depth > deepest) {
      this.#at++
      return []
    }
    this.#depth++
    const values = this.#readParts()
    this.#depth--
    return values
  }

  #readParts(): readonly Value[] {
    let values: readonly Value[] | undefined
    let sign = ''
    let isChoice = false
    const named: string[] = []
    while (this.#at < this.#tokens.length) {
      const text = this.#textAt()
      if (this.#isSign() && !'([{'.includes(text)) {
        // `a: string[] = b`
        const typed = text === ':' && !isChoice ? this.#findAssignment() : 0
        // Behind a sign such as `+`, and before `.glob(…)`, it goes on in the next line.
        const goesOn = text === '\n' && (sign !== '' || this.#isSign('.', 1))
        if (!goesOn && !typed && (ending.includes(text) || (text === ':' && !isChoice))) break
        named.push(...this.#tokens.slice(this.#at, this.#at + typed).map((each) => each.text))
        this.#at += typed + 1
        isChoice ||= text === '?'
        if (typed || assigning.includes(text)) return this.#assign(named, text)
        if (text !== '\n') sign = text
        continue
      }
      if (loops.includes(text) && values) break
      if (loops.includes(text) || definitions.includes(text) || keywords.has(text)) {
        this.#at++
        if (loops.includes(text)) this.#readLoop()
        else if (text === 'as')
          this.#names.give([this.#textAt(), ...(this.#isSign('=>', 1) ? [this.#textAt(2)] : [])], itemsOf(values))
        else if (definitions.includes(text)) this.#readDefinition()
        sign = ''
        continue
      }
      const isPrinted = ['>', '>>', '|'].includes(sign) && this.#isPrinting()
      const next = this.#readOperand()
      if (this.#name) named.push(this.#name)
      if (isPrinted) this.#call(sign[0]!, [], [{ values: next }])
      values = values ? combined(values, sign, next) : next
      sign = ''
    }
    return values ?? []
  }

  /** How far it is from a colon to the `=` behind a type. */
  #findAssignment(): number {
    for (let ahead = 1; ahead < 9; ahead++) {
      if (this.#isSign('=', ahead)) return ahead
      if (!/^[\w[\].|<>]+$/.test(this.#textAt(ahead))) return 0
    }
    return 0
  }

  /** Of what awk writes into a file or hands to a command. */
  #isPrinting(): boolean {
    const before = this.#tokens.slice(Math.max(0, this.#at - 20), this.#at).map(({ text }) => text)
    const start = before.findLastIndex((text) => /^[\n;{}]$/.test(text))
    return before.slice(start + 1).some((text) => /^printf?$/.test(text))
  }

  #assign(named: readonly string[], sign: string): readonly Value[] {
    const parameters = this.#parametersAhead()
    if (parameters) this.#names.define(named.at(-1) ?? '', parameters)
    while (this.#take('\n'));
    const values = this.#readValue()
    const isAdded = sign === '+=' || sign === '.='
    for (const name of named)
      this.#names.give([name], isAdded ? combined(this.#names.valuesOf(name), '+', values) : values)
    return values
  }

  /** `(a, b) =>`, `a =>`, `function (a)` */
  #parametersAhead(): readonly string[] | undefined {
    let ahead = 0
    while (['async', 'function', '('].includes(this.#textAt(ahead))) ahead++
    const names: string[] = []
    for (; this.#isName(ahead) && names.length < mostNames; ahead += this.#isSign(',', ahead + 1) ? 2 : 1)
      names.push(this.#textAt(ahead))
    const isFunction =
      this.#textAt() === 'function' ||
      this.#isSign('=>', ahead) ||
      (this.#isSign(')', ahead) && this.#isSign('=>', ahead + 1))
    return isFunction && names.length > 0 ? names : undefined
  }

  /** `for a in b`, `for (const a of b)`, `foreach my $a (b)` */
  #readLoop(): void {
    const start = this.#at
    const names: string[] = []
    for (; names.length < mostNames; this.#at++) {
      if (this.#isName()) names.push(this.#textAt())
      else if (!aroundNames.includes(this.#textAt()) || (this.#isSign('(') && names.length > 0)) break
    }
    const isList = this.#isSign('(') && this.#tokens[start]!.text !== '('
    if (names.length === 0 || !(isList || ['in', 'of'].includes(this.#textAt()))) {
      // One that counts, or `foreach (b as $a)`.
      this.#at = start
      return
    }
    if (!isList) this.#at++
    const values = isList ? this.#readOperand() : this.#readValue()
    const [only] = values.length === 1 ? values : []
    const isEach = names.length > 1 && Array.isArray(only) && only.length === names.length
    for (const [index, name] of names.entries()) this.#names.give([name], isEach ? [only[index]!] : itemsOf(values))
  }

  /** `def a(b, c=1)` */
  #readDefinition(): void {
    if (!this.#isName()) return
    const name = this.#textAt()
    const names: string[] = []
    for (this.#at++; names.length < mostNames && !/^[)\n{]?$/.test(this.#textAt()); this.#at++)
      if (this.#isSign('(') || this.#isSign(',')) names.push(this.#textAt(1))
    this.#names.define(
      name,
      names.filter((each) => each !== 'self'),
    )
  }

  #readOperand(): readonly Value[] {
    const token = this.#tokens[this.#at++]!
    this.#name = ''
    if (token.kind === 'word') return this.#readMore(token.text, this.#names.valuesOf(token.text))
    if (token.kind === 'text') {
      let values = this.#filled(token)
      while (this.#tokens[this.#at]?.kind === 'text')
        values = combined(values, '+', this.#filled(this.#tokens[this.#at++]!))
      return this.#readMore('', values)
    }
    if (token.text === '{') {
      this.readAll('}')
      return []
    }
    const args = this.#readArguments(token.text === '(' ? ')' : ']')
    const isGroup = token.text === '(' && args.length === 1
    return this.#readMore('', isGroup ? args[0]!.values : listsOf(args.map(({ values }) => values)))
  }

  /** Up to the closing sign, or without brackets to the end of the line. */
  #readArguments(end?: string): readonly Argument[] {
    const args: Argument[] = []
    while (this.#at < this.#tokens.length && !this.#take(end)) {
      if (end && (this.#take(',') || this.#take('\n'))) continue
      const start = this.#at
      const isNamed = this.#isName() && (this.#isSign('=', 1) || this.#isSign(':', 1))
      const name = isNamed ? this.#textAt() : ''
      if (isNamed) this.#at += 2
      const isLoop = loops.includes(this.#textAt())
      this.#entries = []
      const values = this.#readValue()
      if (name) this.#names.give([name], values)
      const called = this.#functionSince(start)
      if (!isLoop && this.#at > start)
        args.push({ ...(name && { name }), values, ...(called && { called }) }, ...this.#entries)
      if (!end && !this.#take(',')) break
      if (this.#at === start) this.#at++
    }
    // They belong to this call, not to the one that gets what it returns.
    this.#entries = []
    return args
  }

  /** Nothing but a name stands there. */
  #functionSince(start: number): string | undefined {
    const tokens = this.#tokens.slice(start, this.#at)
    const name = tokens.map(({ text }) => text).join('')
    return tokens.length < 9 && tokens.every(({ kind }) => kind !== 'text') && /^[a-z][\w.]*$/i.test(name)
      ? name
      : undefined
  }

  /** What stands behind a value: `.b`, `(c)`, `[0]`. */
  #readMore(first: string, start: readonly Value[]): readonly Value[] {
    let name = first
    let values = start
    let on: readonly Value[] = []
    while (this.#at < this.#tokens.length) {
      if (this.#isSign('\n') && this.#isMember(1)) this.#at++
      const token = this.#tokens[this.#at]!
      if (this.#isMember()) {
        const member = this.#textAt(1)
        this.#at += 2
        on = values
        name = `${name}.${member}`
        values = this.#propertyOf(name, member, values)
        // `files.each do |a|`, `files.each { |a|`
        if (loopCall.test(member) && ['do', '{'].includes(this.#textAt()) && this.#isSign('|', 1))
          this.#names.give([this.#textAt(2)], itemsOf(on))
      } else if (this.#isSign('(') && name) {
        this.#at++
        const parameters = loopCall.test(lastOf(name)) ? this.#parametersAhead() : undefined
        if (parameters) this.#names.give(parameters.slice(0, 1), itemsOf(on))
        values = this.#call(name, on, this.#readArguments(')'))
        on = []
      } else if ((this.#isSign('[') && !token.isApart) || (this.#isSign('{') && name === 'ENV')) {
        this.#at++
        const isPart = [0, 1, 2].some((ahead) => this.#isSign(':', ahead))
        const [index] = this.#readArguments(token.text === '[' ? ']' : '}')
        const isHome = /env(?:iron)?$/i.test(name) && index?.values[0] === 'HOME'
        values = isHome ? ['~'] : isPart ? shortened(values) : itemsOf(values)
      } else if (
        name &&
        (token.isApart ? token.kind === 'text' || this.#isName() : token.kind === 'text' && token.isFilled)
      ) {
        // `unlink "a"`, and a template behind its tag
        values = this.#call(name, on, this.#readArguments())
        break
      } else break
    }
    this.#name = lastOf(name)
    return values
  }

  /** Not the dot of `$a . "b"`. */
  #isMember(ahead = 0): boolean {
    const next = this.#tokens[this.#at + ahead + 1]
    return ['.', '?.', '::', '->'].includes(this.#textAt(ahead)) && next?.kind === 'word' && !next.isApart
  }

  #propertyOf(name: string, member: string, values: readonly Value[]): readonly Value[] {
    if (/^(?:stdin|STDIN|argv)$/.test(member) || /^(?:self|this)\.\w+$/.test(name)) return this.#names.valuesOf(member)
    if (/\benv\.HOME$|^Dir\.home$/.test(name)) return ['~']
    return isHidden(values) ? [unknown] : partOf(member, values)
  }

  #call(name: string, on: readonly Value[], others: readonly Argument[]): readonly Value[] {
    const args = on.length > 0 ? [{ values: on }, ...others] : others
    if (this.#calls.length < mostCalls) this.#calls.push({ name, args })
    this.#names.learnFrom(
      name,
      others.map(({ values }) => values),
    )
    const last = lastOf(name)
    if (loopCall.test(last)) this.#callEach(args)
    const given = args.filter((arg) => !arg.name).map((arg) => arg.values)
    return args.some(({ values }) => isHidden(values)) ? [unknown] : resultOf(last, on.length > 0, given)
  }

  /** `map(os.remove, files)`, `files.forEach(fs.rmSync)`, `array_map('unlink', $files)` */
  #callEach(args: readonly Argument[]): void {
    for (const arg of args) {
      const values = itemsOf(args.filter((other) => other !== arg).flatMap((other) => other.values))
      const [text] = arg.values
      const name = arg.called ?? (typeof text === 'string' && /^\w+$/.test(text) ? text : undefined)
      if (name && values.length > 0) this.#call(name, [], [{ values }])
    }
  }

  /** Puts in what the code fills in: `{a}`, `${a}`, `#{a}`, and `$a` where the code has such a name. */
  #filled({ isFilled, text }: Token): readonly Value[] {
    const parts = text.replace(/^\$(?:HOME\b|\{HOME\})/, '~').split(isFilled ? /[$#]?\{([^{}]*)\}/ : /\$(\w+)/)
    return parts.slice(0, mostFilled).reduce<readonly Value[]>(
      (before, part, index) => {
        if (index % 2 === 0) return combined(before, '+', [part])
        const isName = /^\w+$/.test(part)
        const values = isName ? this.#names.valuesOf(part) : this.#readWithin(part)
        return combined(before, '+', isFilled || values.length > 0 ? values : [`$${part}`])
      },
      [''],
    )
  }

  #readWithin(code: string): readonly Value[] {
    return this.#depth > deepest
      ? []
      : new CodeReader(tokensOf(code) ?? [], this.#names, this.#calls, this.#depth + 1).readAll()
  }
}
