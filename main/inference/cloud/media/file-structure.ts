/**
 * Looks whether a media file is whole, as far as that is quick to see: a model refuses a whole request for one broken
 * image. Every check gives what is wrong, or null.
 */

const largestSide = 32_768
/**
 * Both ends are checked: a side of 0 is refused, 32768 passes and 32769 doesn't. JPEG and GIF can
 * state sides up to 65535 in their two bytes, so a well-formed header can still fail here.
 */
const isSide = (pixels: number) => pixels > 0 && pixels <= largestSide

const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const jpegSignature = Buffer.from([0xff, 0xd8, 0xff])
const jpegEnd = Buffer.from([0xff, 0xd9])

export type CheckedMime = 'image/png' | 'image/jpeg' | 'image/webp' | 'image/gif' | 'application/pdf'

/** What a file is by its content. */
export function sniffMediaMime(bytes: Buffer): CheckedMime | null {
  // The image formats are told by their first few bytes. PDF comes last because its mark may stand
  // anywhere in the first 1024 bytes, so an image that happens to hold that text is still taken
  // for an image.
  if (startsWith(bytes, pngSignature)) return 'image/png'
  if (startsWith(bytes, jpegSignature)) return 'image/jpeg'
  if (hasWebpHeader(bytes)) return 'image/webp'
  if (hasGifHeader(bytes)) return 'image/gif'
  return hasPdfHeader(bytes) ? 'application/pdf' : null
}

/**
 * Own keys alone count, so a declared type such as "constructor" isn't taken for a checked one, as
 * it would be with the in operator.
 */
export const isCheckedMime = (mime: string): mime is CheckedMime => Object.hasOwn(findFault, mime)

/**
 * The record must have a key for every CheckedMime, so a type added to the union doesn't compile
 * until it has a check here.
 */
export const findFault: Readonly<Record<CheckedMime, (bytes: Buffer) => string | null>> = {
  'image/jpeg': validateJpegBytes,
  'image/png': validatePngBytes,
  'image/webp': validateWebpBytes,
  'image/gif': validateGifBytes,
  'application/pdf': validatePdfBytes,
}

/** The picture itself, which follows its first scan marker, isn't read. */
function validateJpegBytes(bytes: Buffer): string | null {
  if (bytes.length < 16 || !startsWith(bytes, jpegSignature)) return 'invalid JPEG header'
  let hasFrame = false
  // Starts behind the two bytes FF D8. The third byte of the signature is the FF that opens the
  // first marker.
  let at = 2
  while (at < bytes.length) {
    if (bytes[at] !== 0xff) return 'corrupted JPEG marker stream'
    // A marker may have several FF bytes before it as filling. At the end of the file the read
    // gives undefined, which ends this loop and is caught below.
    while (bytes[at] === 0xff) at++
    const marker = bytes[at++]
    if (marker === undefined) return 'truncated JPEG marker'
    if (marker === 0xd9) return 'incomplete JPEG frame before EOI'
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue // these have no content
    if (at + 2 > bytes.length) return 'truncated JPEG segment length'
    // The length counts its own two bytes but not the marker. That's why less than 2 is
    // impossible, and why adding it to the position lands on the next marker.
    const length = bytes.readUInt16BE(at)
    if (length < 2 || at + length > bytes.length) return 'truncated JPEG segment'
    if (isFrameMarker(marker)) {
      // Eight bytes are the length (2), the precision (1), the height (2), the width (2) and the
      // number of components (1). The height comes before the width.
      if (length < 8) return 'malformed JPEG SOF segment'
      const [height, width] = [bytes.readUInt16BE(at + 3), bytes.readUInt16BE(at + 5)]
      if (!isSide(width) || !isSide(height)) return 'invalid JPEG dimensions'
      hasFrame = true
    }
    at += length
    if (marker !== 0xda) continue
    // Behind the scan's header an end marker must follow somewhere. One inside an earlier segment,
    // such as that of an embedded preview, lies before this position and doesn't count. Bytes
    // after the end marker do no harm.
    if (bytes.lastIndexOf(jpegEnd) < at) break
    return hasFrame ? null : 'JPEG missing SOF frame header'
  }
  return 'truncated JPEG (missing EOI marker)'
}

/** C4, C8 and CC stand among them and are something else. */
const isFrameMarker = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

function validatePngBytes(bytes: Buffer): string | null {
  // The signature takes 8 bytes and the IHDR chunk 25: length, type, 13 bytes of data and a
  // checksum.
  if (bytes.length < 33) return 'truncated PNG'
  if (!startsWith(bytes, pngSignature)) return 'invalid PNG signature'
  let hasImage = false
  // A chunk takes 12 bytes besides its data, so fewer than 12 left over end the loop. Checksums
  // aren't compared.
  for (let at = 8; at + 12 <= bytes.length; ) {
    const length = bytes.readUInt32BE(at)
    const type = textAt(bytes, at + 4, 4)
    if (!/^[A-Za-z]{4}$/.test(type)) return 'corrupted PNG chunk type'
    if (at + 12 + length > bytes.length) return `truncated PNG ${type} chunk`
    if (at === 8) {
      if (type !== 'IHDR' || length !== 13) return 'malformed PNG IHDR chunk'
      if (!isSide(bytes.readUInt32BE(at + 8)) || !isSide(bytes.readUInt32BE(at + 12))) return 'invalid PNG dimensions'
    }
    if (type === 'IEND' && length !== 0) return 'malformed PNG IEND chunk'
    // What follows IEND isn't looked at.
    if (type === 'IEND') return hasImage ? null : 'PNG missing IDAT image data'
    hasImage ||= type === 'IDAT'
    at += 12 + length
  }
  return hasImage ? 'truncated PNG (missing IEND chunk)' : 'PNG missing IDAT image data'
}

function validateWebpBytes(bytes: Buffer): string | null {
  if (bytes.length < 20) return 'truncated WebP'
  if (!hasWebpHeader(bytes)) return 'invalid WebP header'
  const size = bytes.readUInt32LE(4)
  // The RIFF size leaves out the first 8 bytes of the file. It must cover at least the word WEBP
  // and the 8 bytes of a chunk's header, which makes 12.
  if (size < 12 || size + 8 > bytes.length) return 'truncated WebP RIFF payload'
  const chunk = textAt(bytes, 12, 4)
  if (!['VP8 ', 'VP8L', 'VP8X'].includes(chunk)) return `unsupported WebP chunk ${chunk}`
  const chunkSize = bytes.readUInt32LE(16)
  return chunkSize === 0 || 20 + chunkSize > bytes.length ? 'truncated WebP frame chunk' : null
}

function validateGifBytes(bytes: Buffer): string | null {
  if (bytes.length < 14) return 'truncated GIF'
  if (!hasGifHeader(bytes)) return 'invalid GIF header'
  if (!isSide(bytes.readUInt16LE(6)) || !isSide(bytes.readUInt16LE(8))) return 'invalid GIF dimensions'
  // Zero bytes behind the trailer are passed over, as some files are padded with them.
  const last = bytes.findLastIndex((byte) => byte !== 0)
  return bytes[last] === 0x3b ? null : 'truncated GIF (missing trailer)'
}

function validatePdfBytes(bytes: Buffer): string | null {
  if (bytes.length < 20) return 'truncated PDF'
  if (!hasPdfHeader(bytes)) return 'invalid PDF header'
  return bytes.subarray(-2048).includes('%%EOF') ? null : 'truncated PDF (missing %%EOF)'
}

const hasWebpHeader = (bytes: Buffer) => textAt(bytes, 0, 4) === 'RIFF' && textAt(bytes, 8, 4) === 'WEBP'
const hasGifHeader = (bytes: Buffer) => /^GIF8[79]a/.test(textAt(bytes, 0, 6))
const hasPdfHeader = (bytes: Buffer) => bytes.subarray(0, 1024).includes('%PDF-')
const startsWith = (bytes: Buffer, signature: Buffer) => bytes.subarray(0, signature.length).equals(signature)
/**
 * Latin-1 gives one character for each byte, whatever the byte is. A range beyond the end gives a
 * shorter text, which then matches no header.
 */
const textAt = (bytes: Buffer, start: number, length: number) => bytes.toString('latin1', start, start + length)
