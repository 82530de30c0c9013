import { isUtf8 } from 'node:buffer'

/** How a text file is written, as `TextDecoder` calls it. */
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252'

/** From so much of a file its encoding is told. The first letter beyond ASCII may come late. */
export const examinedBytes = 10 * 1024 * 1024
/** Where a zero tells that a file is no text. */
const beginning = 4096

/**
 * How the text that begins with these bytes is written. "utf-8" also stands for what is no text: a decoder that is
 * `fatal` refuses that.
 */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  const examined = bytes.subarray(0, examinedBytes)
  return markedEncoding(bytes) ?? (isUtf8(examined) || !isMisread(examined) ? 'utf-8' : 'windows-1252')
}

/** The text of a file, byte-order mark included. What can't be read stands there as "�". */
export const decode = (bytes: Uint8Array, options?: { readonly stream?: boolean }): string =>
  new TextDecoder(encodingOf(bytes), { ignoreBOM: true }).decode(bytes, options)

/** Whether a file that begins with these bytes is no text. UTF-16 is full of zeros, too. */
export const isBinary = (bytes: Uint8Array): boolean =>
  !markedEncoding(bytes) && bytes.subarray(0, beginning).includes(0)

/** Some programs of Windows write UTF-16, and say so in the first two bytes. */
function markedEncoding([first, second]: Uint8Array): TextEncoding | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  if (first === 0xfe && second === 0xff) return 'utf-16be'
  return undefined
}

/** Old letters have no character beyond ASCII that isn't broken when they are read as UTF-8, and no zeros. */
function isMisread(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes)
  return text.includes('\uFFFD') && !/[\0\u0080-\uFFFC]/.test(text)
}

/** The bytes of a text. Fails when the encoding lacks a character of it. */
export function encode(text: string, encoding: TextEncoding): Uint8Array {
  if (encoding === 'utf-8') return Buffer.from(text)
  if (encoding === 'windows-1252') return encodeOld(text)
  // Without its mark nobody would know it again.
  const bytes = Buffer.from(text.startsWith('\uFEFF') ? text : `\uFEFF${text}`, 'utf16le')
  return encoding === 'utf-16be' ? bytes.swap16() : bytes
}

function encodeOld(text: string): Uint8Array {
  const bytes = Buffer.from(text, 'latin1')
  for (const { 0: character, index } of text.matchAll(unlikeLatin1)) {
    const byte = oldCharacters.indexOf(character)
    if (byte < 0) {
      throw new Error(`The file's old encoding, windows-1252, has no "${character}". Convert the file to UTF-8 first.`)
    }
    bytes[index] = byte
  }
  return bytes
}

/** Node's "latin1" has no "€" and no quotation marks. */
const unlikeLatin1 = /[^\0-\x7F\xA0-\xFF]/gu

/** Each at the place of its byte. */
const oldCharacters = new TextDecoder('windows-1252').decode(Uint8Array.from({ length: 256 }, (_, byte) => byte))
