import type {
  ArithmeticExpression,
  BraceExpansionPart,
  CommandExpansionPart,
  HereDoc,
  ParameterExpansionPart,
  ParameterOperation,
  ParsedScript,
  ProcessSubstitutionPart,
  TestExpression,
  Word,
  WordPart,
} from 'unbash'
import { filling, fillingOf, found, quoted, unknown } from './fillings.ts'

/** Stands for `<(…)`, as the shell itself names it. */
export const innerCommands = '/dev/fd/63'

/**
 * Takes commands that stand within a word, and gives what stands for their output. Those behind `>(` get the output of the
 * command that has the word.
 */
export type Run = (script: ParsedScript | undefined, isFed?: boolean) => string

/** Of a line in which the shell could find more than its tree has. */
export class Unreadable extends Error {}

/** A word as a program gets it, with marks for what the shell fills in. */
export const textOfWord = (word: Word, run: Run): string =>
  word.parts ? joined(word.parts, run) : plain(word.text, word.value)

const joined = (parts: readonly WordPart[], run: Run): string => parts.map((part) => textOfPart(part, run)).join('')

function textOfPart(part: WordPart, run: Run): string {
  switch (part.type) {
    case 'Literal':
      return plain(part.text, part.value)
    case 'SingleQuoted':
    case 'AnsiCQuoted':
      return part.value
    case 'DoubleQuoted':
    case 'LocaleString':
      return quoted(joined(part.parts, run))
    case 'Glob':
      return part.parts ? `[${joined(part.parts, run)}]` : part.value
    case 'BraceExpansion':
      return textOfBraces(part, run)
    case 'SimpleExpansion':
      return variable(part.text.slice(1))
    case 'ParameterExpansion':
      return textOfParameter(part, run)
    case 'CommandExpansion':
      return run(wholeScriptOf(part))
    case 'ArithmeticExpansion':
      readSum(part.expression, part.text.slice(2), run)
      return found
    case 'ProcessSubstitution':
      run(wholeScriptOf(part), part.operator === '>')
      return innerCommands
    case 'ExtendedGlob': // zsh runs a command by `*(e:b:)`.
      throw new Unreadable()
    default:
      throw new Unreadable(part satisfies never)
  }
}

/** The library ends a pattern at its first slash, even within commands: `${a/$(ls /b)/c}`. Then no bracket closes them. */
function wholeScriptOf({ end, script }: CommandExpansionPart | ProcessSubstitutionPart): ParsedScript | undefined {
  if (script?.end === end && script.source === undefined) throw new Unreadable()
  return script
}

/** Beyond a certain depth, the library takes for text what the shell fills in, and always where a line breaks behind its `$`. */
const filledIn = /(?<!\\)(?:\\\\)*(?:\$(?:[({[]|\\\n)|`)/

function plain(text: string, value = text): string {
  if (filledIn.test(text)) throw new Unreadable()
  return value
}

/** Behind a `$`. */
function variable(name: string): string {
  if (/^[$?!#]$/.test(name)) return found // a number
  return name === '*' || name === '-' ? unknown : filling(name)
}

/** What stands behind `<<END`. */
export function textOfHereDoc({ body, delimiter, operator }: HereDoc, run: Run): string {
  const isPlain = delimiter?.quoted === true
  const text = body.parts ? joined(body.parts, run) : isPlain ? body.text : plain(body.text).replace(escaped, '$1')
  return operator === '<<-' ? text.replace(/^\t+/gm, '') : text
}
const escaped = /\\(?:([$`\\])|\n)/g

/** `{a,b}` makes several words of one. They lie in the same folder, unless one leads elsewhere. */
function textOfBraces({ parts, text }: BraceExpansionPart, run: Run): string {
  const [, start, end] = /^\{(\d+)\.\.(\d+)\}$/.exec(text) ?? []
  if (start && end) return numbersFrom(Number(start), Number(end), start.length)
  const leadsElsewhere = text.includes(',') && /[{,][/~]|\.\.|[$`]/.test(text)
  return `{${leadsElsewhere ? unknown : ''}${parts ? joined(parts, run) : plain(text.slice(1, -1))}}`
}

const longestRange = 100
/** `{1..3}` is `{1,2,3}`, and `{01..12}` keeps its zeros. Of a long one any name may be meant. */
function numbersFrom(start: number, end: number, digits: number): string {
  const numbers = Array.from({ length: Math.min(Math.abs(end - start) + 1, longestRange + 1) }, (_, index) =>
    String(start < end ? start + index : start - index).padStart(digits, '0'),
  )
  return numbers.length > longestRange ? '*' : numbers.length > 1 ? `{${numbers.join()}}` : numbers[0]!
}

/** Of `${…}`. */
function textOfParameter({ index, operation, parameter, prefix }: ParameterExpansionPart, run: Run): string {
  if (index) textWithin(index, run)
  const change = operation ? textOfChange(operation, run) : ''
  if (prefix) return prefix === '#' ? found : unknown
  return change ? fillingOf(parameter + change) : variable(parameter)
}

/** Of a word between the braces. In a text behind `<<END`, and where the shell counts, quotation marks hold nothing back there. */
function textWithin(word: Word, run: Run): string {
  for (const { text, type } of word.parts ?? [])
    if (/^(?:Single|AnsiC)Quoted$/.test(type) && /`|\$\(/.test(text)) throw new Unreadable()
  return textOfWord(word, run)
}

/** What is done to the value, as `fillingOf` reads it. */
function textOfChange(operation: ParameterOperation, run: Run): string {
  switch (operation.type) {
    case 'Default':
    case 'Remove':
      return operation.operator + textWithin(operation.operand, run)
    case 'Replace': {
      const { operator, pattern, replacement } = operation
      return `${operator}${textWithin(pattern, run)}/${textWithin(replacement, run)}`
    }
    case 'CaseModification':
      return operation.operator + (operation.operand ? textWithin(operation.operand, run) : '')
    case 'Slice':
      for (const word of [operation.offset, operation.length]) if (word) textWithin(word, run)
      return unknown
    case 'Names':
      return unknown
    case 'Transform': // `${a@P}` runs commands that stand in the value.
    case 'Unknown': // So does `${${a}%b}` in zsh.
      throw new Unreadable()
    default:
      throw new Unreadable(operation satisfies never)
  }
}

/** It comes to a number, but the shell also fills in the output of commands. `text` is what stands there. */
export function readSum(sum: ArithmeticExpression | undefined, text: string, run: Run): void {
  switch (sum?.type) {
    case undefined:
      plain(text)
      return
    case 'ArithmeticWord':
      // Commands after all: `$((ls a); ls)`. A place in a list is another sum: `a[i + 1]`.
      if (/\s/.test(sum.value.replace(/^\w+\[.*\]$/s, ''))) throw new Unreadable()
      if (sum.parts) joined(sum.parts, run)
      else plain(sum.value)
      return
    case 'ArithmeticCommandExpansion':
      run(sum.script)
      return
    case 'ArithmeticBinary':
      readSum(sum.left, text, run)
      readSum(sum.right, text, run)
      return
    case 'ArithmeticUnary':
      readSum(sum.operand, text, run)
      return
    case 'ArithmeticTernary':
      for (const each of [sum.test, sum.consequent, sum.alternate]) readSum(each, text, run)
      return
    case 'ArithmeticGroup':
      readSum(sum.expression, text, run)
      return
    default:
      throw new Unreadable(sum satisfies never)
  }
}

/** Between `[[` and `]]`. */
export function wordsOfTest(test: TestExpression, run: Run): readonly string[] {
  switch (test.type) {
    case 'TestUnary':
      return [test.operator, textOfWord(test.operand, run)]
    case 'TestBinary':
      return [textOfWord(test.left, run), test.operator, textOfWord(test.right, run)]
    case 'TestLogical':
      return test.operands.flatMap((each) => wordsOfTest(each, run))
    case 'TestNot':
      return wordsOfTest(test.operand, run)
    case 'TestGroup':
      return wordsOfTest(test.expression, run)
    default:
      throw new Unreadable(test satisfies never)
  }
}
