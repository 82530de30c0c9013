/*
 * Answers a model's request about one PDF with its facts, the matches of a search, its pages as
 * images, or its text. `read` resolves the path and picks the function for the mode; the result
 * has `content` for the model and `metadata` beside it. `summarize` takes a path as it is and
 * gives a plain string, bound by a timeout instead of the session's signal.
 */
import path from 'node:path'
import type { EngineToolResult } from '#platform/engine/index.ts'
import { type JsonRecord, numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { exceedsSpillThreshold, type SpillBudget } from '../../harness/core/tool-results.ts'
import { extractPdfTextFromFile } from './extract-pdf-text.ts'
import { formatPdfSummary, formatPdfText, hintFor } from './pdf-texts.ts'
import { searchPdfText } from './search-pdf-text.ts'
import { isTextOnlyProvider, showPdfPages } from './show-pdf-pages.ts'

export interface PdfSession {
  readonly cwd: string
  readonly providerID: string
  readonly signal: AbortSignal
  /** Of a longer answer, the model would get the two ends. */
  readonly budget?: Pick<SpillBudget, 'thresholdChars' | 'thresholdLines'>
}

/**
 * `describe` puts the caller's pages in place of this range, but the limits hold for those, too.
 */
const inspected = { pages: '1-25', maxPages: 25, maxChars: 4000, includeOutline: true, countImages: true }

/** What agents do with PDFs. */
export const pdfReader = {
  /** The body of the tool `read_pdf`. */
  async read(input: JsonRecord, session: PdfSession): Promise<EngineToolResult> {
    const { cwd, providerID, signal } = session
    const named = trimmedTextOf(input.path)
    if (!named) throw new Error('read_pdf requires a non-empty `path` argument.')
    const file = path.resolve(cwd, named)
    const pages = trimmedTextOf(input.pages)
    if (input.mode === 'info') return describe(file, pages, signal)
    if (input.mode === 'search') return search(file, textOf(input.query) ?? '', pages, signal)
    if (input.mode === 'visual') return showPdfPages(file, { pages, dpi: numberOf(input.dpi), providerID, signal })
    // A missing or unknown mode ends here as well.
    return readText(file, pages, numberOf(input.maxChars), session)
  },

  /** What a model reads below the result of a `read` that gave it a PDF. */
  async summarize(
    file: string,
    {
      maxChars,
      maxPages,
      timeoutMs,
    }: { readonly maxPages: number; readonly maxChars: number; readonly timeoutMs: number },
  ): Promise<string> {
    const pdf = await extractPdfTextFromFile(file, { maxPages, maxChars }, { timeoutMs })
    // The second cut counts the heading, too, so the whole answer stays within `maxChars`.
    return formatPdfSummary(pdf, path.basename(file), maxChars).slice(0, maxChars)
  },
}

async function describe(file: string, pages: string | undefined, signal: AbortSignal): Promise<EngineToolResult> {
  // `pages` is spread in only when given: an undefined one would replace the usual range.
  const pdf = await extractPdfTextFromFile(file, { ...inspected, ...(pages && { pages }) }, { signal })
  const { byteLength, engine, imageCount, likelyVisualOrScanned, metadata, outline, pageCount } = pdf
  const facts = {
    file: path.basename(file),
    path: file,
    engine,
    byteLength,
    pageCount,
    pagesInspected: pdf.pages.map(({ page }) => page),
    likelyVisualOrScanned,
    imageCountSampled: imageCount,
    metadata,
    outline,
    pageStats: pdf.pages.map(({ imageCount, page, text }) => ({ page, chars: text.length, images: imageCount })),
    hint: hintFor(pdf),
  }
  return { content: JSON.stringify(facts, null, 2), metadata: { engine, pageCount, likelyVisualOrScanned } }
}

async function search(file: string, query: string, pages: string | undefined, signal: AbortSignal) {
  // Checked before the search begins, so a query of blanks fails at once. `read` passes a missing
  // one as an empty text, which ends here, too.
  if (!query.trim()) throw new Error('read_pdf mode="search" requires a non-empty `query` argument.')
  const { engine, pageCount, totalMatches, ...found } = await searchPdfText(file, query, { pages, signal })
  const { matches } = found
  const facts = { file: path.basename(file), engine, query: found.query, pageCount, totalMatches, matches }
  return { content: JSON.stringify(facts, null, 2), metadata: { engine, pageCount, totalMatches } }
}

async function readText(
  file: string,
  pages: string | undefined,
  wantedChars: number | undefined,
  { budget, providerID, signal }: PdfSession,
): Promise<EngineToolResult> {
  const usualChars = isTextOnlyProvider(providerID) ? 16_000 : 60_000
  // Fractions are dropped, then the wish is held between 1000 and 200,000: 1 gives 1000, and
  // 300,000 gives 200,000.
  const maxChars = Math.min(Math.max(Math.floor(wantedChars ?? usualChars), 1000), 200_000)
  const pdf = await extractPdfTextFromFile(file, { pages, maxPages: pages ? 100 : 20, maxChars }, { signal })
  const { engine, likelyVisualOrScanned, pageCount } = pdf
  // Without a budget every answer fits. The check is handed on to `formatPdfText`, which decides
  // how many pages are shown.
  const fits = (answer: string) => !budget || !exceedsSpillThreshold(answer, budget)
  const wish = { isWanted: pages !== undefined, maxChars, fits }
  const { content, pages: shown, truncated } = formatPdfText(pdf, path.basename(file), wish)
  // Taken from the pages shown, not from those extracted: what the budget left out mustn't count
  // as read.
  const pagesReturned = shown.map(({ page }) => page)
  return { content, metadata: { engine, pageCount, pagesReturned, truncated, likelyVisualOrScanned } }
}
