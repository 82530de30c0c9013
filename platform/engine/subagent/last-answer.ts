import type { StoredMessage } from '../parts.ts'

/** What a session had to say at the end of its last run: its last text, and the error if it failed. */
export function lastAnswer(transcript: readonly StoredMessage[]): string {
  const ended = transcript.findLastIndex((message) => message.type === 'idle')
  const start = transcript.findLastIndex((message, index) => message.type === 'idle' && index < ended)
  const answers = transcript.slice(start + 1, ended).filter((message) => message.type === 'assistant')
  const texts = answers.map(({ content }) =>
    content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join(''),
  )
  const text = texts.findLast((text) => text.trim()) ?? ''
  return [text, answers.at(-1)?.error?.message].filter(Boolean).join('\n') || '(It ended without an answer.)'
}
