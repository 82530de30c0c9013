/*
 * Reads choices out of a question by three attempts, the most telling first: lines of a list, then
 * an either-or phrase, then an opening that asks for approval. Text that fits none gives an empty
 * list, which leaves the caller to look elsewhere.
 */
import type { InteractionChoice } from '#shared/contracts/interactions.ts'

const mostChoices = 5
const longestItem = 140
const longestLabel = 96

/** What a person can choose from, as far as the text of a question tells. */
export function synthesizeDecisionChoices(question: string): readonly InteractionChoice[] {
  const text = question.trim()
  const items = text
    .split(/\r?\n/)
    .map((line) => /^\s*(?:[-*•]|\d+[.)]|[A-D][.)])\s+(.*)$/.exec(line)?.[1]?.trim() ?? '')
    .filter((item) => item && item.length <= longestItem)
  // One item alone is no choice, so the text is then tried as a sentence.
  if (items.length >= 2) return items.slice(0, mostChoices).map(choiceOf)

  // "Should we use polling or webhooks?" gives `polling` and `webhooks`; tried later, its "Should"
  // would have made it an approval.
  const [, first = '', second = ''] = eitherOr.exec(text) ?? []
  const options = [first.trim(), second.trim()]
  if (first && options[0]?.toLowerCase() !== options[1]?.toLowerCase()) return options.map(choiceOf)
  return /^(?:should|do you want|can we|confirm|approve)\b/i.test(text) ? approval : []
}

const eitherOr =
  /\b(?:between|use|choose|pick|prefer)\s+([^?,.;\r\n]{2,56}?)\s+(?:or|and|vs\.?)\s+([^?,.;\r\n]{2,56}?)(?:\?|$)/i

const approval: readonly InteractionChoice[] = [
  { id: 'approve', label: 'Approve & proceed', recommended: true },
  { id: 'revise', label: 'Hold — needs adjustment', requireReason: true },
]

/** The first one is recommended, and any that says so of itself. */
function choiceOf(text: string, index: number): InteractionChoice {
  const label = text
    .replace(/\s+/g, ' ')
    .replace(/ ?\(recommended\) ?/gi, ' ')
    .trim()
    .slice(0, longestLabel)
  const isRecommended = index === 0 || /\(recommended\)/i.test(text)
  return { id: `opt_${index + 1}`, label, ...(isRecommended && { recommended: true }) }
}
