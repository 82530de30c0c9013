/*
 * Reads one PDF in a worker thread: workerData brings the engine, the bytes and the limits, and
 * the result goes back as a single message, while a failure ends the thread with a thrown error.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '#shared/text/message-of.ts'
import type { ReadLimits } from './inspect-pdf-buffer.ts'

/** What `inspect-pdf-buffer.ts` starts. */
const { engine, pdf, limits } = workerData as {
  readonly engine: 'library' | 'fallback'
  readonly pdf: Uint8Array
  readonly limits: ReadLimits
}

async function read() {
  // Imported only when chosen: the fallback returns before the import of the library below.
  if (engine === 'fallback') return (await import('./scan-pdf-streams.ts')).scanPdfStreams(pdf, limits)
  const { inspectPdfWithLibrary } = await import('./inspect-pdf-with-library.ts')
  return inspectPdfWithLibrary(pdf, limits)
}

try {
  parentPort?.postMessage(await read())
} catch (error) {
  // Errors of the library's own kinds would arrive without their message.
  throw new Error(messageOf(error))
}
