import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

/** What a module tells that runs as a thread of its own. The thread ends with its first message, or with the signal. */
export async function fromThread<Told>(module: URL, workerData: unknown, signal?: AbortSignal): Promise<Told> {
  const thread = new Worker(module, {
    workerData,
    // What the program was started with is not for its threads.
    execArgv: [],
  })
  try {
    const [told] = await once(thread, 'message', { signal })
    return told
  } finally {
    void thread.terminate()
  }
}
