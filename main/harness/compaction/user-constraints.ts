import { isCompactedContextText } from '../core/checkpoint.ts'
import type { PlainMessage } from '../core/messages.ts'
import { endsOfPrompt } from '../core/truncate-middle.ts'
import { constraintsFromCompactedText } from './earlier-summary.ts'
import { typedPrompt } from './typed-prompt.ts'

const mostConstraints = 12
const [shortest, longest] = [6, 360]

/**
 * Rules that the person has given, in their own words and order: those that are pinned already, then those of the messages,
 * which may be summaries of earlier ones. When they are too many, the newest that surely are rules stay.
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
      if (rule.length < shortest || rule.length > longest) continue
      const known = found.get(key) ?? rule
      found.delete(key) // said again, it is new again
      found.set(key, known)
    }
  }
  offer(pinned)
  for (const { role, text } of messages) {
    if (role !== 'user') continue
    offer(isCompactedContextText(text) ? constraintsFromCompactedText(text) : rulesIn(endsOfPrompt(typedPrompt(text))))
  }
  const rules = [...found.values()]
  const leastSure = [...rules.filter((rule) => !isSurelyRule(rule)), ...rules.filter(isSurelyRule)]
  const surplus = new Set(leastSure.slice(0, Math.max(0, rules.length - mostConstraints)))
  return rules.filter((rule) => !surplus.has(rule))
}

const rulesIn = (text: string): readonly string[] =>
  text
    .split(/\n+|(?<=[.!?;])\s+/)
    .map((sentence) => sentence.trim().replace(/^[-*•]\s*/, ''))
    .filter((sentence) => forbids.test(sentence) && !isSmallTalk(sentence))

const forbiddenThings =
  'commits?|push(?:es)?|deletes?|deletion|rm|reset|stash|force|network|secrets?|credentials?|keys?|tokens?|prod(?:uction)?'
const phrases = [
  `never|do not|don['’]t|must not|shall not|forbidden|prohibited|strictly|read-only|non-destructive`,
  'only (?:edit|touch|modify|read|run|allow|work in|use)|stay (?:inside|within)|confined? to',
  `no (?:git )?(?:${forbiddenThings})`,
]
const anyOf = (before: string, words: readonly string[]) =>
  new RegExp(`${before}\\b(?:${words.join('|')})\\b`.replaceAll(' ', '\\s+'), 'i')
const forbids = anyOf('', phrases)

/** It tells the agent what to do, and doesn't only mention it. */
const isSurelyRule = (sentence: string) => commands.test(sentence)
const commands = anyOf(
  `^(?:(?:please|but|and|also|so|important|note|rule|always|you|must|should|may|in \\S+|for \\S+)[,:]? )*`,
  phrases,
)

/** "I don't know", "it never worked", "don't worry": of what is, not of what the agent may do. */
const isSmallTalk = (sentence: string) => !forbids.test(sentence.replace(statements, ''))
const statements =
  /\b(?:i|they|it|he|she|this|that|these|those|there|which|who)\s+(?:(?:really|just|still|also|usually)\s+)?(?:never|do not|don['’]t)\b(?!\s+(?:want|allow|permit|let)\b)|\b(?:do not|don['’]t)\s+(?:worry|mind|know|think|care|bother|see|get me wrong|you)\b|\bnever\s?mind\b/gi
