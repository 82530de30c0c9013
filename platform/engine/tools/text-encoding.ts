import { isAscii, isUtf8 } from 'node:buffer'
import { guessEncoding, hasPairs, type OldEncoding, oldEncodings, type TextEncoding } from './guess-encoding.ts'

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
  if (!isUtf8(examined)) return guessEncoding(examined)
  return isAscii(examined) ? declaredEncoding(examined) : 'utf-8'
}

/** As which a browser reads a page, also one that has no letter beyond ASCII yet. */
export function declaredEncoding(text: Uint8Array): TextEncoding {
  const start = Buffer.from(text.subarray(0, 1024)).toString('latin1')
  const [, label = ''] = /^\s*<.*?(?:charset|encoding)=["']?([\w-]+)/is.exec(start) ?? []
  try {
    const { encoding } = new TextDecoder(label)
    return oldEncodings.find((known) => known === encoding) ?? 'utf-8'
  } catch {
    return 'utf-8' // none, or one that nobody knows
  }
}

/** The text of a file, byte-order mark included. What can't be read stands there as "�". */
export const decode = (bytes: Uint8Array, options?: { readonly stream?: boolean }): string =>
  new TextDecoder(encodingOf(bytes), { ignoreBOM: true }).decode(bytes, options)

/** The same for whoever doesn't write it back: without the mark, which isn't to be seen. */
export const decodeToRead = (bytes: Uint8Array): string => new TextDecoder(encodingOf(bytes)).decode(bytes)

/** Whether a file that begins with these bytes is no text. UTF-16 is full of zeros, too. */
export const isBinary = (bytes: Uint8Array): boolean =>
  bytes.subarray(0, beginning).includes(0) && !encodingOf(bytes).startsWith('utf-16')

/** The bytes of a text. Fails when the encoding lacks a character of it. */
export function encode(text: string, encoding: TextEncoding): Uint8Array {
  if (encoding === 'utf-8') return Buffer.from(text.startsWith('{\\rtf') ? inRichText(text) : text)
  if (encoding !== 'utf-16le' && encoding !== 'utf-16be') return encodeOld(text, encoding)
  // Without its mark nobody would know it again.
  const bytes = Buffer.from(text.startsWith('\uFEFF') ? text : `\uFEFF${text}`, 'utf16le')
  return encoding === 'utf-16be' ? bytes.swap16() : bytes
}

/** Word processors read rich text letter by letter in an old encoding, and show "Å¼" for what stands there as "ż". */
const inRichText = (text: string) =>
  text.replace(/[^\0-\x7F]/g, (unit) => `{\\uc0\\u${new Int16Array([unit.charCodeAt(0)])[0]}}`)

function encodeOld(text: string, encoding: OldEncoding): Uint8Array {
  const bytes = text.replace(/[^\0-\x7F]/gu, (character) => {
    const code = codeOf(character, encoding)
    if (code) return code
    // Few letters tell old encodings apart, and who converts from a wrong one spoils the text.
    throw new Error(
      `The file's old encoding, perhaps ${encoding}, has no "${character}". Find out which it is, and convert the file to UTF-8 first.`,
    )
  })
  return Buffer.from(bytes, 'latin1')
}

const firstEasternSign = '\u2E80'

/** How old files may hold a character beyond ASCII: one or two bytes, as "latin1". */
export const oldCodesOf = (character: string): readonly string[] =>
  oldEncodings
    .filter((encoding) => hasPairs(encoding) === character >= firstEasternSign)
    .flatMap((encoding) => codeOf(character, encoding) ?? [])

function codeOf(character: string, encoding: OldEncoding): string | undefined {
  const place = placesIn(encoding)[character.codePointAt(0)!]
  return place ? codeAt(place, encoding) : undefined
}

const knownPlaces = new Map<OldEncoding, Uint16Array>()
/** Behind the last character that an old encoding has. */
const charactersEnd = 0x30000

/** Nothing in Node writes old encodings. So what it reads for each code is turned round: by character, the place of its code. */
function placesIn(encoding: OldEncoding): Uint16Array {
  const known = knownPlaces.get(encoding)
  if (known) return known
  const codes = high.map((first) => first + secondsIn(encoding).join(`\n${first}`)).join('\n')
  const read = new TextDecoder(encoding).decode(Buffer.from(`\n${codes}\n`, 'latin1'))
  const places = new Uint16Array(charactersEnd)
  for (let place = 1, start = 1; start < read.length; place++) {
    const end = read.indexOf('\n', start)
    const character = read.codePointAt(start)!
    // A few codes stand for two characters.
    const isOne = start + (character > 0xffff ? 2 : 1) === end
    const former = places[character]
    if (isOne && (!former || isAddedCode(codeAt(former, encoding), encoding))) places[character] = place
    start = end + 1
  }
  places[0xfffd] = 0
  knownPlaces.set(encoding, places)
  return places
}

/** Some characters have several codes, of which programs write the first, unless it lies in a row that came later. */
function isAddedCode(code: string, encoding: OldEncoding): boolean {
  if (encoding === 'shift_jis') return /^[\xED\xEE]/.test(code)
  return encoding === 'big5' && (code < '\xA1' || /^\xA2[\xCC\xCE]/.test(code))
}

const charactersFrom = (first: number, end: number) =>
  Array.from({ length: end - first }, (_, index) => String.fromCharCode(first + index))
const high = charactersFrom(0x80, 0x100)
/** What may follow a first byte: nothing or another one. */
const seconds = ['', ...charactersFrom(0x40, 0x100)]
const secondsIn = (encoding: OldEncoding) => (hasPairs(encoding) ? seconds : [''])

/** The code at a place among all those beyond ASCII, counted from 1. */
function codeAt(place: number, encoding: OldEncoding): string {
  const { length } = secondsIn(encoding)
  return high[Math.floor((place - 1) / length)]! + secondsIn(encoding)[(place - 1) % length]!
}
