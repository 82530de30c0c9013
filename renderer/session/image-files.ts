import type { ImageMimeType } from '#shared/contracts/composer-payload.ts'
import { isSupportedImageType } from '../base/images.ts'

/** What the page takes for an image file, and how large images may be that go with a prompt. */

export const MOST_IMAGE_FILE_BYTES = 20 * 1024 * 1024
/** No image that goes along is longer, as base64. */
export const MOST_IMAGE_CHARS = 524_288
/** An image within both limits is sent as it is; a larger one is drawn anew as JPEG. */
export const MOST_INLINE_IMAGE_CHARS = 180_000
export const LONGEST_INLINE_IMAGE_SIDE = 1280
/** Of the small picture that stands for a larger image in lists. */
export const MOST_PREVIEW_CHARS = 24_000
export const LONGEST_PREVIEW_SIDE = 320

type NamedFile = Pick<File, 'type' | 'name'>

/** Also true for images that have to be drawn anew before they can be sent. Some systems tell no type. */
export const isImageFile = ({ type, name }: NamedFile): boolean =>
  type.toLowerCase().startsWith('image/') || /\.(?:png|jpe?g|webp|gif|hei[cf]|bmp|avif)$/i.test(name)

/** The type under which a file can be sent as it is, or null. */
export function imageMimeTypeForFile({ type, name }: NamedFile): ImageMimeType | null {
  const ending = /\.(png|jpe?g|webp|gif)$/i.exec(name)?.[1]?.toLowerCase() ?? ''
  const types = [type.trim().toLowerCase(), `image/${ending}`].map((told) => told.replace(/^image\/jpg$/, 'image/jpeg'))
  return types.find(isSupportedImageType) ?? null
}
