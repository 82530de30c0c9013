import Turndown from 'turndown'

/** How many elements may lie within each other. */
const deepest = 250
/** Elements that have no end, or end where the next one begins. */
const endsByItself =
  /^(area|base|br|col|colgroup|dd|dt|embed|hr|img|input|li|link|meta|option|p|source|t[dhr]|tbody|thead|tfoot|track|wbr)$/i

/** The text of the page at `address` for a model to read. */
export function htmlToMarkdown(html: string, address: string): string {
  const visible = withoutScripts(html)
  if (isTooDeep(visible)) return visible.replace(/<[^<>]*>/g, ' ')
  const markdown = new Turndown({ headingStyle: 'atx', codeBlockStyle: 'fenced', bulletListMarker: '-' })
  // Nothing is going to render this, and names should stay as they are written.
  markdown.escape = (text) => text
  markdown.remove((node) => ['SCRIPT', 'STYLE', 'SVG', 'TEMPLATE', 'IFRAME'].includes(node.nodeName.toUpperCase()))

  markdown.addRule('title', { filter: ['title'], replacement: (text) => `${text}\n\n` })
  markdown.addRule('link', {
    filter: ['a'],
    replacement(content, link) {
      const text = content.trim().replace(/\s+/g, ' ')
      const href = link.getAttribute('href')
      // Places on the same page lead nowhere new.
      return text && href && !href.startsWith('#') ? `[${text}](${absolute(href, address)})` : text
    },
  })
  markdown.addRule('image', { filter: ['img'], replacement: (_, image) => image.getAttribute('alt') ?? '' })
  markdown.addRule('row', { filter: ['tr'], replacement: (cells) => `\n${cells.replace(/ \| $/, '')}\n` })
  markdown.addRule('cell', {
    filter: ['td', 'th'],
    // Some pages lay out everything with tables.
    replacement: (content) => (content.trim().includes('\n') ? `\n\n${content.trim()}\n\n` : `${content.trim()} | `),
  })
  return markdown.turndown(html).replace(/\n\s+\n/g, '\n\n')
}

const withoutScripts = (html: string) =>
  html
    .split(/<\/(?:script|style)>/i)
    .map((part) => part.split(/<(?:script|style)\b/i, 1)[0])
    .join(' ')

/** Such a page would take minutes. Nobody writes it by hand: its elements were never closed. */
function isTooDeep(html: string): boolean {
  let depth = 0
  for (const [, close, name = '', rest = ''] of html.matchAll(/<(\/?)([a-z][^\s/<>]*)([^<>]*)/gi)) {
    if (endsByItself.test(name) || rest.endsWith('/')) continue
    depth = close ? Math.max(0, depth - 1) : depth + 1
    if (depth > deepest) return true
  }
  return false
}

function absolute(href: string, base: string): string {
  return URL.parse(href, base)?.href ?? href
}
