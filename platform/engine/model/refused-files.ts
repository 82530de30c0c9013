import type { EngineSessionMessage, ResultPart } from '../contract/records.ts'
import type { StoredMessage, StoredPart } from '../parts.ts'

const refusingStatus: ReadonlySet<number | undefined> = new Set([400, 413, 415, 422])
const ofFiles = /image|\bpdfs?\b|\bdocuments?\b|payload size|too large/i
const ofLength = /context|token/i

/**
 * Whether it's an answer that a provider has refused for the files in the request: they are too large together, or it can't
 * read one. It would refuse every later request with them, too.
 */
function refusesFiles(message: StoredMessage | EngineSessionMessage | undefined): boolean {
  const error = message?.type === 'assistant' ? message.error : undefined
  if (!error || !refusingStatus.has(error.status) || ofLength.test(error.message)) return false
  return error.status === 413 || ofFiles.test(error.message)
}

/** Where in a transcript files were refused last, or -1. A model sees no file that stands before it. */
export const lastRefusal = (transcript: readonly (StoredMessage | EngineSessionMessage)[]): number =>
  transcript.findLastIndex(refusesFiles)

/** Whether the request that ended with the last of these messages can go out again, without its files. */
export function canDoWithoutFiles(messages: readonly StoredMessage[]): boolean {
  const before = messages.slice(0, -1)
  return refusesFiles(messages.at(-1)) && before.slice(lastRefusal(before) + 1).some(hasFiles)
}

const hasFiles = (message: StoredMessage): boolean =>
  message.type === 'user'
    ? Boolean(message.files?.length)
    : message.type === 'assistant' && message.content.some((part) => resultOf(part).some(({ type }) => type === 'file'))

/** A note takes the place of each file, so that the model neither misses it nor makes up what it shows. */
export function withoutFiles(message: StoredMessage): StoredMessage {
  if (!hasFiles(message)) return message
  if (message.type === 'user') {
    const notes = message.files?.flatMap(({ inText, name }) => (inText ? [] : noteOn(name))) ?? []
    return { ...message, text: [message.text, ...notes].filter(Boolean).join('\n\n'), files: [] }
  }
  if (message.type !== 'assistant') return message
  return { ...message, content: message.content.map(withNotes) }
}

function withNotes(part: StoredPart): StoredPart {
  if (part.type !== 'tool' || !('content' in part.state)) return part
  const content = resultOf(part).map((one) =>
    one.type === 'file' ? { type: 'text' as const, text: noteOn(one.name) } : one,
  )
  return { ...part, state: { ...part.state, content } }
}

const resultOf = (part: StoredPart): readonly ResultPart[] =>
  part.type === 'tool' && 'content' in part.state ? (part.state.content ?? []) : []

const noteOn = (name: string) =>
  `["${name}" isn't shown any more: the provider has refused a request with it. Look at fewer files at a time, or at smaller copies.]`
