/*
 * Finds a query in the text of a PDF and gives the count and a few snippets for the pages that
 * have it. The query becomes one regular expression, which runs over each page by itself, so a
 * phrase that goes on over a page break isn't found. Query and pages are both brought to NFKC, and
 * places count in that form.
 */
import { type ExtractedPdf, extractPdfTextFromFile, PdfReadError } from './extract-pdf-text.ts'
import type { PdfToolLimits } from './run-pdf-tool.ts'

export interface PdfSearch extends Pick<ExtractedPdf, 'engine' | 'pageCount'> {
  /**
   * Trimmed, but otherwise as it was given.
   */
  readonly query: string
  /** On the pages given. */
  readonly totalMatches: number
  readonly matches: readonly { readonly page: number; readonly count: number; readonly snippets: readonly string[] }[]
}

const mostRead = { maxPages: 250, maxChars: 1_000_000 }
const mostPages = 50
const mostSnippets = 3
const charsAround = 90

/** Where a text stands, in whatever case, also where a line ends in it. */
export async function searchPdfText(
  file: string,
  given: string,
  { pages, ...limits }: PdfToolLimits & { readonly pages?: string } = {},
): Promise<PdfSearch> {
  const query = given.trim()
  if (!query) throw new PdfReadError({ code: 'extraction_failed', message: 'Search query must not be empty.' })
  const document = await extractPdfTextFromFile(file, { ...mostRead, pages }, limits)
  const pattern = patternOf(query)
  const matches = document.pages
    .map(({ page, text: written }) => {
      // In many documents a "日" is another character that looks the same.
      const text = written.normalize('NFKC')
      const places = [...text.matchAll(pattern)]
      return {
        page,
        count: places.length,
        snippets: places.slice(0, mostSnippets).map(({ 0: found, index }) => snippetOf(text, index, found.length)),
      }
    })
    .filter(({ count }) => count > 0)
    .slice(0, mostPages)
  const totalMatches = matches.reduce((sum, { count }) => sum + count, 0)
  return { engine: document.engine, query, pageCount: document.pageCount, totalMatches, matches }
}

/** Lines end between words, behind a hyphen, and in Chinese and Japanese anywhere. */
function patternOf(query: string): RegExp {
  const words = query.normalize('NFKC').split(/\s+/)
  // Put between any two characters of a word: "example" is also found as "exam-", line end, "ple".
  // One Chinese, Japanese or Thai character in the query allows blanks instead, for all its words.
  const gap = withoutBlanks.test(query) ? '\\s*' : '(?:-\\s+)?'
  // `Array.from` keeps surrogate pairs whole; a gap in the middle of one would never match.
  return new RegExp(words.map((word) => Array.from(word, RegExp.escape).join(gap)).join('\\s+'), 'giu')
}

const withoutBlanks = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u

function snippetOf(text: string, index: number, length: number): string {
  const start = Math.max(0, index - charsAround)
  const end = Math.min(text.length, index + length + charsAround)
  // Blanks are folded only after the cut, because `index` counts in the unfolded text.
  const snippet = text.slice(start, end).replace(/\s+/g, ' ').trim()
  return `${start > 0 ? '…' : ''}${snippet}${end < text.length ? '…' : ''}`
}
