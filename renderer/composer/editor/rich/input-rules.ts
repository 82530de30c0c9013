import { type InputRule, inputRules, textblockTypeInputRule, wrappingInputRule } from 'prosemirror-inputrules'
import { ComposerSchema } from '../document/schema.ts'

const { codeBlock, heading, bulletList, orderedList } = ComposerSchema.nodes

/** What the signs of markdown at the start of a line make of it. */
const rules: readonly InputRule[] = [
  textblockTypeInputRule(/^```([\w+-]*)\s$/, codeBlock, ([, language]) => ({ language: language || null })),
  textblockTypeInputRule(/^(#{1,3})\s$/, heading, ([, signs]) => ({ level: signs?.length })),
  wrappingInputRule(/^\s*[-*]\s$/, bulletList),
  wrappingInputRule(
    /^\s*(\d+)\.\s$/,
    orderedList,
    ([, number]) => ({ order: Number(number) || 1 }),
    // It continues the list above.
    ([, number], list) => list.childCount + list.attrs.order === Number(number),
  ),
]

export const markdownInputRules = inputRules({ rules })
