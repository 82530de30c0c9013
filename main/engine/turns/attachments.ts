import type { PromptFile } from '#platform/engine/index.ts'
import type { PromptAttachment } from './prompt.ts'

/** So many of a prompt reach the model. */
export const mostFiles = 6

/** The files of a prompt as the engine takes them. What has no content or no type stays behind. */
export function promptFiles(attachments: readonly PromptAttachment[] = []): PromptFile[] {
  return attachments
    .filter(({ data, mimeType }) => data.trim() && mimeType.trim())
    .slice(0, mostFiles)
    .map(({ data, mimeType, name, inText }, index) => {
      const type = mimeType.trim().toLowerCase()
      const usualName = type === 'application/pdf' ? `document-${index + 1}.pdf` : `image-${index + 1}.png`
      return {
        uri: `data:${type};base64,${normalizeAttachmentBase64(data)}`,
        source: { type: 'inline' },
        name: name?.trim() || usualName,
        ...(inText && { inText }),
      }
    })
}

/** Strict base64 without line breaks, whatever a page or a mail program made of it. */
function normalizeAttachmentBase64(data: string): string {
  const text = data.replace(/^\s*data:[^,]*,/, '').replace(/\s+/g, '')
  return text.padEnd(Math.ceil(text.length / 4) * 4, '=')
}
