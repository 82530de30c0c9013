import { readFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readFilledIn } from './filled-in.ts'
import { joinPdfTextItems } from './join-pdf-text-items.ts'
import type { PagePart } from './lines-of-part.ts'
import { parsePdfPageRange } from './page-range.ts'
import {
  cleanPdfText,
  isLikelyVisualOrScanned,
  type PdfDocument,
  type PdfHeading,
  type PdfMetadata,
  type PdfPage,
  type PdfWish,
} from './pdf-document.ts'

const { getDocument, OPS, VerbosityLevel } = await loadLibrary()

/** The first pages tell what kind of document it is. */
const pagesSearchedForImages = 12
/** A table of many pages stands in the tree of each one as a whole. That takes time: what comes later is read as it's drawn. */
const mostParts = 50_000
const mostPagesWithTree = 200
const mostHeadings = 100
const deepestHeading = 4

const imageOperators = new Set([
  ...[OPS.paintImageXObject, OPS.paintImageXObjectRepeat],
  ...[OPS.paintInlineImageXObject, OPS.paintInlineImageXObjectGroup],
  ...[OPS.paintImageMaskXObject, OPS.paintImageMaskXObjectGroup, OPS.paintImageMaskXObjectRepeat],
])

/** An installed program lacks the library's canvas, and each document would warn of it: here nothing is drawn. */
async function loadLibrary() {
  const { warn } = console
  console.warn = () => {}
  try {
    return await import('pdfjs-dist/legacy/build/pdf.mjs')
  } finally {
    console.warn = warn
  }
}

/** Of a file, or of the bytes of one. Runs in a thread that ends afterwards, so nothing is released here. */
export async function inspectPdfWithLibrary(
  pdf: Uint8Array | string,
  { countImages, includeOutline, maxPages, pages: wanted }: PdfWish,
): Promise<PdfDocument> {
  const file = await getDocument({
    data: typeof pdf === 'string' ? new Uint8Array(readFileSync(pdf)) : pdf,
    cMapUrl: libraryFolder('cmaps'),
    standardFontDataUrl: libraryFolder('standard_fonts'),
    wasmUrl: libraryFolder('wasm'),
    useSystemFonts: false,
    disableFontFace: true,
    useWorkerFetch: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise
  const pages: PdfPage[] = []
  let partsLeft = file.numPages > mostPagesWithTree ? -1 : mostParts
  let parts = 0 // of the last tree, as the next one may be as large
  for (const number of parsePdfPageRange(wanted, file.numPages, maxPages)) {
    const page = await file.getPage(number)
    const tree = parts <= partsLeft ? await page.getStructTree() : null
    if (tree) parts = partsIn(tree)
    partsLeft -= parts
    pages.push({ page: number, ...(await readPage(page, tree)), imageCount: 0 })
  }
  const metadata = await readMetadata(file)
  const outline = includeOutline ? await readOutline(file) : undefined
  const document = { pageCount: file.numPages, pages, metadata, ...(outline?.length && { outline }) }

  // The library decodes the images that it finds. Scans take seconds a page, so it only looks where that decides.
  const isClear = isLikelyVisualOrScanned(document, false) === isLikelyVisualOrScanned(document, true)
  return countImages || !isClear ? { ...document, pages: await withImages(file, pages, !countImages) } : document
}

async function readPage(page: PDFPageProxy, tree: PagePart | null) {
  const { items } = await page.getTextContent({ includeMarkedContent: true })
  const filledIn = await readFilledIn(page)
  page.cleanup()
  return { text: joinPdfTextItems(items, filledIn, tree), isFilledIn: filledIn.length > 0 }
}

const partsIn = ({ children = [] }: PagePart): number => children.reduce((sum, part) => sum + partsIn(part), 1)

async function readMetadata(file: PDFDocumentProxy): Promise<PdfMetadata> {
  const { info } = await file.getMetadata()
  const { Author, Creator, Producer, Subject, Title } = info as Readonly<Record<string, unknown>>
  const facts = { title: Title, author: Author, subject: Subject, creator: Creator, producer: Producer }
  return Object.fromEntries(Object.entries(facts).map(([name, fact]) => [name, cleanPdfText(fact)]))
}

async function withImages(
  file: PDFDocumentProxy,
  pages: readonly PdfPage[],
  oneIsEnough: boolean,
): Promise<readonly PdfPage[]> {
  const counted = [...pages]
  for (const [index, page] of pages.slice(0, pagesSearchedForImages).entries()) {
    const { fnArray } = await (await file.getPage(page.page)).getOperatorList()
    const imageCount = fnArray.filter((operator) => imageOperators.has(operator)).length
    counted[index] = { ...page, imageCount }
    if (imageCount > 0 && oneIsEnough) break
  }
  return counted
}

type Heading = Awaited<ReturnType<PDFDocumentProxy['getOutline']>>[number]

async function readOutline(file: PDFDocumentProxy): Promise<readonly PdfHeading[]> {
  const headings: PdfHeading[] = []
  const walk = async (below: readonly Heading[], depth: number) => {
    for (const { dest, items, title: given } of below) {
      if (headings.length >= mostHeadings) return
      const title = cleanPdfText(given)
      const page = title && (await pageOf(file, dest))
      if (title) headings.push({ title, depth, ...(page && { page }) })
      if (depth < deepestHeading) await walk(items, depth + 1)
    }
  }
  try {
    await walk((await file.getOutline()) ?? [], 0)
  } catch (error) {
    logNonFatalError('pdfReader', error, 'read-outline')
  }
  return headings
}

async function pageOf(file: PDFDocumentProxy, place: Heading['dest']): Promise<number | undefined> {
  try {
    const [page] = (typeof place === 'string' ? await file.getDestination(place) : place) ?? []
    return page ? (await file.getPageIndex(page)) + 1 : undefined
  } catch (error) {
    logNonFatalError('pdfReader', error, 'outline-dest-resolution')
    return
  }
}

/** The library wants a path, not an address, with a slash at its end, also on Windows. */
const libraryFolder = (name: string) =>
  `${path.join(path.dirname(fileURLToPath(import.meta.resolve('pdfjs-dist/package.json'))), name)}/`
