import { type ImageAttachment, ImageMimeType } from '#shared/contracts/composer-payload.ts'
import { type JsonRecord, numberOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** Images that go with prompts: which ones are fit to be stored and shown, and how the cloud keeps them. */

export const MOST_IMAGES = 4
const LONGEST_DATA = 512 * 1024
const LONGEST_PREVIEW = 64 * 1024
const LONGEST_NAME = 120
const LONGEST_ID = 64
/** Of the JSON text that holds a prompt's images in the cloud. */
const CLOUD_BUDGET_CHARS = 100_000
/** The cloud keeps them as the call of a tool with this name. */
export const IMAGES_TOOL = 'attachments'

const imageTypes: readonly string[] = ImageMimeType.literals

export const isSupportedImageType = (type: string): type is ImageMimeType => imageTypes.includes(type)

/** The images in what a composer, a stored event or the network has given; what is no usable image is left out. */
export function normalizeImageAttachments(value: unknown, limit = MOST_IMAGES): readonly ImageAttachment[] {
  const kept: ImageAttachment[] = []
  for (const entry of Array.isArray(value) ? value : []) {
    if (kept.length >= limit) break
    const image = readImage(recordOf(entry) ?? {}, kept.length + 1)
    if (image) kept.push(image)
  }
  return kept
}

function readImage(told: JsonRecord, place: number): ImageAttachment | null {
  const type = (textOf(told.mimeType) ?? textOf(told.mime_type) ?? '').trim().toLowerCase()
  const mimeType = type === 'image/jpg' ? 'image/jpeg' : type
  const data = stripDataUrlPrefix(textOf(told.data) ?? '')
  if (!isSupportedImageType(mimeType) || !isBase64Payload(data)) return null
  const previewData = stripDataUrlPrefix(textOf(told.previewData) ?? '')
  return {
    id: trimmedTextOf(told.id)?.slice(0, LONGEST_ID) ?? `att-${place}`,
    name: trimmedTextOf(told.name)?.slice(0, LONGEST_NAME) ?? `image-${place}`,
    mimeType,
    data,
    ...(isBase64Payload(previewData, LONGEST_PREVIEW) && { previewData }),
    ...measure('width', told.width),
    ...measure('height', told.height),
    ...measure('sizeBytes', told.sizeBytes),
  }
}

function measure(name: 'width' | 'height' | 'sizeBytes', value: unknown) {
  const size = numberOf(value) ?? 0
  return size > 0 ? { [name]: Math.round(size) } : {}
}

/** The base64 text of a data URL, or of what is only that. */
export const stripDataUrlPrefix = (data: string): string => data.trim().replace(/^data:[^,]*,\s*/, '')

export const isBase64Payload = (data: string, longest = LONGEST_DATA): boolean =>
  data.length <= longest && /^[\w+/=-]+$/.test(data)

export const imageDataUrl = ({ mimeType, data }: ImageAttachment): string => dataUrl(mimeType, data)

/** The address of a small picture for lists, or of the image itself. */
export const previewDataUrl = (image: ImageAttachment): string =>
  image.previewData ? dataUrl('image/jpeg', image.previewData) : imageDataUrl(image)

/** Browsers don't know the letters that base64 has in addresses. */
const dataUrl = (type: string, data: string) => `data:${type};base64,${data.replaceAll('-', '+').replaceAll('_', '/')}`

/** The images as the cloud keeps them: small, and as many as the budget holds. */
export function toWireImageAttachments(
  images: readonly ImageAttachment[],
  budget = CLOUD_BUDGET_CHARS,
): readonly ImageAttachment[] {
  const kept: ImageAttachment[] = []
  for (const { previewData, ...image } of images) {
    kept.push(previewData ? { ...image, data: previewData, mimeType: 'image/jpeg' } : image)
    if (toolArgs(kept).length > budget) kept.pop()
  }
  return kept
}

const toolArgs = (attachments: readonly ImageAttachment[]) => JSON.stringify({ attachments })

/** Null when there is nothing to keep. */
export function encodeAttachmentsToolArgs(images: readonly ImageAttachment[]): string | null {
  const attachments = toWireImageAttachments(images)
  return attachments.length > 0 ? toolArgs(attachments) : null
}

/** Empty for the call of any other tool. */
export function decodeAttachmentsToolArgs(tool: string, args: string): readonly ImageAttachment[] {
  return tool === IMAGES_TOOL ? normalizeImageAttachments(parseRecord(args)?.attachments) : []
}
