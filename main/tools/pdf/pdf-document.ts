/** What an engine has read of a PDF. */
export interface PdfDocument {
  readonly pageCount: number
  /** The texts of the first pages, as many as were asked for. */
  readonly pages: readonly string[]
  /** Names the program that the document was made with, and the one that wrote the file. */
  readonly origin: string
  readonly hasImages: boolean
}

/** The pages as a model reads them, at most `maxChars` of them. */
export function formatPdfPages({ pageCount, pages }: PdfDocument, maxChars: number) {
  const text =
    pageCount > 1
      ? pages
          .map((page, index) => `--- Page ${index + 1} ---\n${page || '[no extractable text on this page]'}`)
          .join('\n\n')
      : (pages[0] ?? '')
  const hasMorePages = pages.length < pageCount
  if (text.length <= maxChars) return { text, truncated: hasMorePages }
  const note = `[Truncated at ${maxChars} chars. Pass pages:"start-end" to read additional pages.]`
  return { text: `${text.slice(0, maxChars).trim()}\n\n${note}`, truncated: true }
}

const designTools = /figma|skia|illustrator|sketch|keynote|canva|inkscape|scanner/i

/** Whether there is more to see in the document than to read. */
export function isLikelyVisualOrScanned({ pages, origin, hasImages }: PdfDocument): boolean {
  const charsPerPage = pages.join('').length / pages.length
  return charsPerPage < (designTools.test(origin) ? 400 : hasImages ? 120 : 40)
}
