import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { Data } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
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

type Engine = 'library' | 'poppler' | 'fallback'

/** The first engine that can read the file has it, but none gets behind a password. */
async function readDocument(pdf: Uint8Array, limits: ReadLimits): Promise<{ engine: Engine; document: PdfDocument }> {
  const engines: readonly Engine[] = ['library', 'poppler', 'fallback']
  let reason = ''
  for (const engine of pdf.length > largestForLibrary ? engines.slice(1) : engines) {
    try {
      const document = await (engine === 'poppler'
        ? extractPdfWithPoppler(pdf, limits)
        : readInThread(engine, pdf, limits))
      return { engine, document }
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

async function readInThread(engine: Engine, pdf: Uint8Array, limits: ReadLimits): Promise<PdfDocument> {
  const thread = new Worker(new URL('./pdf-thread.ts', import.meta.url), {
    workerData: { engine, pdf, limits },
    execArgv: [],
  })
  try {
    const [document] = await once(thread, 'message', { signal: AbortSignal.timeout(threadLimitMs) })
    return document
  } finally {
    void thread.terminate()
  }
}
