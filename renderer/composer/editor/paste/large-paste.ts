/** So many bytes of UTF-8 are too much for a prompt field; they become a file. */
const LARGE_PASTE_BYTES = 32_768

export const isLargePaste = (text: string): boolean =>
  text.length >= LARGE_PASTE_BYTES ||
  (text.length * 3 >= LARGE_PASTE_BYTES && utf8ByteLength(text) >= LARGE_PASTE_BYTES)

export const utf8ByteLength = (text: string): number => new TextEncoder().encode(text).length
