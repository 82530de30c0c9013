import { codeInLine, decodeEntities, isSafeMarkdownUrl } from '#platform/page/index.ts'
import { fenceAfter } from './split-blocks.ts'

/**
 * A text in the words that the page can draw: links by reference get their address in place, and what the page doesn't
 * draw (HTML, footnotes, directives, unsafe addresses) stands there as it was written.
 */
export function rewriteMarkdown(text: string): string {
  const source = text.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  const { addresses, lines } = takeDefinitions(outsideCode(frontMatterAsCode(source).split('\n')))
  return lines.map(({ line, isCode }) => (isCode ? line : rewriteLine(line, addresses))).join('\n')
}

interface Line {
  readonly line: string
  readonly isCode: boolean
}

function outsideCode(lines: readonly string[]): readonly Line[] {
  let openFence = ''
  return lines.map((line) => {
    const before = openFence
    openFence = fenceAfter(line, before)
    return { line, isCode: before !== '' || openFence !== '' }
  })
}

/** Facts at the head of a document, `title: …`, between two lines of dashes. */
const frontMatterAsCode = (text: string) =>
  text.replace(/^---[ \t]*\n((?:.*\n){0,62}?)(?:---|\.\.\.)[ \t]*(?:\n|$)/, (whole, facts: string) =>
    /^[\w.-]+\s*:/m.test(facts) ? `\`\`\`yaml\n${facts}\`\`\`\n\n` : whole.replace('---', '***'),
  )

/** What stands between the brackets of a link, by its label: an address, and perhaps a title. */
type Addresses = ReadonlyMap<string, string>

/**
 * The lines without those that only say where links lead. Some look like these and are meant to be read: `[ERROR]: timeout`,
 * or sources below a heading. Of two definitions with one label the first holds.
 */
function takeDefinitions(lines: readonly Line[]) {
  const addresses = new Map<string, string>()
  const kept: (Line & { readonly label?: string })[] = []
  let isInParagraph = false
  let isAnnounced = false
  for (let place = 0; place < lines.length; ) {
    const { line, isCode } = lines[place]!
    const found = isCode || isInParagraph ? null : linkDefinition.exec(paragraphFrom(lines, place))
    const [whole = '', label = '', address = '', title = ''] = found ?? []
    if (label.trim()) {
      const key = labelKey(label)
      if (!addresses.has(key)) addresses.set(key, [withoutBrackets(address), title].join(' ').trimEnd())
      const end = place + whole.trimEnd().split('\n').length
      kept.push(...lines.slice(place, end).map((line) => (isAnnounced ? line : { ...line, label: key })))
      place = end
      continue
    }
    kept.push(lines[place]!)
    isInParagraph = !isCode && /\S/.test(line) && !/^ {0,3}#{1,6}\s/.test(line)
    if (isCode || /\S/.test(line)) isAnnounced = !isCode && announcement.test(line)
    place++
  }
  const text = kept.map(({ line, isCode, label }) => (isCode || label ? '' : line)).join('\n')
  const labels = new Set(Array.from(text.matchAll(codeOrLabel), ([, , label = '']) => labelKey(label)))
  return { addresses, lines: kept.filter(({ label }) => label === undefined || !labels.has(label)) }
}

/** A heading, or `**Sources:**`. One with links only has their addresses below it. */
const announcement = /^(?: {0,3}#{1,6}\s[^[]*|[^[]*[:：][\s*_]*)$/
const codeOrLabel = new RegExp(`${codeInLine.source}|${/\[((?:\\.|[^[\]\\])+)\](?!\()/.source}`, 'g')

/** In a line, `<my file>` could as well be a tag. */
const withoutBrackets = (address: string) =>
  /^<.+>$/.test(address)
    ? address
        .slice(1, -1)
        .replaceAll(' ', '%20')
        .replace(/(?<!\\)[()]/g, '\\$&')
    : address

const MOST_LINES = 8

/** A definition may take several lines, but no empty one. */
function paragraphFrom(lines: readonly Line[], place: number): string {
  if (!/^ {0,3}\[/.test(lines[place]!.line)) return ''
  const next = lines.slice(place, place + MOST_LINES)
  const end = next.findIndex(({ line, isCode }) => isCode || line.trim() === '')
  return next
    .slice(0, end < 0 ? undefined : end)
    .map(({ line }) => line)
    .join('\n')
}

const linkDefinition =
  /^ {0,3}\[(?!\^)((?:\\.|[^[\]\\])+)\]:(?:[ \t]*\n)?[ \t]*(<(?:\\.|[^<>\n\\])*>|[^\s<]\S*)(?:(?:[ \t]+|[ \t]*\n[ \t]*)("(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|\((?:\\.|[^()\\])*\)))?[ \t]*(?:\n|$)/
const labelKey = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase().toUpperCase()

function rewriteLine(line: string, addresses: Addresses): string {
  // Nothing inside code is rewritten, but a link may have code in its text.
  const spans: string[] = []
  const hold = (span: string) => `${HELD}${spans.push(span) - 1}${HELD}`
  const release = (text: string) => text.replace(heldSpan, (_, index) => spans[Number(index)] ?? '')
  const asCode = (text: string) => (text.startsWith(HELD) ? text : hold(`\`${release(text)}\``))
  const rewritten = rewriteInline(
    line
      .replace(codeInLine, hold)
      .replace(/^((?:[\s>]|[-*+]\s|\d+[.)]\s)*)(?:<br\s*\/?>\s*)+/i, '$1')
      .replace(/^( {0,3})\[\^([^\]\s]+)\]:\s*/, '$1**[$2]:** ')
      .replace(/^(\s*):(?=:)/, '$1&#58;')
      .replace(/^((?:[\s>]|[-*+]\s|\d+[.)]\s)*)\[(?=[^\]]+\]:)/, '$1&#91;'),
    addresses,
    asCode,
  )
  return release(rewritten)
}

/** A character that no text has. */
const HELD = '\ue010'
const heldSpan = new RegExp(`${HELD}(\\d+)${HELD}`, 'g')

const rewriteInline = (text: string, addresses: Addresses, asCode: (text: string) => string): string =>
  withAddresses(text.replace(/(?<!\\)\[(\^[^[\]\s]+)\]/g, '&#91;$1&#93;'), addresses)
    .replace(inlineLink, (whole, image: string, label: string, bracketed?: string, plain = '') => {
      const address = bracketed ?? plain
      if (isSafeAddress(address)) return bracketed ? whole.replace(`<${bracketed}>`, withoutBrackets) : whole
      if (image) return asCode(label.trim() || address)
      return `${label || address} (${asCode(address)})`
    })
    .replace(addressBesideTag, '<$&>')
    .replace(
      /\\[\\<]|<(?!br\s*\/?>)(?=[a-z/!?])([a-z][\w.+-]*:[^\s<>]*>|[a-z][^\s<>@]*@[^\s<>]+>)?/gi,
      (tag, link?: string) => (tag.startsWith('\\') || (link && isSafeMarkdownUrl(link)) ? tag : `&lt;${tag.slice(1)}`),
    )
    .replace(/(?<=^|[\s(>]):(?=[\w-]+(?:\[[^[\]]*\]|\{[^{}]*\}))/g, '&#58;')

/** Gives links by reference their address. What only looks like one stays as it was written. */
function withAddresses(text: string, addresses: Addresses): string {
  if (addresses.size === 0) return text
  let rewritten = ''
  for (let place = 0; place < text.length; ) {
    reference.lastIndex = place
    const [found = text[place]!, words, label] = reference.exec(text) ?? []
    // Of `[1][2]`, each is a source.
    const isSource = /^\d+$/.test(words ?? '') && /^\d+$/.test(label ?? '') && addresses.has(words ?? '')
    const whole = isSource ? `[${words}]` : found
    const address =
      words === undefined || holdsLink.test(words) ? undefined : addresses.get(labelKey((!isSource && label) || words))
    // Of `[a][b]` that leads nowhere, `[b]` may be a link by itself.
    const isLink = address !== undefined && !inlineTail.test(text.slice(place + whole.length))
    const step = isLink || words === undefined ? whole : '['
    rewritten += isLink ? `[${words}](${address})` : step
    place += step.length
  }
  return rewritten
}

/** `[text][label]`, `[label][]` and `[label]`; an escaped character or a run of other ones is passed over. */
const reference = /\\.|[^\\[]+|\[((?:\\.|[^[\]\\]|\[(?:\\.|[^[\]\\]|\[[^[\]]*\])*\])*)\](?:\[((?:\\.|[^[\]\\])*)\])?/y
const holdsLink = /(?<!!)\[[^[\]]*\]\(/
/** What follows the text of a link that has its address with it, or of a definition. */
const inlineTail = /^(?::|\((?:<[^<>]*>|[^\s()<]*(?:\([^\s()]*\)[^\s()]*)*)(?:\s+["'(][^\n]*)?\s*\))/
const inlineLink =
  /(!?)(?<!\\)\[([^[\]]*)\]\((?:<([^<>]*)>|([^\s()]*(?:\([^\s()]*\)[^\s()]*)*))(?:\s+["'][^()]*)?\s*\)/g

/** A bare address would go on through the quotation mark or the tag that follows. */
const addressBesideTag = /(?<=^|[\s"'>=])https?:\/\/[^\s<>"']*[^\s<>"'.,;:!?)](?=[.,;:!?)]*["'<])/g

/** As the address will be read: characters may be escaped or written as references. */
const isSafeAddress = (address: string) =>
  isSafeMarkdownUrl(decodeEntities(address.replace(/\\(?=[!-/:-@[-`{-~])/g, '')))
