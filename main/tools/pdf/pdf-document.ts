/** What an engine has read of a PDF. */
export interface PdfDocument {
  readonly pageCount: number
  /** Those that were asked for. */
  readonly pages: readonly PdfPage[]
  readonly metadata: PdfMetadata
  readonly outline?: readonly PdfHeading[]
}

export interface PdfPage {
  readonly page: number
  readonly text: string
  /** How often the page draws one; 0 where nobody has looked. */
  readonly imageCount: number
  /** Somebody has written or ticked something there, which only the library reads beside its label. */
  readonly isFilledIn?: boolean
}

/** What the file says of itself. */
export interface PdfMetadata {
  readonly title?: string
  readonly author?: string
  readonly subject?: string
  /** The program that the document was made with. */
  readonly creator?: string
  /** The one that wrote the file. */
  readonly producer?: string
}

export interface PdfHeading {
  readonly title: string
  /** 0 for a chapter. */
  readonly depth: number
  readonly page?: number
}

/** What is wanted of a PDF. */
export interface PdfWish {
  /** For instance "1-5" or "2,4". */
  readonly pages?: string
  readonly maxPages?: number
  readonly maxChars?: number
  readonly includeOutline?: boolean
  /** Looks for them also where they don't decide what kind of document it is. That can take seconds a page. */
  readonly countImages?: boolean
}

export const usualChars = 120_000
const longestFact = 300

/** Undefined when nothing is left. */
export const cleanPdfText = (text: unknown): string | undefined =>
  typeof text === 'string'
    ? text.replaceAll('\0', '').replace(/\s+/g, ' ').trim().slice(0, longestFact) || undefined
    : undefined

/** The pages as a model reads them, at most `maxChars` of them. */
export function formatPdfPages({ pageCount, pages }: PdfDocument, maxChars = usualChars) {
  const text =
    pageCount > 1
      ? pages
          .map(({ page, text }) => `--- Page ${page} ---\n${text || '[no extractable text on this page]'}`)
          .join('\n\n')
      : (pages[0]?.text ?? '')
  if (text.length <= maxChars) return { text, truncated: false }
  const note = `[Truncated at ${maxChars} chars. Pass pages:"start-end" to read additional pages.]`
  return { text: `${text.slice(0, maxChars).trim()}\n\n${note}`, truncated: true }
}

const designTools = /figma|skia|illustrator|sketch|keynote|canva|inkscape|scanner/i

export const imagesOf = ({ pages }: Pick<PdfDocument, 'pages'>) =>
  pages.reduce((count, { imageCount }) => count + imageCount, 0)

/** Whether there is more to see in the document than to read. */
export function isLikelyVisualOrScanned(
  { metadata, pages }: PdfDocument,
  hasImages = imagesOf({ pages }) > 0,
): boolean {
  const charsPerPage = pages.reduce((length, { text }) => length + text.length, 0) / pages.length
  const isDesigned = designTools.test(`${metadata.creator} ${metadata.producer}`)
  return charsPerPage < (isDesigned ? 400 : hasImages ? 120 : 40)
}
