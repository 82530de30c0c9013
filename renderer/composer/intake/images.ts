/*
 * Turns image files into base64 attachments, or into a text that says why one is refused.
 * `readFiles` is handed the reader for a single file, which checks name and size before it decodes
 * anything. Small files in a readable format are kept byte for byte; others are drawn as JPEG, at
 * lower qualities first and then with shorter sides. Where the browser can't decode a file but its
 * type is known, its bytes go in as they are, without measures or a preview.
 */
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { base64Encode } from '#shared/text/base64.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import {
  imageMimeTypeForFile,
  isImageFile,
  LONGEST_INLINE_IMAGE_SIDE,
  LONGEST_PREVIEW_SIDE,
  MOST_IMAGE_CHARS,
  MOST_IMAGE_FILE_BYTES,
  MOST_INLINE_IMAGE_CHARS,
  MOST_PREVIEW_CHARS,
} from '../../session/image-files.ts'
import { type Intake, readFiles } from './read-files.ts'

/** Makes images of a prompt out of files: small enough to be sent, and with a preview for lists. */
export const intakeImageFiles = (files: readonly File[], existingCount: number): Promise<Intake<ImageAttachment>> =>
  readFiles(files, { existingCount, most: MOST_IMAGES, what: 'images' }, readImageAttachment)

async function readImageAttachment(file: File): Promise<ImageAttachment | string> {
  const { name, size } = file
  if (!isImageFile(file)) return `Unsupported file "${name}". Choose a PNG, JPEG, WebP, or GIF image.`
  if (size > MOST_IMAGE_FILE_BYTES) return `"${name}" is over the 20 MB upload limit.`
  if (size === 0) return `"${name}" is empty.`
  const image = await decodeImage(file)
  const mimeType = imageMimeTypeForFile(file)
  if (!image) {
    if (!mimeType) return `Could not decode "${name}". Try PNG, JPEG, WebP, or GIF.`
    const data = await base64Of(file)
    if (data.length > MOST_IMAGE_CHARS) return `"${name}" is too large to attach.`
    return { id: crypto.randomUUID(), name: name || 'image', mimeType, data, sizeBytes: size }
  }
  const { naturalWidth: width, naturalHeight: height } = image

  // Base64 makes four characters of three bytes, so 3000 bytes give 4000. Reckoning this from the
  // size, padding aside, spares encoding a file that will be redrawn anyway.
  const isSmall = (size / 3) * 4 <= MOST_INLINE_IMAGE_CHARS && Math.max(width, height) <= LONGEST_INLINE_IMAGE_SIDE
  // Few servers on people's own computers read WebP.
  const isReadable = mimeType && mimeType !== 'image/webp'
  // Measures and size are those of what is sent: after a redraw they describe the JPEG, not the
  // file.
  const stored =
    isReadable && isSmall
      ? { mimeType, data: await base64Of(file), width, height, sizeBytes: size }
      : await drawJpeg(image, smallerImages, MOST_INLINE_IMAGE_CHARS)
  // Drawn from the decoded image and not from the stored JPEG, so that it doesn't lose quality
  // twice. Short data has no preview, and the field is then absent.
  const preview =
    stored.data.length > MOST_PREVIEW_CHARS ? await drawJpeg(image, smallerPreviews, MOST_PREVIEW_CHARS) : null
  return { id: crypto.randomUUID(), name: name || 'image', ...stored, ...(preview && { previewData: preview.data }) }
}

/** Null when the browser can't read it. */
async function decodeImage(file: File): Promise<HTMLImageElement | null> {
  const image = new Image()
  image.src = URL.createObjectURL(file)
  try {
    await image.decode()
    // `drawScaled` divides by the longer side, so an image without measures counts as unreadable.
    return image.naturalWidth > 0 && image.naturalHeight > 0 ? image : null
  } catch {
    return null
  } finally {
    // This runs after decoding, however it ended. Earlier, the image might not have loaded;
    // without it, the page would go on holding the file.
    URL.revokeObjectURL(image.src)
  }
}

/** What to draw an image as until it is small enough: its longest side, how finely, and what will do there at the end. */
type Attempts = readonly (readonly [longestSide: number, qualities: readonly number[], mostChars?: number])[]

/**
 * At 960, three qualities are tried against the caller's limit. If the one at 0.42 is still too
 * long for it but within `MOST_IMAGE_CHARS`, it is taken and 720 is never drawn. In the worst case
 * there are nine encodings.
 */
const smallerImages: Attempts = [
  [LONGEST_INLINE_IMAGE_SIDE, [0.84, 0.72, 0.6, 0.48]],
  [960, [0.68, 0.54, 0.42], MOST_IMAGE_CHARS],
  [720, [0.55, 0.4]],
]
const smallerPreviews: Attempts = [[LONGEST_PREVIEW_SIDE, [0.68, 0.52, 0.4]]]

/** The first attempt whose base64 text has at most so many characters, or the last. */
async function drawJpeg(image: HTMLImageElement, attempts: Attempts, mostChars: number) {
  // The `!` below rely on there being at least one attempt, with at least one quality in it.
  let jpeg: Awaited<ReturnType<typeof encodeJpeg>>
  for (const [longestSide, qualities, mostAtLast = mostChars] of attempts) {
    const canvas = drawScaled(image, longestSide)
    for (const quality of qualities) {
      jpeg = await encodeJpeg(canvas, quality)
      if (jpeg.data.length <= mostChars) return jpeg
    }
    // A row without its own limit repeats the check that has just failed, so the next side is
    // tried.
    if (jpeg!.data.length <= mostAtLast) return jpeg!
  }
  return jpeg!
}

async function encodeJpeg(canvas: OffscreenCanvas, quality: number) {
  const { width, height } = canvas
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality })
  return { mimeType: 'image/jpeg' as const, data: await base64Of(blob), width, height, sizeBytes: blob.size }
}

function drawScaled(image: HTMLImageElement, longestSide: number): OffscreenCanvas {
  const { naturalWidth, naturalHeight } = image
  // For 2000 × 1500 and a side of 960 the scale is 0.48, which gives 960 × 720. The 1 keeps small
  // images from being enlarged.
  const scale = Math.min(1, longestSide / Math.max(naturalWidth, naturalHeight))
  // A side may round to nothing: 3000 × 1 at 720 would have a height of 0, and an empty canvas
  // can't be encoded.
  const width = Math.max(1, Math.round(naturalWidth * scale))
  const height = Math.max(1, Math.round(naturalHeight * scale))
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  // JPEG has no transparency: without a ground, it would be black.
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, 0, 0, width, height)
  return canvas
}

const base64Of = async (blob: Blob) => base64Encode(new Uint8Array(await blob.arrayBuffer()))
