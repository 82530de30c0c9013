/*
 * Shows pages of a PDF in the best way that the provider and the runtime allow. The text is
 * extracted first, since it goes along with images, replaces them where needed and brings the page
 * count for the range. A text-only provider gets just that text. Others get rendered images or, if
 * there are none, a PDF from `attachPdf`, which falls back to text when the attachment would be
 * too large or can't be made. `visualAttached` tells the outcomes apart.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { EngineToolResult } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { type ExtractedPdf, extractPdfTextFromFile } from './extract-pdf-text.ts'
import { parsePdfPageRange } from './page-range.ts'
import { countPages } from './pdf-texts.ts'
import { renderPdfPages } from './render-pdf-pages.ts'
import { slicePdfPages } from './slice-pdf-pages.ts'

/**
 * Limits the extracted text and the images alike, so that both are about the same pages.
 */
const mostShown = 6
const usuallyShown = 4
const textBeside = 12_000
/** In bytes. Beyond this no model takes a PDF. */
const largestAttached = 19 * 1024 * 1024

const textOnlyProviders = ['quorlix', 'fireworks', 'subq']
/**
 * Compared trimmed and in lower case, so entries of the list must be in lower case.
 */
export const isTextOnlyProvider = (providerID: string) => textOnlyProviders.includes(providerID.trim().toLowerCase())

const noText = '[No extractable text on requested pages.]'

interface Showing {
  readonly pages?: string
  readonly dpi?: number
  readonly providerID: string
  readonly signal: AbortSignal
}

/** Pages as images. Where they can't be made, the PDF itself or a part of it; for models that only read, the text. */
export async function showPdfPages(
  file: string,
  { dpi, pages: wanted = `1-${usuallyShown}`, providerID, signal }: Showing,
): Promise<EngineToolResult> {
  const name = path.basename(file)
  const pdf = await extractPdfTextFromFile(
    file,
    { pages: wanted, maxPages: mostShown, maxChars: textBeside },
    { signal },
  )
  const { engine, metadata, pageCount, text } = pdf
  const shown = parsePdfPageRange(wanted, pageCount, mostShown)
  if (isTextOnlyProvider(providerID)) {
    const reason = `active provider "${providerID}" is text-only so visual PNG attachments were omitted`
    return {
      content: `PDF: ${name} (${countPages(pageCount)}; ${reason}).\n\n${text || noText}`,
      metadata: { engine, pageCount, pagesReturned: shown, visualAttached: false },
    }
  }

  const rendered = await renderPdfPages(file, shown, { dpi, signal })
  if (!rendered.ok) return attachPdf(file, pdf, shown, rendered.reason, signal)
  // Taken from the images and not from `shown`, as a page may have come out without one.
  const pagesRendered = rendered.pages.map(({ page }) => page)
  const heading = `Rendered ${pagesRendered.length} of ${pageCount} pages from ${name} at ${rendered.dpi} DPI (pages: ${pagesRendered.join(', ')}).`
  const about = [heading, ...(metadata.title ? [`Title: ${metadata.title}`] : [])]
  const images = rendered.pages.map(({ base64, page }) => ({
    type: 'file' as const,
    uri: `data:image/png;base64,${base64}`,
    mime: 'image/png',
    name: `${path.parse(file).name}-page-${page}.png`,
  }))
  // Here `engine` names what drew the images; in the other results it names what read the text.
  return {
    content: [{ type: 'text', text: withText(about, 'Extracted text for rendered pages:', text) }, ...images],
    metadata: { engine: 'pdftoppm', pageCount, pagesRendered, dpi: rendered.dpi, visualAttached: true },
  }
}

async function attachPdf(
  file: string,
  { byteLength, engine, pageCount, text }: ExtractedPdf,
  shown: readonly number[],
  reason: string,
  signal: AbortSignal,
): Promise<EngineToolResult> {
  const name = path.basename(file)
  // Up to 19,922,944 bytes the file goes as it is. Beyond that only the shown pages are cut out,
  // and `report.pdf` with pages 1 and 2 is attached as `report-pages-1,2.pdf`.
  const isSmall = byteLength <= largestAttached
  const attached = isSmall ? name : `${name.replace(/\.pdf$/i, '')}-pages-${shown.join(',')}.pdf`
  // A failed cut becomes its message, a string, which the check below tells from bytes.
  const bytes = isSmall ? await readFile(file) : await slicePdfPages(file, shown, { signal }).catch(messageOf)
  // The `catch` above swallows a cancellation as well, so it has to be thrown again here.
  signal.throwIfAborted()
  // Measured once more, because even a few pages can be too large.
  if (typeof bytes === 'string' || bytes.length > largestAttached) {
    const size = `file (${byteLength} bytes) exceeds native PDF inline limit`
    return {
      content: `Visual rendering unavailable (${reason}) and ${size}.\n\n${text || noText}`,
      metadata: { engine, pageCount, visualAttached: false },
    }
  }
  const about = `Attached native PDF ${attached} (${countPages(pageCount)}; pdftoppm unavailable: ${reason}).`
  const uri = `data:application/pdf;base64,${bytes.toString('base64')}`
  return {
    content: [
      { type: 'text', text: withText([about], 'Extracted text:', text) },
      { type: 'file', uri, mime: 'application/pdf', name: attached },
    ],
    metadata: { engine, pageCount, pagesReturned: shown, visualAttached: true },
  }
}

/**
 * Text of nothing but blanks adds no heading. The empty string makes a blank line before it.
 */
const withText = (lines: readonly string[], heading: string, text: string) =>
  [...lines, ...(text.trim() ? ['', heading, text] : [])].join('\n')
