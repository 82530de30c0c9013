/*
 * Gathers text from a PDF without following its structure: it searches the raw bytes for streams
 * and takes the bracketed strings shown with `Tj`. `streamsOf` yields one stream at a time,
 * unpacked by `decode`, so nothing more is unpacked once there is enough text. All of it is given
 * as page 1.
 */
import { readFileSync } from 'node:fs'
import { inflateSync } from 'node:zlib'
import { type PdfDocument, type PdfWish, usualChars } from './pdf-document.ts'

const longestDictionary = 512
const largestStream = 8 * 1024 * 1024

/** The last resort for a damaged file: what its streams show as plain text, in the order of the file. */
export function scanPdfStreams(given: Uint8Array | string, { maxChars = usualChars }: PdfWish): PdfDocument {
  const pdf =
    typeof given === 'string' ? readFileSync(given) : Buffer.from(given.buffer, given.byteOffset, given.length)
  let text = ''
  for (const stream of streamsOf(pdf)) {
    for (const [, shown = ''] of stream.matchAll(/\(((?:\\[\s\S]|[^\\()])*)\)\s*Tj/g)) {
      const line = shown.replace(/\\([\\()])/g, '$1').trim()
      if (line) text += `${line}\n`
    }
    // Checked after a whole stream, so the text may be longer than `maxChars`.
    if (text.length > maxChars) break
  }
  return { pageCount: 1, pages: [{ page: 1, text: text.trim(), imageCount: 0 }], metadata: {} }
}

function* streamsOf(pdf: Buffer): Generator<string> {
  let end = 0
  for (;;) {
    const keyword = pdf.indexOf('stream', end)
    if (keyword < 0) return
    const start = keyword + 'stream'.length
    const [lineEnd] = /^\r?\n/.exec(pdf.toString('latin1', start, start + 2)) ?? []
    // Without a line end behind it, the word doesn't begin a stream, and the search goes on right
    // after it.
    end = lineEnd ? pdf.indexOf('endstream', start) : start
    if (end < 0) return
    if (!lineEnd) continue
    // Its dictionary, behind the end of the object before it.
    const before = pdf.toString('latin1', Math.max(0, keyword - longestDictionary), keyword)
    const content = decode(before.split('obj').at(-1)!, pdf.subarray(start + lineEnd.length, end))
    end += 'endstream'.length
    if (content) yield content.toString('latin1')
  }
}

function decode(dictionary: string, data: Buffer): Buffer | undefined {
  if (/\/Subtype\s*\/Image/.test(dictionary)) return
  if (!dictionary.includes('/Filter')) return data
  if (!dictionary.includes('/FlateDecode')) return
  try {
    // Data that would grow beyond 8 MiB throws here and is skipped like a damaged stream, so a
    // small file can't fill the memory.
    return inflateSync(data, { maxOutputLength: largestStream })
  } catch {
    // damaged, too
  }
}
