import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { getDocument, OPS, type PDFDocumentProxy, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { joinPdfTextItems } from './join-pdf-text-items.ts'
import { isLikelyVisualOrScanned, type PdfDocument } from './pdf-document.ts'

/** The first pages tell what kind of document it is. */
const pagesSearchedForImages = 12

const imageOperators = new Set([
  ...[OPS.paintImageXObject, OPS.paintImageXObjectRepeat],
  ...[OPS.paintInlineImageXObject, OPS.paintInlineImageXObjectGroup],
  ...[OPS.paintImageMaskXObject, OPS.paintImageMaskXObjectGroup, OPS.paintImageMaskXObjectRepeat],
])

/** Runs in a thread that ends afterwards, so nothing is released here. */
export async function inspectPdfWithLibrary(pdf: Uint8Array, { maxPages }: { maxPages: number }): Promise<PdfDocument> {
  const file = await getDocument({
    data: pdf,
    cMapUrl: libraryFolder('cmaps'),
    standardFontDataUrl: libraryFolder('standard_fonts'),
    wasmUrl: libraryFolder('wasm'),
    useSystemFonts: false,
    disableFontFace: true,
    useWorkerFetch: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise
  const pages: string[] = []
  for (let number = 1; number <= Math.min(file.numPages, maxPages); number++) pages.push(await readPage(file, number))
  const { info } = await file.getMetadata()
  const { Creator = '', Producer = '' } = info as { Creator?: string; Producer?: string }
  const document = { pageCount: file.numPages, pages, origin: `${Creator} ${Producer}`, hasImages: false }

  // The library decodes the images that it finds. Scans take seconds a page, so it only looks where that decides.
  const illustrated = { ...document, hasImages: true }
  const isClear = isLikelyVisualOrScanned(document) === isLikelyVisualOrScanned(illustrated)
  return !isClear && (await findImage(file)) ? illustrated : document
}

async function readPage(file: PDFDocumentProxy, number: number): Promise<string> {
  const page = await file.getPage(number)
  const { items } = await page.getTextContent()
  page.cleanup()
  return joinPdfTextItems(items.filter((item) => 'str' in item))
}

async function findImage(file: PDFDocumentProxy): Promise<boolean> {
  for (let number = 1; number <= Math.min(file.numPages, pagesSearchedForImages); number++) {
    const page = await file.getPage(number)
    const { fnArray } = await page.getOperatorList()
    if (fnArray.some((operator) => imageOperators.has(operator))) return true
  }
  return false
}

/** The library wants a path, not an address, with a slash at its end. */
const libraryFolder = (name: string) =>
  path.join(path.dirname(fileURLToPath(import.meta.resolve('pdfjs-dist/package.json'))), name, '/')
