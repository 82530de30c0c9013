import { Lexer, type MarkedOptions, type MarkedToken, type Token, type Tokens, type TokensList } from 'marked'
import { decodeEntities } from './decode-entities.ts'
import type { Tagged } from './message.ts'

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
  const source = text.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  if (frontMatter.test(source)) return null
  try {
    const lexer = new CarefulLexer(directiveLine.test(source) ? withDirectives : { gfm: true })
    const tokens = lexer.lex(source)
    if (Object.keys(lexer.tokens.links).length > 0) return null
    return blocks(tokens as ReadonlyArray<KnownToken>, 0)
  } catch (error) {
    // The lexer, too, runs out of stack when a text nests thousands of levels.
    if (error === outsideVocabulary || error instanceof RangeError) return null
    throw error
  }
}

/** Whether an address is relative or has one of the schemes that a document may link to. */
export function isSafeMarkdownUrl(url: string): boolean {
  const colon = url.indexOf(':')
  // Browsers skip blanks and control characters in a scheme, so `java\nscript:` would run.
  const scheme = url
    .slice(0, Math.max(colon, 0))
    .replace(/[\0- ]/g, '')
    .toLowerCase()
  return !/^[a-z][a-z\d+.-]*$/.test(scheme) || ['http', 'https', 'mailto', 'tel'].includes(scheme)
}

const frontMatter = /^---[ \t]*\n(?:.*\n)*?(?:---|\.\.\.)[ \t]*(?:\n|$)/

/** Deeper nesting than any reader could follow would overflow the stack while drawing. */
const maxDepth = 100

const outsideVocabulary = new Error('The text is outside the vocabulary of documents.')

function refuse(): never {
  throw outsideVocabulary
}

/** A text that is nested thousands of levels deep, or full of marks, would keep the lexer busy for minutes. */
class CarefulLexer extends Lexer {
  #depth = 0

  override blockTokens(text: string, tokens?: TokensList, isClipped?: boolean): TokensList {
    if (++this.#depth > maxDepth) refuse()
    const blocks = super.blockTokens(text, tokens, isClipped) as TokensList
    this.#depth--
    return blocks
  }

  override inlineTokens(text: string, tokens: Token[] = []): Token[] {
    if (text.match(marks)?.[MOST_MARKS] === undefined) return super.inlineTokens(text, tokens)
    tokens.push({ type: 'text', raw: text, text })
    return tokens
  }
}

/** No paragraph that a person would read has so many. */
const MOST_MARKS = 500
/** Those inside a word, as in `snake_case`, mark nothing. */
const marks = /\*+|~+|(?<!\w)_+|_+(?!\w)/g

// Blocks

type KnownToken = MarkedToken | IslandToken

function blocks(tokens: ReadonlyArray<KnownToken>, depth: number): MarkdownDocument {
  if (depth > maxDepth) refuse()
  return tokens.flatMap((token) => block(token, depth))
}

function block(token: KnownToken, depth: number): MarkdownNode | MarkdownDocument {
  switch (token.type) {
    case 'heading':
      return { _tag: 'Heading', level: token.depth, children: inlines(token.tokens) }
    case 'paragraph':
      if (footnote.test(token.raw)) refuse()
      return { _tag: 'Paragraph', children: inlines(token.tokens) }
    case 'text':
      return inlines(token.tokens ?? [token])
    case 'code':
      return { _tag: 'CodeBlock', value: token.text, language: token.lang?.match(/\S+/)?.[0] ?? null }
    case 'list':
      return {
        _tag: 'List',
        ordered: token.ordered,
        start: token.start === '' ? 1 : token.start,
        children: token.items.map((item) => ({
          _tag: 'ListItem',
          checked: item.task ? item.checked === true : null,
          children: blocks(item.tokens as ReadonlyArray<KnownToken>, depth + 1),
        })),
      }
    case 'blockquote':
      return { _tag: 'Blockquote', children: blocks(token.tokens as ReadonlyArray<KnownToken>, depth + 1) }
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

function inlines(tokens: ReadonlyArray<Tokens.Generic>, depth = 0): MarkdownDocument {
  if (depth > maxDepth) refuse()
  if (depth === 0 && inlineDirective.test(outline(tokens))) refuse()
  const nodes: Array<MarkdownNode> = []
  for (const node of (tokens as ReadonlyArray<MarkedToken>).flatMap((token) => inline(token, depth))) {
    const before = nodes.at(-1)
    if (node._tag === 'Text' && before?._tag === 'Text') {
      nodes[nodes.length - 1] = { _tag: 'Text', value: before.value + node.value }
    } else nodes.push(node)
  }
  return nodes
}

function inline(token: MarkedToken, depth: number): MarkdownNode | MarkdownDocument {
  switch (token.type) {
    case 'text':
      return { _tag: 'Text', value: decodeEntities(token.text) }
    case 'escape':
      return { _tag: 'Text', value: token.text }
    case 'codespan':
      return { _tag: 'InlineCode', value: token.text }
    case 'br':
      return { _tag: 'HardBreak' }
    case 'em':
      return { _tag: 'Emphasis', children: inlines(token.tokens, depth + 1) }
    case 'strong':
      return { _tag: 'Strong', children: inlines(token.tokens, depth + 1) }
    case 'del': {
      const children = inlines(token.tokens, depth + 1)
      // Single tildes stand for "about" and for home folders more often than for struck text.
      return token.raw.startsWith('~~') ? { _tag: 'Strikethrough', children } : [tilde, ...children, tilde]
    }
    case 'link': {
      const url = decodeEntities(token.href)
      const isBareAddress = token.raw === token.text
      if (!isSafeMarkdownUrl(url)) return isBareAddress ? { _tag: 'Text', value: token.raw } : refuse()
      return { _tag: 'Link', url, title: titleOf(token), children: inlines(token.tokens, depth + 1) }
    }
    case 'image': {
      const url = decodeEntities(token.href)
      if (!isSafeMarkdownUrl(url)) refuse()
      return { _tag: 'Image', url, alt: decodeEntities(token.text), title: titleOf(token) }
    }
    case 'html':
      return /^<br\s*\/?>$/i.test(token.text) ? { _tag: 'HardBreak' } : refuse()
    case 'checkbox':
      return []
    default:
      return refuse()
  }
}

const tilde: MarkdownNode = { _tag: 'Text', value: '~' }

const titleOf = ({ title }: Tokens.Link | Tokens.Image) => (title ? decodeEntities(title) : null)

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

/** Reads lines that start with two or more colons; used only for texts that have one, as it slows the lexer down. */
const withDirectives: MarkedOptions = {
  gfm: true,
  extensions: {
    renderers: {},
    childTokens: {},
    // Asked about what follows the first character of a line.
    startBlock: [(source) => source.match(/(?<=\n) {0,3}::/)?.index],
    block: [
      (source) => {
        const [raw, colons, name, rest] = source.match(/^ {0,3}(:{2,})([a-z][\w-]*)([^\n]*)(?:\n+|$)/i) ?? []
        if (raw === undefined || name === undefined || rest === undefined) return undefined
        if (colons !== '::' || rest.startsWith('[')) return refuse()
        if (!/^\{(?:\s*[\w-]+="[^"]*")*\s*\}\s*$/.test(rest)) return undefined
        const attributes = Object.fromEntries(
          Array.from(rest.matchAll(/([\w-]+)="([^"]*)"/g), ([, key, value]) => [key, value]),
        )
        return { type: 'island', raw, name, attributes }
      },
    ],
  },
}
