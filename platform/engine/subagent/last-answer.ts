import type { StoredMessage } from '../parts.ts'

/** What a session had to say at the end of its last run: its last text, and the error if it failed. */
export function lastAnswer(transcript: readonly StoredMessage[]): string {
  const end = transcript.findLastIndex((message) => message.type === 'idle')
  const start = transcript.findLastIndex((message, index) => message.type === 'idle' && index < end)
  const texts = transcript
    .slice(start + 1, end)
    .filter((message) => message.type === 'assistant')
    .map(({ content }) => content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join(''))
  const ending = transcript[end]
  const error = ending?.type === 'idle' ? ending.error?.message : undefined
  return [texts.findLast((text) => text.trim()), error].filter(Boolean).join('\n') || '(It ended without an answer.)'
}
