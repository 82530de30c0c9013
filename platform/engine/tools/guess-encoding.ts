/** What programs wrote before Unicode, and spreadsheets still do: each has the letters of some countries. */
export const oldEncodings = ['windows-1252', 'windows-1250', 'iso-8859-2', 'windows-1251', 'shift_jis'] as const
export type OldEncoding = (typeof oldEncodings)[number]
/** How a text file is written, as `TextDecoder` calls it. */
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | OldEncoding

/** In bytes. From so much, beginning with the first letter beyond ASCII, old encodings are told apart. */
const sampleSize = 128 * 1024

/** How a text is written, by its letters. "utf-8" also stands for what is no text. Pages use this, too. */
export function guessEncoding(text: Uint8Array): TextEncoding {
  // Some programs of Windows write UTF-16, and say so in the first two bytes.
  if (text[0] === 0xff && text[1] === 0xfe) return 'utf-16le'
  if (text[0] === 0xfe && text[1] === 0xff) return 'utf-16be'
  const first = Math.max(0, text.findIndex((byte) => byte > 0x7f) - 1)
  const sample = text.subarray(first, first + sampleSize)
  // A few broken letters don't make a text old.
  if (text.includes(0) || !isMostly(new TextDecoder().decode(sample), /\uFFFD/g)) return 'utf-8'

  if (isMostly(readStrictly(sample, 'shift_jis'), /[ぁ-ヿ一-鿿]{2,}/g)) return 'shift_jis'
  if (isMostly(readStrictly(sample, 'windows-1251'), /[а-яё]{3,}/gi)) return 'windows-1251'
  // "Za¿ó³æ": within words, these signs are letters of Central Europe.
  const western = readStrictly(sample, 'windows-1252')
  if (/\p{L}[±¶]+\p{L}/u.test(western)) return 'iso-8859-2'
  return /\p{L}[¹³¿]+\p{L}/u.test(western) ? 'windows-1250' : 'windows-1252'
}

/** "" for what can't be written so. The last letter may be cut. */
function readStrictly(bytes: Uint8Array, encoding: OldEncoding): string {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return ''
  }
}

/** Whether most of the characters beyond ASCII belong to what the pattern finds. */
function isMostly(text: string, pattern: RegExp): boolean {
  const count = (runs: RegExp) => (text.match(runs) ?? []).reduce((sum, run) => sum + run.length, 0)
  return 2 * count(pattern) > count(/[^\0-\x7F]+/g)
}
