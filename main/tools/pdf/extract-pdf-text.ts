import { open, stat } from 'node:fs/promises'
import { Data } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../base/thread.ts'
import { extractPdfWithPoppler } from './extract-pdf-with-poppler.ts'
import { formatPdfPages, imagesOf, isLikelyVisualOrScanned, type PdfDocument, type PdfWish } from './pdf-document.ts'
import type { PdfToolLimits } from './run-pdf-tool.ts'
import { withAllLetters } from './with-all-letters.ts'
import { withoutRadicals } from './without-radicals.ts'

export class PdfReadError extends Data.TaggedError('PdfReadError')<{
  readonly code: 'not_found' | 'invalid_pdf' | 'oversized' | 'encrypted' | 'extraction_failed'
  readonly message: string
}> {}

export interface ExtractedPdf extends PdfDocument {
  readonly engine: Engine
  readonly byteLength: number
  /** The pages as a model reads them. */
  readonly text: string
  readonly truncated: boolean
  readonly likelyVisualOrScanned: boolean
  readonly imageCount: number
}

const notSupported = 'Encrypted PDF files are not supported.'
/** So the library calls a file of which a part is missing. */
const incomplete = 'Invalid PDF structure.'
const mebibyte = 1024 * 1024
const largestPdfMiB = 100
const largestForLibrary = 48 * mebibyte
const usualLimitMs = 20_000

/** Files name their encryption at the end or, when they are made for the web, near the beginning. */
const lookedAt = { start: 256 * 1024, end: 64 * 1024 }

const fail = (code: PdfReadError['code'], message: string): never => {
  throw new PdfReadError({ code, message })
}

/**
 * The text of a PDF on the disk. Whatever the file is made to do, the program goes on: the library and the scan of the
 * file's streams run in threads, Poppler in processes, and all of them have a time limit.
 */
export async function extractPdfTextFromFile(
  file: string,
  wish: PdfWish = {},
  limits: PdfToolLimits = {},
): Promise<ExtractedPdf> {
  const stats = await stat(file).catch(() => fail('not_found', `PDF file not found: ${file}`))
  const { size } = stats
  if (!stats.isFile()) fail('invalid_pdf', `Path is not a file: ${file}`)
  if (size === 0) fail('invalid_pdf', 'PDF file is empty.')
  if (size > largestPdfMiB * mebibyte) fail('oversized', `PDF file (${size} bytes) exceeds ${largestPdfMiB} MiB limit.`)
  checkPdf(await readEnds(file, size))
  return readDocument(file, size, wish, limits)
}

/** The same of one in memory. */
export async function extractPdfText(pdf: Uint8Array, wish: PdfWish = {}): Promise<ExtractedPdf> {
  if (pdf.length === 0) fail('invalid_pdf', 'PDF buffer is empty.')
  if (pdf.length > largestPdfMiB * mebibyte) fail('oversized', `PDF exceeds ${largestPdfMiB} MiB limit.`)
  checkPdf([pdf.subarray(0, lookedAt.start), pdf.subarray(-lookedAt.end)])
  return readDocument(pdf, pdf.length, wish, {})
}

async function readEnds(file: string, size: number): Promise<readonly [start: Uint8Array, end: Uint8Array]> {
  const handle = await open(file)
  try {
    const read = async (length: number, position: number) => {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, Math.max(0, position))
      return buffer.subarray(0, bytesRead)
    }
    return [await read(lookedAt.start, 0), await read(lookedAt.end, size - lookedAt.end)]
  } finally {
    await handle.close()
  }
}

function checkPdf(ends: readonly [start: Uint8Array, end: Uint8Array]): void {
  const [start, end] = ends.map((bytes) => Buffer.from(bytes).toString('latin1'))
  if (!start?.slice(0, 1024).includes('%PDF-')) fail('invalid_pdf', 'Invalid PDF file: missing %PDF- header.')
  if ([start, end].some((part = '') => /\/Encrypt\s+(\d+\s+\d+\s+R|<<)/.test(part))) fail('encrypted', notSupported)
}

type Read = (pdf: Uint8Array | string, wish: PdfWish, limits: PdfToolLimits) => Promise<PdfDocument>
const inThread = ({ signal, timeoutMs = usualLimitMs }: PdfToolLimits) => ({ signal, withinMs: timeoutMs })

/** In the order in which they are tried. */
const engines = {
  library: async (pdf, wish, limits) =>
    withAllLetters(await library('inspectPdfWithLibrary', [pdf, wish], inThread(limits)), pdf, limits),
  poppler: extractPdfWithPoppler,
  fallback: (pdf, wish, limits) => scan('scanPdfStreams', [pdf, wish], inThread(limits)),
} satisfies Record<string, Read>

type Engine = keyof typeof engines

/** The first engine that can read the file has it, but none gets behind a password. */
async function readDocument(
  pdf: Uint8Array | string,
  byteLength: number,
  wish: PdfWish,
  limits: PdfToolLimits,
): Promise<ExtractedPdf> {
  const isLarge = byteLength > largestForLibrary
  const isLargeFile = isLarge && typeof pdf === 'string' // which nobody loads into memory
  const fitting: readonly Engine[] = isLargeFile
    ? ['poppler']
    : isLarge
      ? ['poppler', 'fallback']
      : ['library', 'poppler', 'fallback']
  let reason = ''
  let isIncomplete = false
  for (const engine of fitting) {
    try {
      const read = await engines[engine](pdf, wish, limits)
      const document = { ...read, pages: read.pages.map((page) => ({ ...page, text: withoutRadicals(page.text) })) }
      // Scans have no text either, but the others can open them.
      if (engine === 'fallback' && isIncomplete && !document.pages.some(({ text }) => text)) {
        throw new Error('The file is damaged or incomplete.')
      }
      return {
        ...document,
        engine,
        byteLength,
        ...formatPdfPages(document, wish.maxChars),
        likelyVisualOrScanned: isLikelyVisualOrScanned(document),
        imageCount: imagesOf(document),
      }
    } catch (error) {
      limits.signal?.throwIfAborted()
      reason = messageOf(error)
      isIncomplete ||= reason === incomplete
      if (/password|encrypted/i.test(reason)) {
        const locked = 'Encrypted PDF files require a password and cannot be extracted.'
        fail('encrypted', engine === 'library' ? locked : notSupported)
      }
      logNonFatalError('pdfReader', error, engine)
    }
  }
  return fail(
    'extraction_failed',
    isLargeFile
      ? `Large PDF (${byteLength} bytes) requires Poppler (pdfinfo/pdftotext): ${reason}`
      : `PDF inspection failed: ${reason}`,
  )
}

const library = runInThread<typeof import('./inspect-pdf-with-library.ts')>(
  new URL('./inspect-pdf-with-library.ts', import.meta.url),
)
const scan = runInThread<typeof import('./scan-pdf-streams.ts')>(new URL('./scan-pdf-streams.ts', import.meta.url))
