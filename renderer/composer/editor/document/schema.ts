import { type Attrs, type MarkSpec, type Node, type NodeSpec, Schema } from 'prosemirror-model'
import { bulletList, listItem, orderedList } from 'prosemirror-schema-list'
import type { InlineChipSpec } from '../handle.ts'
import { chipAttrsFromSpec, chipNodes } from './chips.ts'

/** The documents of the rich editor: text with a little structure, and chips that stand in it. */

const nodes = {
  doc: { content: 'block+' },
  paragraph: {
    group: 'block',
    content: 'inline*',
    attrs: { dir: { default: null } },
    parseDOM: [{ tag: 'p', getAttrs: (element) => ({ dir: element.getAttribute('dir') }) }],
    toDOM: ({ attrs: { dir } }) => ['p', dir ? { dir } : {}, 0],
  },
  heading: {
    group: 'block',
    content: 'inline*',
    defining: true,
    attrs: { level: { default: 1 } },
    parseDOM: [1, 2, 3].map((level) => ({ tag: `h${level}`, attrs: { level } })),
    // The attribute itself takes any value, so the level is brought into range on drawing: 7 gives
    // an h3, 0 an h1.
    toDOM: (node) => [`h${headingLevel(node)}`, 0],
  },
  codeBlock: {
    group: 'block',
    content: 'text*',
    marks: '',
    code: true,
    defining: true,
    attrs: { language: { default: null }, pastedContent: { default: false } },
    parseDOM: [{ tag: 'pre', preserveWhitespace: 'full', getAttrs: (element) => ({ language: languageOf(element) }) }],
    // The language is written twice, on the outer element and as a class on the inner one.
    // `languageOf` understands either, so it outlives a copy and paste.
    toDOM: ({ attrs: { language, pastedContent } }) => [
      'pre',
      { class: 'vx-rich-codeblock', ...present({ 'data-language': language }), ...pasted(pastedContent) },
      ['code', present({ class: language && `language-${language}` }), 0],
    ],
  },
  orderedList: { ...orderedList, group: 'block', content: 'listItem+' },
  bulletList: { ...bulletList, group: 'block', content: 'listItem+' },
  listItem: { ...listItem, content: 'paragraph block*' },
  text: { group: 'inline' },
  hardBreak: {
    group: 'inline',
    inline: true,
    selectable: false,
    linebreakReplacement: true,
    parseDOM: [{ tag: 'br' }],
    toDOM: () => ['br'],
  },
  ...chipNodes,
} satisfies Record<string, NodeSpec>

/** Those named first stand around the others. */
const marks = {
  link: {
    inclusive: false,
    attrs: { href: {}, title: { default: null }, pasted: { default: false } },
    parseDOM: [{ tag: 'a[href]', getAttrs: readLink }],
    toDOM: ({ attrs: { href, title, pasted } }) => [
      'a',
      {
        href,
        ...present({ title }),
        rel: 'noopener noreferrer',
        target: '_blank',
        ...(pasted && { 'data-pasted': 'true' }),
      },
      0,
    ],
  },
  code: {
    excludes: '_',
    attrs: { pastedContent: { default: false } },
    parseDOM: [{ tag: 'code' }],
    toDOM: ({ attrs }) => ['code', pasted(attrs.pastedContent), 0],
  },
  bold: {
    parseDOM: [
      { tag: 'strong' },
      // Some programs wrap all that they copy in a <b> that is none.
      { tag: 'b', getAttrs: (element) => element.style.fontWeight !== 'normal' && null },
    ],
    toDOM: () => ['strong', 0],
  },
  italic: { parseDOM: [{ tag: 'i' }, { tag: 'em' }], toDOM: () => ['em', 0] },
  strike: { parseDOM: [{ tag: 's' }, { tag: 'del' }, { tag: 'strike' }], toDOM: () => ['s', 0] },
  /** Came from the clipboard. */
  pastedContent: { inclusive: false, toDOM: () => ['span', pasted(true), 0] },
  /** Was dictated. */
  dictation: {
    inclusive: false,
    toDOM: () => ['span', { 'data-dictation': 'true', class: 'vx-rich-dictation' }, 0],
  },
} satisfies Record<string, MarkSpec>

/**
 * The order of the nodes counts: `paragraph` is the first of the blocks, so ProseMirror fills in a
 * paragraph where a block is required and none is given.
 */
export const ComposerSchema = new Schema({ nodes, marks })

/** A chip for a document, from what is known of it outside. */
export const chipNodeFromSpec = (spec: InlineChipSpec): Node =>
  ComposerSchema.node(spec.nodeKind, chipAttrsFromSpec(spec))

/** From 1 to 3. */
export const headingLevel = ({ attrs }: Node): number => Math.min(3, Math.max(1, Number(attrs.level) || 1))

const pasted = (isPasted: boolean) => (isPasted ? { 'data-pasted-content': 'true' } : {})

/**
 * Leaves out what is null, false or an empty text, so that no empty attribute is drawn.
 */
const present = (attributes: Attrs): Attrs =>
  Object.fromEntries(Object.entries(attributes).filter(([, value]) => value))

function languageOf(element: HTMLElement): string | null {
  // The inner element is asked before the outer one, and the first class that fits wins.
  const classes = [element.querySelector('code')?.className, element.className]
  // A class list `block language-c++` gives `c++`. The lookbehind passes over names that merely
  // end in the word, such as `no-language-x`; a list without a match adds nothing.
  const [language] = classes.flatMap((names) => names?.match(/(?<![\w-])language-([\w+-]+)/)?.[1] ?? [])
  return language ?? element.dataset.language ?? null
}

/** False for what is no address; one without a scheme is taken for a web address. */
function readLink(element: HTMLElement): Attrs | false {
  // Trimmed first, as the tests below look at the very start of the text.
  const href = element.getAttribute('href')?.trim() ?? ''
  // On false, ProseMirror passes over the rule: the words stay in the document, only without the
  // link.
  if (!href || /^javascript:/i.test(href)) return false
  return { href: /^https?:\/\//i.test(href) ? href : `https://${href}`, title: element.getAttribute('title') }
}
