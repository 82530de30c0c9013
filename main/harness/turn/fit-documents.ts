import type { ModelMessage, ModelPart } from '#platform/engine/index.ts'
import { beginningWithin, documentTokens, shareRoom } from '#shared/text/document-room.ts'
import { documentsIn, TRUNCATED_DOCUMENT } from '#shared/text/prompt-context.ts'

/**
 * A message with as much of its documents as a model has room for, in tokens. The transcript keeps all of them, for a larger
 * model. Each message is cut by itself, so it reads the same in every later request. What fits comes back as the same object,
 * by which its size is remembered.
 */
export function fitDocuments(message: ModelMessage, room: number): ModelMessage {
  const { content, role } = message
  if (role !== 'user') return message
  if (typeof content === 'string') {
    const text = fitText(content, room)
    return text === content ? message : { ...message, content: text }
  }
  const parts = content.map((part): ModelPart => {
    const text = part.type === 'text' ? fitText(part.text, room) : ''
    return part.type === 'text' && text !== part.text ? { ...part, text } : part
  })
  return parts.every((part, index) => part === content[index]) ? message : { ...message, content: parts }
}

/** The prompt of a person has one text. */
function fitText(prompt: string, room: number): string {
  // No text takes more tokens than it has characters.
  if (prompt.length <= room) return prompt
  const places = documentsIn(prompt)
  const texts = places.map(({ end, start }) => prompt.slice(start, end))
  const sizes = texts.map(documentTokens)
  const shares = shareRoom(sizes, room)
  let fitting = ''
  let done = 0
  for (const [index, { end, start }] of places.entries()) {
    if (shares[index] === sizes[index]) continue
    const mark = prompt.startsWith(truncated, end) ? '' : truncated
    fitting += prompt.slice(done, start) + beginningWithin(texts[index]!, shares[index]!).trimEnd() + mark
    done = end
  }
  return fitting + prompt.slice(done)
}

const truncated = `\n${TRUNCATED_DOCUMENT}`
