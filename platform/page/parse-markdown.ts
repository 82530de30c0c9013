import { Lexer, type MarkedOptions, type MarkedToken, type Token, type Tokens, type TokensList } from 'marked'
import { CarefulTokenizer } from './careful-tokenizer.ts'
import { decodeEntities } from './decode-entities.ts'
import { joinMarks, withoutJoints } from './east-asian.ts'
import type { Tagged } from './message.ts'
import { holdBackslashes, releaseBackslashes } from './plain-backslashes.ts'

/** What a document is made of, by tag. Blocks hold blocks, inlines or both: a short list item holds its text itself. */
export interface MarkdownNodes {
  Heading: { level: number; children: MarkdownDocument }
  Paragraph: { children: MarkdownDocument }
  CodeBlock: { value: string; language: string | null }
  List: { ordered: boolean; start: number; children: ReadonlyArray<MarkdownNode<'ListItem'>> }
  /** `checked` is null when the item is no task. */
  ListItem: { checked: boolean | null; children: MarkdownDocument }
  Blockquote: { children: MarkdownDocument }
  ThematicBreak: {}
  Table: { header: MarkdownRow; rows: ReadonlyArray<MarkdownRow> }
  TableCell: { header: boolean; align: 'None' | 'Left' | 'Center' | 'Right'; children: MarkdownDocument }
  Island: { name: string; attributes: Readonly<Record<string, string>> }
  Text: { value: string }
  InlineCode: { value: string }
  HardBreak: {}
  Emphasis: { children: MarkdownDocument }
  Strong: { children: MarkdownDocument }
  Strikethrough: { children: MarkdownDocument }
  Link: { url: string; title: string | null; children: MarkdownDocument }
  Image: { url: string; alt: string; title: string | null }
}
export type MarkdownNode<Tag extends keyof MarkdownNodes = keyof MarkdownNodes> = Tagged<MarkdownNodes, Tag>
export type MarkdownDocument = ReadonlyArray<MarkdownNode>
export type MarkdownRow = ReadonlyArray<MarkdownNode<'TableCell'>>

/**
 * The blocks of a text, or null when the text holds something outside the vocabulary: front matter, raw HTML (a line
 * break excepted), link definitions, footnotes, directives other than islands, or an address that `isSafeMarkdownUrl`
 * refuses.
 */
export function parseMarkdown(text: string): MarkdownDocument | null {
  const source = holdTabs(text.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n'))
  if (frontMatter.test(source)) return null
  try {
    const options = directiveLine.test(source) ? withDirectives : { gfm: true }
    const lexer = new CarefulLexer({ ...options, tokenizer: new CarefulTokenizer() })
    const tokens = lexer.lex(source)
    if (Object.keys(lexer.tokens.links).length > 0) return null
    return blocks(tokens as ReadonlyArray<KnownToken>)
  } catch (error) {
    // The lexer runs out of stack when a text has millions of characters.
    if (error instanceof OutsideVocabulary || error instanceof RangeError) return null
    throw error
  }
}

/** Whether an address is relative or has one of the schemes that a document may link to. */
export const isSafeMarkdownUrl = (url: string): boolean =>
  ['', 'http', 'https', 'mailto', 'tel'].includes(schemeOf(url))

/** Empty for a path. In `a.ts:12`, digits behind a name with a dot are a line, and in `C:/a.ts` a letter is a drive. */
export function schemeOf(url: string): string {
  const colon = url.indexOf(':')
  // Browsers skip blanks and control characters in a scheme, so `java\nscript:` would run.
  const scheme = url
    .slice(0, Math.max(colon, 0))
    .replace(/[\0- ]/g, '')
    .toLowerCase()
  const isPath = scheme.includes('.') && /^\d+(?:[-:]\d+)*$/.test(url.slice(colon + 1))
  return /^[a-z][a-z\d+.-]+$/.test(scheme) && !isPath ? scheme : ''
}

const frontMatter = /^---[ \t]*\n(?:.*\n)*?(?:---|\.\.\.)[ \t]*(?:\n|$)/

class OutsideVocabulary extends Error {}

function refuse(): never {
  throw new OutsideVocabulary('The text is outside the vocabulary of documents.')
}

/**
 * In code that stands in a list within a list, the lexer would turn tabs into blanks, and a makefile needs its tabs. Those
 * in place of the list's own indentation are left to it.
 */
const holdTabs = (text: string) =>
  text.includes('\t')
    ? text.replace(indentedCode, (code, indentation: string) =>
        code
          .split('\n')
          .map((line) => (line.startsWith(indentation) ? line.replaceAll('\t', HELD_TAB) : line))
          .join('\n'),
      )
    : text

const releaseTabs = (text: string) => text.replaceAll(HELD_TAB, '\t')

const indentedCode = /^( +)(`{3,}|~{3,}).*\n(?:.*\n)*?\1\2/gm
/** A character that no text has. */
const HELD_TAB = '\ue011'

/**
 * Leaves alone what no person could follow: the lexer would need minutes for it, and drawing it more stack than there
 * is.
 */
class CarefulLexer extends Lexer {
  #depth = 0

  override blockTokens(text: string, tokens?: TokensList, isClipped?: boolean): TokensList {
    return this.#deeper(() => super.blockTokens(text, tokens, isClipped) as TokensList)
  }

  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    const text = releaseTabs(source) // it was no code after all
    if (text.match(marks)?.[MOST_MARKS] === undefined) {
      return this.#deeper(() =>
        super.inlineTokens(joinMarks(holdBackslashes(text.replace(writtenBreak, '$1'))), tokens),
      )
    }
    tokens.push({ type: 'text', raw: text, text })
    return tokens
  }

  #deeper<Tokens>(lex: () => Tokens): Tokens {
    if (++this.#depth > MOST_LEVELS) refuse()
    const tokens = lex()
    this.#depth--
    return tokens
  }
}

const MOST_LEVELS = 50
/** In one paragraph. */
const MOST_MARKS = 500
/** Those inside a word, as in `snake_case`, mark nothing. A long row of them is as much work as many. */
const marks = /\*{1,8}|~+|_{8}|(?<!\w)_+|_+(?!\w)/g
/** Line feeds are shown, so those beside `<br>` would be a second and a third break. */
const writtenBreak = /(?:\n[ \t]*)?(<br\s*\/?>)(?:[ \t]*\n)?/gi

// Blocks

type KnownToken = MarkedToken | IslandToken

const blocks = (tokens: ReadonlyArray<KnownToken>): MarkdownDocument => tokens.flatMap(block)

function block(token: KnownToken): MarkdownNode | MarkdownDocument {
  switch (token.type) {
    case 'heading':
      return { _tag: 'Heading', level: token.depth, children: inlines(token.tokens) }
    case 'paragraph':
      if (footnote.test(token.raw)) refuse()
      return { _tag: 'Paragraph', children: inlines(token.tokens) }
    case 'text':
      return inlines(token.tokens ?? [token])
    case 'code':
      return {
        _tag: 'CodeBlock',
        value: releaseTabs(token.text),
        language: token.lang?.match(/\S+/)?.[0] ?? null,
      }
    case 'list':
      return {
        _tag: 'List',
        ordered: token.ordered,
        start: token.start === '' ? 1 : token.start,
        children: token.items.map((item) => ({
          _tag: 'ListItem',
          checked: item.task ? item.checked === true : null,
          children: blocks(item.tokens as ReadonlyArray<KnownToken>),
        })),
      }
    case 'blockquote':
      return { _tag: 'Blockquote', children: blocks(token.tokens as ReadonlyArray<KnownToken>) }
    case 'hr':
      return { _tag: 'ThematicBreak' }
    case 'table':
      return { _tag: 'Table', header: token.header.map(tableCell), rows: token.rows.map((row) => row.map(tableCell)) }
    case 'island':
      return { _tag: 'Island', name: token.name, attributes: token.attributes }
    case 'space':
    case 'checkbox':
      return []
    default:
      return refuse()
  }
}

const footnote = /^ {0,3}\[\^[^\]\s]+\]:/m

const alignments = { left: 'Left', center: 'Center', right: 'Right' } as const

const tableCell = ({ header, align, tokens }: Tokens.TableCell): MarkdownNode<'TableCell'> => ({
  _tag: 'TableCell',
  header,
  align: align ? alignments[align] : 'None',
  children: inlines(tokens),
})

// Inlines

function inlines(tokens: ReadonlyArray<Tokens.Generic>, isNested = false): MarkdownDocument {
  if (!isNested && inlineDirective.test(outline(tokens))) refuse()
  const nodes: Array<MarkdownNode> = []
  for (const node of (tokens as ReadonlyArray<MarkedToken>).flatMap(inline)) {
    const before = nodes.at(-1)
    if (node._tag === 'Text' && before?._tag === 'Text') {
      nodes[nodes.length - 1] = { _tag: 'Text', value: before.value + node.value }
    } else nodes.push(node)
  }
  return nodes
}

function inline(token: MarkedToken): MarkdownNode | MarkdownDocument {
  switch (token.type) {
    case 'text':
      return { _tag: 'Text', value: decode(token.text) }
    case 'escape':
      return { _tag: 'Text', value: token.text }
    case 'codespan':
      return { _tag: 'InlineCode', value: asWritten(token.text) }
    case 'br':
      return { _tag: 'HardBreak' }
    case 'em':
      return { _tag: 'Emphasis', children: inlines(token.tokens, true) }
    case 'strong':
      return { _tag: 'Strong', children: inlines(token.tokens, true) }
    case 'del': {
      const children = inlines(token.tokens, true)
      // Single tildes stand for "about" and for home folders more often than for struck text.
      return token.raw.startsWith('~~') ? { _tag: 'Strikethrough', children } : [tilde, ...children, tilde]
    }
    case 'link': {
      const url = decode(token.href)
      const isBareAddress = token.raw === token.text
      if (!isSafeMarkdownUrl(url)) return isBareAddress ? { _tag: 'Text', value: asWritten(token.raw) } : refuse()
      return { _tag: 'Link', url, title: titleOf(token), children: inlines(token.tokens, true) }
    }
    case 'image': {
      const url = decode(token.href)
      if (!isSafeMarkdownUrl(url)) refuse()
      return { _tag: 'Image', url, alt: decode(token.text), title: titleOf(token) }
    }
    case 'html':
      return /^<br\s*\/?>$/i.test(token.text) ? { _tag: 'HardBreak' } : refuse()
    case 'checkbox':
      return []
    default:
      return refuse()
  }
}

const asWritten = (text: string) => releaseBackslashes(withoutJoints(text))

const decode = (text: string) => releaseBackslashes(decodeEntities(withoutJoints(text)))

const tilde: MarkdownNode = { _tag: 'Text', value: '~' }

const titleOf = ({ title }: Tokens.Link | Tokens.Image) => (title ? decode(title) : null)

// Directives

const inlineDirective = /(?:^|[\s(]):[\w-]+(?:\[[^[\]\n]*\]|\{[^{}\n]*\})/

/** The text as far as it can hold a directive: code, escaped characters and the like are blotted out. */
const outline = (tokens: ReadonlyArray<Tokens.Generic>): string =>
  tokens.map((token) => (token.type === 'text' ? token.raw : token.type === 'link' ? '[]' : '\0')).join('')

interface IslandToken {
  readonly type: 'island'
  readonly raw: string
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
}

const directiveLine = /^ {0,3}::/m

/** A container, a leaf with its label, or an island with its attributes. */
const directive = /^ {0,3}(?:(:{3,})[a-z]|::([a-z][\w-]*)(?:(\[)|\{((?:[ \t]*[\w-]+="[^"]*")*)[ \t]*\}[ \t]*$))/i

/** Reads lines that start with two or more colons; used only for texts that have one, as it slows the lexer down. */
const withDirectives: MarkedOptions = {
  gfm: true,
  extensions: {
    renderers: {},
    childTokens: {},
    startBlock: [placeOfDirective],
    block: [
      (source) => {
        const [raw = ''] = /^[^\n]*\n*/.exec(source) ?? []
        const [found, container, name, label, facts] = directive.exec(raw.trimEnd()) ?? []
        if (found === undefined) return undefined
        if (container || label || name === undefined || facts === undefined) return refuse()
        const attributes = Object.fromEntries(
          Array.from(facts.matchAll(/([\w-]+)="([^"]*)"/g), ([, key, value]) => [key, value]),
        )
        return { type: 'island', raw, name, attributes }
      },
    ],
  },
}

/** Where a directive ends the paragraph that a text begins with. */
function placeOfDirective(text: string): number | undefined {
  let lineEnd = text.indexOf('\n')
  while (lineEnd >= 0) {
    const start = lineEnd + 1
    lineEnd = text.indexOf('\n', start)
    const line = text.slice(start, lineEnd < 0 ? undefined : lineEnd)
    if (directive.test(line)) return start
    if (line.trim() === '') return undefined
  }
  return undefined
}
