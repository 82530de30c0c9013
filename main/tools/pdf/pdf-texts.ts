import type { ExtractedPdf } from './extract-pdf-text.ts'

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

/** For a model that has asked for the text. `wanted`: it has said which pages. */
export function formatPdfText(pdf: ExtractedPdf, name: string, wanted: boolean): string {
  const { pageCount, pages } = pdf
  const first = pages[0]?.page ?? 1
  const last = pages.at(-1)?.page ?? pageCount
  const next = pages.length + 1
  return [
    `PDF: ${name} (pages ${first}-${last} of ${pageCount}, ${kilobytes(pdf.byteLength)}, engine=${pdf.engine})`,
    ...titleLines(pdf),
    ...(pdf.likelyVisualOrScanned
      ? [
          'Note: Low text density or visual/diagram PDF detected (e.g. Figma/Skia export or scan). Call `read_pdf` with `mode: "visual"` (or `read`) to inspect pages visually.',
        ]
      : []),
    ...(!wanted && pageCount > pages.length
      ? [
          `Showing first ${pages.length} of ${pageCount} pages. Pass \`pages: "${next}-${Math.min(pageCount, pages.length + 20)}"\` or \`mode: "search"\` for later pages.`,
        ]
      : []),
    '',
    pdf.text || '[No extractable text found on requested pages.]',
  ].join('\n')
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
