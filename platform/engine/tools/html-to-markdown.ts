/** The text of the page at `address` for a model to read. */
export async function htmlToMarkdown(html: string, address: string): Promise<string> {
  const { default: Turndown } = await import('turndown')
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

function absolute(href: string, base: string): string {
  return URL.parse(href, base)?.href ?? href
}
