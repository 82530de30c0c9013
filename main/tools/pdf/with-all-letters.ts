import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { makeGiveWay } from '../../base/give-way.ts'
import { extractPdfWithPoppler } from './extract-pdf-with-poppler.ts'
import type { PdfDocument, PdfPage } from './pdf-document.ts'
import type { PdfToolLimits } from './run-pdf-tool.ts'

/**
 * Fonts draw several letters of Hindi or Thai as one sign. Some files tell beside it which they are, where the library doesn't
 * look: "बिल" (bill) becomes "बल" (strength). Poppler does, but mixes columns, so it reads only pages with many such letters,
 * and counts only where it finds more.
 */
export async function withAllLetters(
  document: PdfDocument,
  pdf: Uint8Array | string,
  limits: PdfToolLimits,
): Promise<PdfDocument> {
  const giveWay = makeGiveWay()
  const known = new Map<number, PdfPage>()
  for (const page of document.pages) {
    if (!page.isFilledIn && joinedLettersIn(page.text).length > page.text.length / 10) known.set(page.page, page)
    await giveWay()
  }
  if (known.size === 0) return document
  try {
    const read = await extractPdfWithPoppler(pdf, { pages: [...known.keys()].join(',') }, limits)
    const better = new Map<number, PdfPage>()
    for (const { page: number, text } of read.pages) {
      const page = known.get(number)
      if (page && hasMoreLetters(text, page.text)) better.set(number, { ...page, text: withoutGaps(text, page.text) })
      await giveWay()
    }
    return { ...document, pages: document.pages.map((page) => better.get(page.page) ?? page) }
  } catch (error) {
    limits.signal?.throwIfAborted()
    logNonFatalError('pdfReader', error, 'poppler')
    return document
  }
}

/** Those of Hindi, Bengali, Tamil, Thai and their relatives, as far as Burmese and Khmer. */
const joinedLettersIn = (text: string) => text.match(/[\u0900-\u109f\u1780-\u17ff]/g) ?? []

/** Whether one of these letters stands more often in the text. */
function hasMoreLetters(text: string, known: string): boolean {
  const others = Map.groupBy(joinedLettersIn(known), (letter) => letter)
  const found = Map.groupBy(joinedLettersIn(text), (letter) => letter)
  return [...found].some(([letter, { length }]) => length > (others.get(letter)?.length ?? 0))
}

/** Poppler may put a blank behind a sign above or below a letter, in the middle of a word that the library has as a whole. */
function withoutGaps(text: string, known: string): string {
  const words = new Set(known.split(/\s+/))
  return text.replace(/(?<=(\S*\p{Mn})) (?=(\S+))/gu, (gap, start, end) => (words.has(`${start}${end}`) ? '' : gap))
}
