import { Fragment, type Mark, type Node, Slice } from 'prosemirror-model'
import { isInlineChipNode } from './chips.ts'
import { ComposerSchema } from './schema.ts'

/** Every line becomes a paragraph. */
export const docFromPlainText = (text: string): Node => ComposerSchema.node('doc', null, paragraphsOf(text))

/** Text that is pasted in the midst of a paragraph: its first and last lines join what stands around them. */
export const sliceFromPlainText = (text: string, marks: readonly Mark[] = []): Slice =>
  new Slice(Fragment.from(paragraphsOf(text, marks)), 1, 1)

const paragraphsOf = (text: string, marks: readonly Mark[] = []) =>
  text
    .split(/\r\n?|\n/)
    .map((line) => ComposerSchema.node('paragraph', null, line ? [ComposerSchema.text(line, marks)] : []))

/** What an empty editor holds: one empty paragraph. */
export const isPlaceholderDoc = ({ childCount, firstChild }: Node): boolean =>
  childCount === 1 && firstChild?.type.name === 'paragraph' && firstChild.childCount === 0

/** Nothing was written, though there may be empty lines. */
export function isDocEmpty(doc: Node): boolean {
  let isEmpty = true
  doc.descendants((node) => {
    if (node.isText || isInlineChipNode(node)) isEmpty = false
    return isEmpty
  })
  return isEmpty
}
