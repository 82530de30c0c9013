/*
 * Runs the examples of the CommonMark package through `readMarkdown` and compares the result with
 * the HTML they ask for. The nodes are written as HTML by a small writer of its own, not by the
 * views that messages use, so only the reading is tested. Both sides pass through `normal` before
 * they are compared. The examples that still differ must be exactly those listed in `differs`.
 */
import { tests as examples } from 'commonmark-spec'
import { expect, test } from 'vitest'
import type { MarkdownDocument, MarkdownNode } from '#platform/page/index.ts'
import { readMarkdown } from './read-markdown.ts'

/** Examples that read otherwise here, and why. */
const differs: Readonly<Record<string, readonly number[]>> = {
  'HTML is shown as it was written': [
    ...[21, 31, 201, 308, 309, 344, 475, 476, 477, 491, 494, 524, 536, 538],
    ...[613, 614, 615, 616, 617, 623, 625, 626, 627, 628, 629, 630, 631, 642, 643],
    ...Array.from({ length: 44 }, (_, index) => 148 + index),
  ],
  'only addresses of the web, of mail and of telephones are links': [596, 598, 599, 601],
  'a bare address is a link': [602, 608, 611, 612],
  'the text of an image stays as it was written': [520, 573, 574, 575, 576, 577, 585, 589],
  'a blank at the end of a text is not seen': [226, 645],
  'stars between numbers and names are signs': [356, 429],
  'backslashes of paths and patterns are signs': [12, 202, 632],
  'a word between two underscores at each side is a name': [389, 399, 406, 425, 426, 462, 465, 468],
  'only entities that people write are known, and none in the name of a language': [25, 34],
  'a label stands on one line, and no definition in a quotation': [218, 541],
  'what looks like a definition is shown if nothing refers to it': [207, 208, 210, 317, 545, 567, 568],
  'of links inside links by reference, the outer one counts': [533],
}

test("the format's own examples read as they should", () => {
  // Keeps the examples that fail, in the order of the package.
  const others = examples.filter(({ html, markdown }) => {
    // With `false` the text counts as complete, not as one that is still streaming.
    const parts = readMarkdown(markdown.replaceAll('→', '\t'), false)
    // A part that is a plain string was not read into nodes, so it is compared as escaped text.
    const shown = parts.map((part) => (typeof part === 'string' ? escaped(part) : drawn(part))).join('\n')
    return normal(shown) !== normal(html.replaceAll('→', '\t'))
  })
  // A number may stand under one reason only; listed twice, it would be expected twice and the
  // test would fail.
  const expected = Object.values(differs).flat()
  // Equality works both ways: a new difference fails, and so does a listed example that now reads
  // as the format asks. The comparator is needed because a plain sort goes by text and would put
  // 148 before 21.
  expect(others.map(({ number }) => number)).toEqual(expected.toSorted((a, b) => a - b))
})

/** Addresses may be encoded, and lines end anywhere between blocks. */
const normal = (html: string) =>
  html
    .replace(/\s*\n\s*/g, '\n')
    .replace(/\n?(<\/?(?:blockquote|h\d|hr|li|ol|p|pre|ul)\b[^>]*>)\n?/g, '$1')
    .replace(/(?<=(?:href|src)=")[^"]*/g, (address) => decodeURI(address.replace(/%(?![\dA-F]{2})/g, '%25')))
    .replace(/&quot;/g, '"')
    .trim()

/**
 * The ampersand goes first, or the `&lt;` made from `<` would become `&amp;lt;`. Quotes stay as
 * they are, since `normal` turns `&quot;` into a quote on both sides.
 */
const escaped = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')

const drawn = (nodes: MarkdownDocument): string => nodes.map(draw).join('')

/**
 * Line ends after blocks follow the examples' style, but `normal` drops them around most block
 * tags.
 */
function draw(node: MarkdownNode): string {
  switch (node._tag) {
    case 'Heading':
      return `<h${node.level}>${drawn(node.children)}</h${node.level}>\n`
    case 'Paragraph':
      return `<p>${drawn(node.children)}</p>\n`
    case 'CodeBlock':
      // The value comes without its last line end, so `a` gives `a\n`, while an empty block gets
      // none.
      return `<pre><code${node.language ? ` class="language-${escaped(node.language)}"` : ''}>${escaped(node.value)}${node.value ? '\n' : ''}</code></pre>\n`
    case 'List':
      // A list from 1 has no `start`; one from 0 or 3 does.
      return `<${node.ordered ? `ol${node.start === 1 ? '' : ` start="${node.start}"`}` : 'ul'}>${drawn(node.children)}</${node.ordered ? 'ol' : 'ul'}>\n`
    case 'ListItem':
      return `<li>${drawn(node.children)}</li>\n`
    case 'Blockquote':
      return `<blockquote>${drawn(node.children)}</blockquote>\n`
    case 'ThematicBreak':
      return '<hr />\n'
    case 'Text':
      return escaped(node.value)
    case 'InlineCode':
      return `<code>${escaped(node.value)}</code>`
    case 'HardBreak':
      return '<br />\n'
    case 'Emphasis':
      return `<em>${drawn(node.children)}</em>`
    case 'Strong':
      return `<strong>${drawn(node.children)}</strong>`
    case 'Strikethrough':
      return `<del>${drawn(node.children)}</del>`
    case 'Link':
      return `<a href="${escaped(node.url)}"${node.title ? ` title="${escaped(node.title)}"` : ''}>${drawn(node.children)}</a>`
    case 'Image':
      return `<img src="${escaped(node.url)}" alt="${escaped(node.alt)}"${node.title ? ` title="${escaped(node.title)}"` : ''} />`
    // A kind without a case, such as a table, gives `?Table`, which shows up as a difference
    // instead of an exception.
    default:
      return `?${node._tag}`
  }
}
