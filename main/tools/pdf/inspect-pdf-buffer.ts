import { Data } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../support/thread.ts'
import { extractPdfWithPoppler } from './extract-pdf-with-poppler.ts'
import { formatPdfPages, isLikelyVisualOrScanned, type PdfDocument } from './pdf-document.ts'

export interface ReadLimits {
  readonly maxPages: number
  readonly maxChars: number
}

export class PdfReadError extends Data.TaggedError('PdfReadError')<{
  readonly code: 'invalid_pdf' | 'oversized' | 'encrypted' | 'extraction_failed'
  readonly message: string
}> {}

const notSupported = 'Encrypted PDF files are not supported.'
const mebibyte = 1024 * 1024
const largestPdfMiB = 100
const largestForLibrary = 48 * mebibyte
const threadLimitMs = 20_000

/**
 * The text of a PDF. Whatever the file is made to do, the program goes on: the library and the scan of the file's
 * streams run in threads, Poppler in processes, and all of them have a time limit.
 */
export async function inspectPdfBuffer(pdf: Uint8Array, limits: ReadLimits) {
  checkPdf(pdf)
  const { engine, document } = await readDocument(pdf, limits)
  return {
    engine,
    pageCount: document.pageCount,
    ...formatPdfPages(document, limits.maxChars),
    likelyVisualOrScanned: isLikelyVisualOrScanned(document),
  }
}

function checkPdf(pdf: Uint8Array) {
  const fail = (code: PdfReadError['code'], message: string) => {
    throw new PdfReadError({ code, message })
  }
  if (pdf.length === 0) fail('invalid_pdf', 'PDF buffer is empty.')
  if (pdf.length > largestPdfMiB * mebibyte) fail('oversized', `PDF exceeds ${largestPdfMiB} MiB limit.`)
  if (!latin1(pdf.subarray(0, 1024)).includes('%PDF-')) fail('invalid_pdf', 'Invalid PDF file: missing %PDF- header.')
  if (hasEncryptDictionary(pdf)) fail('encrypted', notSupported)
}

/** Files name their encryption at the end or, when they are made for the web, near the beginning. */
const hasEncryptDictionary = (pdf: Uint8Array) =>
  [pdf.subarray(0, 256 * 1024), pdf.subarray(-64 * 1024)].some((part) =>
    /\/Encrypt\s+(\d+\s+\d+\s+R|<<)/.test(latin1(part)),
  )

const latin1 = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1')

/** In the order in which they are tried. */
const engines: Record<
  'library' | 'poppler' | 'fallback',
  (pdf: Uint8Array, limits: ReadLimits) => Promise<PdfDocument>
> = {
  library: (pdf, limits) => library('inspectPdfWithLibrary', [pdf, limits], { withinMs: threadLimitMs }),
  poppler: extractPdfWithPoppler,
  fallback: (pdf, limits) => scan('scanPdfStreams', [pdf, limits], { withinMs: threadLimitMs }),
}

type Engine = keyof typeof engines

/** The first engine that can read the file has it, but none gets behind a password. */
async function readDocument(pdf: Uint8Array, limits: ReadLimits): Promise<{ engine: Engine; document: PdfDocument }> {
  const names = Object.keys(engines) as Engine[]
  let reason = ''
  for (const engine of pdf.length > largestForLibrary ? names.slice(1) : names) {
    try {
      return { engine, document: await engines[engine](pdf, limits) }
    } catch (error) {
      reason = messageOf(error)
      if (/password|encrypted/i.test(reason)) {
        const locked = 'Encrypted PDF files require a password and cannot be extracted.'
        throw new PdfReadError({ code: 'encrypted', message: engine === 'library' ? locked : notSupported })
      }
      logNonFatalError('pdfReader', error, engine)
    }
  }
  throw new PdfReadError({ code: 'extraction_failed', message: `PDF inspection failed: ${reason}` })
}

const library = runInThread<typeof import('./inspect-pdf-with-library.ts')>(
  new URL('./inspect-pdf-with-library.ts', import.meta.url),
)
const scan = runInThread<typeof import('./scan-pdf-streams.ts')>(new URL('./scan-pdf-streams.ts', import.meta.url))
