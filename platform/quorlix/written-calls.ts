import { ValueReader } from './written-value.ts'

/** A call of a tool that a model has written into its text. */
export interface WrittenCall {
  readonly name: string
  /** An object. What can't be read as one stays a text, so that the model can be told what is wrong with it. */
  readonly arguments: unknown
  /** The values stood between tags, where a number looks like a text: only the tool knows which is which. */
  readonly isTagged: boolean
  /** False when the text ended within the arguments. In an answer that was cut off this is no call. */
  readonly isWhole: boolean
  /** Where its name begins in the text. */
  readonly start: number
  /** Where the call's own words end in the text. Marks may follow. */
  readonly end: number
}

type Input = Omit<WrittenCall, 'name' | 'start'>

/**
 * Each of the names with an object behind it. Other names count only where nothing else can be meant, since the model has
 * to hear that there is no such tool.
 *
 * What is mended changes no value: missing braces and end tags, a comma too many, line breaks in texts, and signs such as
 * `\d`, which JSON doesn't know.
 */
export function callsIn(text: string, names: readonly string[]): WrittenCall[] {
  const calls: WrittenCall[] = []
  const known = names.map((name) => name.replace(/\W/g, '\\$&')).join('|') || '(?!)'
  const anyName = new RegExp(`(?<![\\w-])(?:${known})(?![\\w-])|${certainName.source}`, 'g')
  for (let found = anyName.exec(text); found; found = anyName.exec(text)) {
    const input = readInput(text, found.index, anyName.lastIndex)
    if (!input) continue
    calls.push({ name: found[0], start: found.index, ...input })
    anyName.lastIndex = Math.max(input.end, anyName.lastIndex)
  }
  return calls
}

/**
 * In a tag that calls a function, in JSON beside arguments, and behind the marks of some families. Spaces are limited, or
 * the search would take long in a text that is full of them.
 */
const certainName = new RegExp(
  [
    /(?<=<function\s{0,9}=\s{0,9}"?|<[^<>\s]*(?:function|invoke) name=")[^"<>\s]+/,
    /(?<="(?:name|tool_name|function)"\s{0,9}:\s{0,9}")[^"]+(?="\s*,\s*"(?:arguments|parameters)"\s*:\s*["{])/,
    /(?<=\[TOOL_CALLS\]|<\|tool_call>call:|to=functions\.|<｜tool▁sep｜>|<\|tool_call_start\|>\[)[\w-]+/,
  ]
    .map(({ source }) => source)
    .join('|'),
)

const before = {
  inTag: /<(function\s*=\s*|[^<>\s]*(function|invoke) name=)"?$/,
  inPython: /(^|[[>]|\),)\s*$/,
  alone: /^(\s|<[^<>]*>|\w*\[)*\{\s*"(name|tool_name|function)"\s*:\s*"$/,
  asKey: /[[{]\s*"$/,
}

/**
 * Between a name and its object stand only marks, and perhaps the names that the API has for these fields. No text can be
 * read in two ways, or the search might never end.
 */
const gap =
  /(?:[\s",:]|<[^<>]*>|\[\w+\]\w*|```|"id"\s*:\s*"[^"]*"|"type"\s*:\s*"function"|(?<![\w\]])(?:json|commentary|arguments|parameters|\d+)\b)*(?=\{)/y

/** What stands behind a name, if that makes it a call. */
function readInput(text: string, start: number, end: number): Input | undefined {
  const begun = text.slice(Math.max(0, start - 60), start)
  const follows = (pattern: RegExp) => endOf(pattern, text, end)
  if (before.inTag.test(begun)) return readTagged(text, follows(/[^<>]*>\s*/y) ?? end)
  if (text[end] === '(') return before.inPython.test(begun) ? readObject(text, end) : undefined
  if (!begun.trim() && follows(/\s*(<arg_key>|$)/y) !== undefined) return readPairs(text, end)
  if (follows(/"\s*\}/y) !== undefined) return before.alone.test(begun) ? noArguments(end) : readObjectBefore(text, end)
  if (follows(/"\s*:/y) !== undefined && !before.asKey.test(begun)) return
  const object = follows(gap)
  // The API has the arguments as a text.
  return object === undefined
    ? undefined
    : readObject(text, /:\s*"$/.test(text.slice(end, object)) ? object - 1 : object)
}

function endOf(pattern: RegExp, text: string, start: number): number | undefined {
  pattern.lastIndex = start
  return pattern.test(text) ? pattern.lastIndex : undefined
}

const noArguments = (end: number): Input => ({ arguments: {}, isTagged: false, isWhole: true, end })

const isObject = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function readObject(text: string, start: number): Input {
  const reader = new ValueReader(text, start)
  const value = reader.read()
  const input = typeof value === 'string' ? new ValueReader(value, 0).read() : value
  const { isWhole, at } = reader
  if (isObject(input)) return { arguments: input, isTagged: false, isWhole, end: at }
  if (typeof value === 'string') return { arguments: value, isTagged: false, isWhole, end: at }
  const end = closingBracket(text, start)
  return { arguments: text.slice(start, end), isTagged: false, isWhole, end }
}

/** Behind the bracket that closes the first one, whatever stands between. */
function closingBracket(text: string, start: number): number {
  const brackets = text[start] === '(' ? /[()]/g : /[{}]/g
  brackets.lastIndex = start
  let depth = 0
  for (let found = brackets.exec(text); found; found = brackets.exec(text)) {
    depth += '({'.includes(found[0]) ? 1 : -1
    if (depth === 0) return brackets.lastIndex
  }
  return text.length
}

/** `{"arguments": …, "name": "read"}` */
function readObjectBefore(text: string, end: number): Input | undefined {
  const start = endOf(/[\s[]*(?=\{\s*"(arguments|parameters)"\s*:)/y, text, 0)
  const call = start === undefined ? undefined : new ValueReader(text, start).read()
  if (!isObject(call)) return
  const [input] = Object.values(call)
  return { ...noArguments(end), arguments: input }
}

const openingTag = /[^<]*<([^<>/\s=]*param(?:eter)?)(?:\s*=\s*"?|\s+name=")([^"<>\s]*)[^<>]*>/y
const endOfCdata = ']]>'
const endOfCall = /<\/[^<>]*(?:function|invoke|tool_call)/y

/** `<parameter=path>a.txt</parameter>` and the like. The values may hold tags, too. */
function readTagged(text: string, start: number): Input | undefined {
  if (text[start] === '{') return readObject(text, start)
  const values: [string, string][] = []
  let at = start
  for (;;) {
    openingTag.lastIndex = at
    const [opened, tag, name = ''] = openingTag.exec(text) ?? []
    if (!opened) break
    at += opened.length
    const withoutBreaks = opened.includes(`${tag}=`) ? withoutOwnLines : withoutLines
    const inner = endOf(/\s*<!\[CDATA\[/y, text, at)
    const [opening = ''] = /<[^=]*=/.exec(opened) ?? []
    const closed = endOfValue(text, inner ?? at, { tag: `${inner ? endOfCdata : ''}</${tag}>`, opening })
    if (closed < 0) {
      const rest = text.slice(at)
      const value = withoutEndTags(rest)
      values.push([name, withoutBreaks(value)])
      return { arguments: Object.fromEntries(values), isTagged: true, isWhole: value !== rest, end: text.length }
    }
    values.push([name, withoutBreaks(text.slice(inner ?? at, closed))])
    at = text.indexOf('>', closed + (inner ? endOfCdata.length : 0)) + 1
  }
  const isWhole = endOf(/\s*<\//y, text, at) !== undefined
  // Somebody only speaks of such a tag.
  if (values.length === 0 && !isWhole && text.slice(at).trim()) return
  return { arguments: Object.fromEntries(values), isTagged: true, isWhole, end: at }
}

/** A file may hold such tags, too. Behind the value's own one stands the opening of another, or the end of the call. */
function endOfValue(text: string, start: number, { tag, opening }: { tag: string; opening: string }): number {
  const first = text.indexOf(tag, start)
  for (let end = first; end >= 0; end = text.indexOf(tag, end + 1)) {
    const next = text.indexOf('<', end + tag.length)
    if (next < 0 || text.startsWith(opening, next) || endOf(endOfCall, text, next) !== undefined) return end
  }
  return first
}

function withoutEndTags(text: string): string {
  const rest = text.trimEnd()
  const tag = rest.endsWith('>') ? rest.lastIndexOf('<') : -1
  return tag >= 0 && rest[tag + 1] === '/' ? withoutEndTags(rest.slice(0, tag)) : text
}

/** Qwen writes each tag on a line of its own. */
const withoutOwnLines = (value: string) => value.replace(/^\r?\n/, '').replace(/\r?\n$/, '')

/** Other families write tags right beside the value, so the last line break is most often that of a file. */
const withoutLines = (value: string) => value.replace(/^\r?\n([\s\S]*)\r?\n$/, '$1')

/** `<arg_key>path</arg_key><arg_value>a.txt</arg_value>` and so on. */
function readPairs(text: string, start: number): Input {
  const [, ...keys] = text.slice(start).split('<arg_key>')
  const values = keys.flatMap((pair) => {
    const [key = '', value] = pair.split(/<\/arg_key>\s*<arg_value>/)
    const end = value?.lastIndexOf('</arg_value>') ?? -1
    return value === undefined || end < 0 ? [] : [[key.trim(), withoutLines(value.slice(0, end))]]
  })
  return { arguments: Object.fromEntries(values), isTagged: true, isWhole: true, end: text.length }
}
