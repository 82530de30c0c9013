import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

/**
 * The text of the page at `address` for a model to read. A long page takes seconds, so that is done in a thread of its
 * own, which ends with the signal.
 */
export async function readHtml(html: string, address: string, signal: AbortSignal): Promise<string> {
  const thread = new Worker(new URL('./html-thread.ts', import.meta.url), {
    workerData: { html, address },
    // What the program was started with is not for its threads.
    execArgv: [],
  })
  try {
    const [text] = await once(thread, 'message', { signal })
    return text
  } finally {
    void thread.terminate()
  }
}
