import { decodeEntities, isSafeMarkdownUrl } from '#platform/page/index.ts'
import { fenceAfter } from './split-blocks.ts'

/**
 * A text in the words that the page can draw: links by reference get their address in place, and what the page doesn't
 * draw (HTML, footnotes, directives, unsafe addresses) stands there as it was written.
 */
export function rewriteMarkdown(text: string): string {
  const source = text.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  const lines = outsideCode(frontMatterAsCode(source).split('\n'))
  const addresses = new Map<string, string>()
  for (const { line, isCode } of lines) {
    const [, label = '', address = ''] = (!isCode && linkDefinition.exec(line)) || []
    if (label) addresses.set(labelKey(label), address)
  }
  return lines
    .filter(({ line, isCode }) => isCode || !linkDefinition.test(line))
    .map(({ line, isCode }) => (isCode ? line : rewriteLine(line, addresses)))
    .join('\n')
}

const linkDefinition = /^ {0,3}\[((?!\^)[^\]]+)\]:\s*<?([^\s>]+)>?(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?\s*$/
const labelKey = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()

function outsideCode(lines: readonly string[]) {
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

type Addresses = ReadonlyMap<string, string>

function rewriteLine(line: string, addresses: Addresses): string {
  // Nothing inside code is rewritten, but a link may have code in its text.
  const spans: string[] = []
  const hold = (span: string) => `${HELD}${spans.push(span) - 1}${HELD}`
  const release = (text: string) => text.replace(heldSpan, (_, index) => spans[Number(index)] ?? '')
  const asCode = (text: string) => (text.startsWith(HELD) ? text : hold(`\`${release(text)}\``))
  const rewritten = rewriteInline(
    line
      .replace(codeSpan, hold)
      .replace(/^((?:[\s>]|[-*+]\s|\d+[.)]\s)*)(?:<br\s*\/?>\s*)+/i, '$1')
      .replace(/^( {0,3})\[\^([^\]\s]+)\]:\s*/, '$1**[$2]:** ')
      .replace(/^(\s*)(?=::)/, '$1\\')
      .replace(/^((?:[\s>]|[-*+]\s|\d+[.)]\s)*)(?=\[[^\]]+\]:)/, '$1\\'),
    addresses,
    asCode,
  )
  return release(rewritten)
}

const codeSpan = /(?<!`)(`+)(?!`).*?[^`]\1(?!`)/g
/** A character that no text has. */
const HELD = '\ue010'
const heldSpan = new RegExp(`${HELD}(\\d+)${HELD}`, 'g')

const rewriteInline = (text: string, addresses: Addresses, asCode: (text: string) => string): string =>
  text
    .replace(/(?<!\\)\[(\^[^[\]\s]+)\]/g, '\\[$1\\]')
    .replace(reference, (whole, image: string, label: string, given?: string) => {
      const address = addresses.get(labelKey(given || label))
      if (address === undefined) return given === undefined ? whole : label
      return `${image}[${label}](${address})`
    })
    .replace(inlineLink, (whole, image: string, label: string, bracketed?: string, plain = '') => {
      const address = bracketed ?? plain
      if (isSafeAddress(address)) return whole
      if (image) return asCode(label.trim() || address)
      return `${label || address} (${asCode(address)})`
    })
    .replace(addressBesideTag, '<$&>')
    .replace(
      /\\[\\<]|<(?!br\s*\/?>)(?=[a-z/!?])([a-z][\w.+-]*:[^\s<>]*>|[a-z][^\s<>@]*@[^\s<>]+>)?/gi,
      (tag, link?: string) => (tag.startsWith('\\') || (link && isSafeMarkdownUrl(link)) ? tag : `&lt;${tag.slice(1)}`),
    )
    .replace(/(?<=^|[\s(>]):(?=[\w-]+(?:\[[^[\]]*\]|\{[^{}]*\}))/g, '\\:')

/** `[text][label]`, `[label][]` and `[label]`, but no link that has its address with it. */
const reference = /(!?)(?<!\\)\[([^[\]]*)\](?:\[([^[\]]*)\])?(?![(:])/g
const inlineLink = /(!?)(?<!\\)\[([^[\]]*)\]\((?:<([^<>]*)>|([^\s()]*(?:\([^\s()]*\)[^\s()]*)*))[^()]*\)/g

/** A bare address would go on through the quotation mark or the tag that follows. */
const addressBesideTag = /(?<=^|[\s"'>=])https?:\/\/[^\s<>"']*[^\s<>"'.,;:!?)](?=[.,;:!?)]*["'<])/g

/** As the address will be read: characters may be escaped or written as references. */
const isSafeAddress = (address: string) =>
  isSafeMarkdownUrl(decodeEntities(address.replace(/\\(?=[!-/:-@[-`{-~])/g, '')))
