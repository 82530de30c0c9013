/** A piece of a line of code and how it is coloured. */
export interface CodeToken {
  readonly kind: CodeTokenKind
  readonly text: string
}
export type CodeTokenKind = 'plain' | 'keyword' | 'type' | 'string' | 'number' | 'comment'

/** Nobody reads a longer line; it is the inside of a generated file. */
const LONGEST_COLOURED_LINE = 1000

/**
 * The pieces of one line; side by side they are the line. `language` is the name of a language or the path of a file. No
 * line knows its neighbours, so of a comment over several lines only the first is seen as one.
 */
export function tokenizeCodeLine(line: string, language = ''): readonly CodeToken[] {
  if (line.length > LONGEST_COLOURED_LINE) return [{ kind: 'plain', text: line }]
  const tokens: CodeToken[] = []
  const add = (kind: CodeTokenKind, text = '') => {
    const last = tokens.at(-1)
    if (last?.kind === kind) tokens[tokens.length - 1] = { kind, text: last.text + text }
    else if (text) tokens.push({ kind, text })
  }

  const syntax: Syntax = syntaxes[commentSyntaxFor(language)]
  const { pattern, hasKeys, isShell } = syntax
  const [lead = '', ...key] = (hasKeys && /^(\s*(?:-\s+)?)([\w.-]+)(\s*:)/.exec(line)) || []
  add('plain', key[0])
  add('keyword', key[1])
  add('plain', key[2])
  let end = lead.length
  pattern.lastIndex = end
  for (const { 0: text, index, groups = {} } of line.matchAll(pattern)) {
    add('plain', line.slice(end, index))
    add(groups.word ? wordKind(text, isShell) : (tokenKinds.find((kind) => groups[kind]) ?? 'plain'), text)
    end = index + text.length
  }
  add('plain', line.slice(end))
  return tokens
}

const tokenKinds = ['string', 'number', 'comment'] as const

function wordKind(word: string, isShell = false): CodeTokenKind {
  if (keywords.has(word)) return 'keyword'
  // What begins with a capital there is a file or a message.
  return !isShell && (types.has(word) || /^[A-Z].*[a-z]/.test(word)) ? 'type' : 'plain'
}

const words = [
  /(?<![\p{L}\d_$])(?<number>(?:0[xXbBoO][\da-fA-F_]*|\d[\d_]*(?:\.\d[\d_]*)?(?:[eE][+-]?\d+)?)n?)/u,
  /(?<word>[\p{L}_$][\p{L}\d_$]*)/u,
]
const code = [/(?<string>(["'`])(?:\\.?|(?!\2)[^\\])*(?:\2|$))/u, ...words]
/** Here a lifetime begins as a character does: `&'a str`. */
const rust = [/(?<string>"(?:\\.?|[^"\\])*(?:"|$)|'(?:\\.[^']*|[^'\\])')/u, ...words]
const patternOf = (parts: readonly RegExp[]) => new RegExp(parts.map(({ source }) => source).join('|'), 'gu')

interface Syntax {
  readonly pattern: RegExp
  readonly hasKeys?: true
  readonly isShell?: true
}

const slashComment = /(?<comment>\/\/.*|\/\*.*?(?:\*\/|$))/
const hashComments = patternOf([...code, /(?<comment>(?<!\S)#.*)/])
const syntaxes = {
  slash: { pattern: patternOf([...code, slashComment]) },
  rust: { pattern: patternOf([...rust, slashComment]) },
  hash: { pattern: hashComments },
  shell: { pattern: hashComments, isShell: true },
  yaml: { pattern: hashComments, hasKeys: true },
  dash: { pattern: patternOf([...code, /(?<comment>--.*)/]) },
  none: { pattern: patternOf(code) },
} satisfies Record<string, Syntax>
export type CommentSyntax = keyof typeof syntaxes

/** How comments are written in a language, or in the file at a path. */
export function commentSyntaxFor(language: string): CommentSyntax {
  const [name = ''] = /[^/\\]*$/.exec(language.trim().toLowerCase()) ?? []
  return commentSyntaxes.get(name) ?? commentSyntaxes.get(name.slice(name.lastIndexOf('.') + 1)) ?? 'slash'
}

const commentSyntaxes = new Map(
  Object.entries({
    rust: 'rs rust',
    yaml: 'yaml yml',
    shell: 'sh bash zsh shell fish ps1 psm1 psd1 powershell',
    hash: `py python toml rb ruby gemfile rakefile ex exs elixir cmake cmakelists.txt dockerfile makefile env ini conf
      properties`,
    dash: 'sql lua hs',
    none: 'md mdx markdown txt text',
  }).flatMap(([syntax, names]) => names.split(/\s+/).map((name) => [name, syntax as CommentSyntax] as const)),
)

/** Of all languages together: what is a keyword in one is seldom another's name. */
const keywords = new Set(
  `const let var function return if else for while do switch case break continue default import export from as type
  interface class extends implements new this super async await yield try catch finally throw typeof instanceof in of
  void null undefined true false readonly private public protected static enum namespace satisfies declare abstract
  def elif lambda pass with raise None True False and or not fn pub mut struct impl trait match use mod crate where
  loop move ref func package defer chan select range map go end module require
  SELECT FROM WHERE INSERT UPDATE DELETE CREATE TABLE JOIN ON ORDER GROUP BY LIMIT`.split(/\s+/),
)

/** Types that don't show by a capital letter. */
const types = new Set(
  `string number boolean unknown never any bigint symbol object URL i8 i16 i32 i64 u8 u16 u32 u64 usize
  isize f32 f64 bool str int float dict list tuple bytes`.split(/\s+/),
)

const languages: Readonly<Record<string, string>> = {
  ts: 'typescript',
  mts: 'typescript',
  cts: 'typescript',
  js: 'javascript',
  mjs: 'javascript',
  cjs: 'javascript',
  md: 'markdown',
  mdx: 'markdown',
  sh: 'bash',
  zsh: 'bash',
  yml: 'yaml',
}

/** The language of a file, by the end of its name. */
export function languageForPath(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  const dot = name.lastIndexOf('.')
  const ending = dot > 0 ? name.slice(dot + 1) : ''
  return (Object.hasOwn(languages, ending) ? languages[ending] : ending) || 'text'
}

// Blocks of code that bring their own colours

/** Splits a line of code into its pieces. */
export interface CodeTokenizer {
  readonly tokenizeLine: (line: string, language: string) => readonly CodeToken[]
}

/** Knows what most languages have in common, and so does for a few lines of any of them. */
export const defaultCodeTokenizer: CodeTokenizer = {
  tokenizeLine(line) {
    const tokens: CodeToken[] = []
    let end = 0
    const addPlain = (until: number) => {
      if (until > end) tokens.push({ kind: 'plain', text: line.slice(end, until) })
    }
    for (const { 0: text, index, groups = {} } of line.matchAll(commonPattern)) {
      addPlain(index)
      const kind = groups.word && commonKeywords.has(text) ? 'keyword' : commonKinds.find((kind) => groups[kind])
      tokens.push({ kind: kind ?? 'plain', text })
      end = index + text.length
    }
    addPlain(line.length)
    return tokens
  },
}

/** The pieces of each line. */
export const tokenizeCode = (
  code: string,
  language: string,
  { tokenizeLine } = defaultCodeTokenizer,
): readonly (readonly CodeToken[])[] => code.split('\n').map((line) => tokenizeLine(line, language))

const commonKinds = ['comment', 'string', 'number', 'type'] as const
const commonPattern =
  /(?<comment>(?:\/\/|#).*)|(?<string>(["'`])(?:\\.|(?!\3)[^\\])*\3)|(?<number>\b\d+(?:\.\d+)?\b)|(?<type>\b[A-Z]\w*)|(?<word>\b[a-z_]\w*)/g

const commonKeywords = new Set(
  `async await break case catch class const continue default else enum export extends false finally fn for from function
  if import in interface let match new null of pub readonly return struct switch throw true try type typeof undefined
  var void while yield`.split(/\s+/),
)
