import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { utf8ByteLength } from '../editor/paste/large-paste.ts'

/** A text that is too long for the prompt, as a document that goes with it. */
export const pastedTextFile = (text: string, id: string, others: readonly FileAttachment[]): FileAttachment => ({
  id,
  name: nextPastedTextName(others.map(({ name }) => name)),
  mimeType: 'text/plain',
  sizeBytes: utf8ByteLength(text),
  category: 'pasted-text',
  extractedText: text,
  extractedChars: text.length,
  source: 'pasted-text',
  status: 'ready',
})

export function nextPastedTextName(taken: readonly string[]): string {
  const names = new Set(taken.map((name) => name.toLowerCase()))
  let number = 1
  while (names.has(`pasted-text-${number}.txt`)) number++
  return `pasted-text-${number}.txt`
}
