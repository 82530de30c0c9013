import { isCompactedContextText } from '../core/checkpoint.ts'
import type { PlainMessage } from '../core/messages.ts'
import { constraintsFromCompactedText } from './earlier-summary.ts'
import { typedPrompt } from './typed-prompt.ts'

const mostConstraints = 12
const [shortest, longest] = [6, 360]

/**
 * Rules that the person has given, in their own words: those that are pinned already, then those of the messages, which
 * may be summaries of earlier ones.
 */
export function extractUserSecurityConstraints(
  messages: readonly PlainMessage[],
  pinned: readonly string[] = [],
): readonly string[] {
  const found = new Map<string, string>()
  const offer = (lines: readonly string[]) => {
    for (const line of lines) {
      const rule = line.replace(/\s+/g, ' ').trim()
      const key = rule.toLowerCase()
      if (found.size >= mostConstraints) return
      if (rule.length >= shortest && rule.length <= longest && !found.has(key)) found.set(key, rule)
    }
  }
  offer(pinned)
  for (const { role, text } of messages) {
    if (role !== 'user') continue
    offer(isCompactedContextText(text) ? constraintsFromCompactedText(text) : rulesIn(typedPrompt(text)))
  }
  return [...found.values()]
}

const rulesIn = (text: string): readonly string[] =>
  text
    .split(/\n+|(?<=[.!?;])\s+/)
    .map((sentence) => sentence.trim().replace(/^[-*•]\s*/, ''))
    .filter((sentence) => forbids.test(sentence))

const forbiddenThings =
  'commits?|push(?:es)?|deletes?|deletion|rm|reset|stash|force|network|secrets?|credentials?|keys?|tokens?|prod(?:uction)?'
const phrases = [
  `never|do not|don['’]t|must not|shall not|forbidden|prohibited|strictly|read-only|non-destructive`,
  'only (?:edit|touch|modify|read|run|allow|work in|use)|stay (?:inside|within)|confined? to',
  `no (?:git )?(?:${forbiddenThings})`,
]
const forbids = new RegExp(`\\b(?:${phrases.join('|')})\\b`.replaceAll(' ', '\\s+'), 'i')
