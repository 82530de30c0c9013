import { InputRule, inputRules, textblockTypeInputRule, wrappingInputRule } from 'prosemirror-inputrules'
import { ComposerSchema } from '../document/schema.ts'

const { codeBlock, heading, bulletList, orderedList } = ComposerSchema.nodes

/** An item has its sign already. Another number than its own belongs to the text, as in "3. October". */
const repeatedSign = new InputRule(/^\s*(?:[-*]|(\d+)\.)\s$/, ({ doc, tr }, [, number], start, end) => {
  const place = doc.resolve(start)
  const list = place.node(-2)
  const isOwn =
    number === undefined
      ? list?.type === bulletList
      : list?.type === orderedList && list.attrs.order + place.index(-2) === Number(number)
  return isOwn ? tr.delete(start, end) : null
})

/** What the signs of markdown at the start of a line make of it. */
const rules: readonly InputRule[] = [
  repeatedSign,
  textblockTypeInputRule(/^```([\w+-]*)\s$/, codeBlock, ([, language]) => ({ language: language || null })),
  textblockTypeInputRule(/^(#{1,3})\s$/, heading, ([, signs]) => ({ level: signs?.length })),
  wrappingInputRule(/^\s*[-*]\s$/, bulletList),
  wrappingInputRule(
    /^\s*(\d{1,3})\.\s$/, // a longer one is a year
    orderedList,
    ([, number]) => ({ order: Number(number) || 1 }),
    // It continues the list above.
    ([, number], list) => list.childCount + list.attrs.order === Number(number),
  ),
]

export const markdownInputRules = inputRules({ rules })
