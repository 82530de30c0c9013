import { sha256Hex } from '#shared/crypto/sha256.ts'
import { listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

const lookedAt = 6
/** Shorter texts are too common to say anything. */
const shortest = 24
const tailLength = 220
const shortestParagraph = 110

/**
 * How much a model's latest thoughts are like its earlier ones: 2 when it turns in circles, 1 when it has come back to
 * something, else 0. Takes the messages of a model request.
 */
export function reasoningRepeatLevel(messages: unknown): 0 | 1 | 2 {
  const thoughts = listOf(messages, recordOf)
    .filter(({ role }) => role === 'assistant')
    .slice(-lookedAt)
    .map((message) => reasoningFingerprints(extractReasoningText(message)))
  const latest = thoughts.pop()
  if (!latest) return 0
  const repeats = thoughts.map((earlier) => !latest.isDisjointFrom(earlier))
  const count = repeats.filter(Boolean).length
  if (count >= 2 || repeats.at(-1)) return 2
  return count === 1 ? 1 : 0
}

function extractReasoningText({ reasoning_content, reasoning, content }: Readonly<Record<string, unknown>>): string {
  for (const text of [reasoning_content, reasoning]) if (trimmedTextOf(text)) return textOf(text) ?? ''
  const parts = listOf(content, recordOf).filter(({ type }) => type === 'reasoning' || type === 'thinking')
  return parts.map((part) => textOf(part.text) ?? textOf(part.reasoning) ?? '').join('\n')
}

/** Of the whole, of its end and of its long paragraphs: thoughts that share one are alike. */
function reasoningFingerprints(text: string): ReadonlySet<string> {
  const whole = plain(text)
  if (whole.length < shortest) return new Set()
  const paragraphs = text.split(/\n\s*\n/).map(plain)
  return new Set([
    hash(whole.slice(0, 1200)),
    ...(whole.length >= tailLength ? [`tail:${hash(whole.slice(-tailLength))}`] : []),
    ...paragraphs
      .filter((paragraph) => paragraph.length >= shortestParagraph)
      .map((paragraph) => `para:${hash(paragraph.slice(0, 400))}`),
  ])
}

/** Numbers differ even when a thought is the same. */
const plain = (text: string) =>
  text
    .toLowerCase()
    .replace(/\b\d+\b/g, '#')
    .replace(/\s+/g, ' ')
    .trim()
const hash = (text: string) => sha256Hex(text).slice(0, 16)
