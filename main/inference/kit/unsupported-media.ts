import { recordOf, textOf } from '#shared/json/fields.ts'

/** Messages in which every attachment that the model can't take is replaced by a notice. */
export function stripUnsupportedMedia(
  messages: readonly unknown[],
  notice: string,
  allowImages = false,
): readonly unknown[] {
  return messages.map((entry) => {
    const message = recordOf(entry)
    if (!message || !Array.isArray(message.content)) return entry
    const content = message.content.map((part) =>
      isSoundOrFilm(part) || (isImage(part) && !allowImages) ? { type: 'text', text: notice } : part,
    )
    return { ...message, content }
  })
}

const isSoundOrFilm = (part: unknown) => ['audio', 'input_audio', 'video'].includes(textOf(recordOf(part)?.type) ?? '')

function isImage(part: unknown): boolean {
  const { type, image_url } = recordOf(part) ?? {}
  return ['image_url', 'input_image', 'image'].includes(textOf(type) ?? '') || image_url !== undefined
}

/** What the engine writes in place of an image when the model takes none. */
const imageReadError = /ERROR: Cannot read "[^"]*" \(this model does not support image input\)\. Inform the user\./g

/** Tells the person how the model could see the image. */
export function replaceImageReadErrors(messages: readonly unknown[], notice: string): readonly unknown[] {
  const replace = (text: string) => text.replace(imageReadError, `\n${notice}`)
  return messages.map((entry) => {
    const message = recordOf(entry)
    if (message?.role !== 'user') return entry
    const { content } = message
    if (typeof content === 'string') return { ...message, content: replace(content) }
    if (!Array.isArray(content)) return entry
    const parts = content.map((part) => {
      const { type, text } = recordOf(part) ?? {}
      return type === 'text' && typeof text === 'string' ? { ...part, text: replace(text) } : part
    })
    return { ...message, content: parts }
  })
}
