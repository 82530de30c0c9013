import type { ExtractedPdf } from './extract-pdf-text.ts'
import { runsOf } from './page-range.ts'
import { formatPdfPages } from './pdf-document.ts'

const usualExcerpt = 6000
const shortestExcerpt = 500

/** What a model reads below a PDF that it was given as a file. */
export function formatPdfSummary(pdf: ExtractedPdf, name: string, maxChars = usualExcerpt): string {
  const { creator, producer } = pdf.metadata
  const origin = [creator, producer].filter(Boolean).join(' / ')
  const limit = Math.max(shortestExcerpt, maxChars)
  const isCut = pdf.text.length > limit
  return [
    `PDF: ${name} (${countPages(pdf.pageCount)}, ${kilobytes(pdf.byteLength)}, engine=${pdf.engine})`,
    ...titleLines(pdf),
    ...(origin ? [`Origin: ${origin}`] : []),
    ...(pdf.likelyVisualOrScanned
      ? [
          'Visual/Diagram Notice: This PDF appears visual, diagram-heavy, or scanned (e.g. Figma/Skia board or low text density). Inspect visually or use `read_pdf` with mode="visual" for high-DPI page renders.',
        ]
      : []),
    ...(pdf.text.trim() ? ['', pdf.text.slice(0, limit)] : []),
    ...(isCut
      ? [
          '',
          '[Excerpt truncated. Use `read_pdf` with `pages:"start-end"` or `mode:"search"` to inspect specific pages.]',
        ]
      : []),
  ].join('\n')
}

export interface PdfTextWish {
  /** The model has said which pages. */
  readonly isWanted: boolean
  readonly maxChars: number
  /** Whether a model would get all of such an answer. */
  readonly fits: (answer: string) => boolean
}

/**
 * For a model that has asked for the text: as many pages as it gets to their end, and how to get the next ones. The first one
 * always counts, or nobody would get on.
 */
export function formatPdfText(pdf: ExtractedPdf, name: string, { fits, isWanted, maxChars }: PdfTextWish) {
  const answerWith = (count: number) => {
    const pages = pdf.pages.slice(0, count)
    const { text, truncated } = formatPdfPages({ ...pdf, pages }, maxChars)
    const heading = headingOf(pdf, name, count, isWanted)
    return { content: [...heading, '', text || noText].join('\n'), pages, truncated }
  }
  let answer = answerWith(1)
  for (let count = 2; count <= pdf.pages.length; count++) {
    const longer = answerWith(count)
    if (longer.truncated || !fits(longer.content)) return { ...answer, truncated: true }
    answer = longer
  }
  return answer
}

const noText = '[No extractable text found on requested pages.]'

/** Of an answer that holds only the first of the pages. */
function headingOf(pdf: ExtractedPdf, name: string, count: number, isWanted: boolean): string[] {
  const { pageCount } = pdf
  const pages = pdf.pages.map(({ page }) => page)
  const first = pages[0] ?? 1
  const last = pages[count - 1] ?? pageCount
  const others = runsOf(pages.slice(count)).map((run) =>
    run.first === run.last ? run.first : `${run.first}-${run.last}`,
  )
  return [
    `PDF: ${name} (pages ${first}-${last} of ${pageCount}, ${kilobytes(pdf.byteLength)}, engine=${pdf.engine})`,
    ...titleLines(pdf),
    ...(pdf.likelyVisualOrScanned
      ? [
          'Note: Low text density or visual/diagram PDF detected (e.g. Figma/Skia export or scan). Call `read_pdf` with `mode: "visual"` (or `read`) to inspect pages visually.',
        ]
      : []),
    ...(!isWanted && pageCount > last
      ? [
          `Showing first ${last} of ${pageCount} pages. Pass \`pages: "${last + 1}-${Math.min(pageCount, last + 20)}"\` or \`mode: "search"\` for later pages.`,
        ]
      : []),
    ...(isWanted && others.length > 0
      ? [`Showing ${count} of ${pages.length} requested pages. Pass \`pages: "${others.join(',')}"\` for the others.`]
      : []),
  ]
}

/** What to do next with a document of this kind. */
export function hintFor({ likelyVisualOrScanned, pageCount }: ExtractedPdf): string {
  if (likelyVisualOrScanned) {
    return 'This PDF appears visual/diagram-heavy or scanned. Use read_pdf with mode="visual" (or native `read`) to inspect pages visually.'
  }
  return pageCount > 20
    ? `Document has ${pageCount} pages. Use read_pdf with mode="search" or mode="text" and pages="start-end".`
    : 'Use read_pdf with mode="text" to extract full text or mode="search" for targeted lookup.'
}

const titleLines = ({ metadata: { author, title } }: ExtractedPdf) => [
  ...(title ? [`Title: ${title}`] : []),
  ...(author ? [`Author: ${author}`] : []),
]

export const countPages = (count: number) => `${count} ${count === 1 ? 'page' : 'pages'}`
const kilobytes = (bytes: number) => `${Math.max(1, Math.round(bytes / 1024))} KB`
