import { Worker } from 'node:worker_threads'
import { invalidArguments } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { ScriptEnd, ScriptOrder, ThreadMessage, ToolAnswer } from './script-thread.ts'

export interface ScriptRun extends ScriptOrder {
  /** Ends the script and the calls that it has begun. */
  readonly signal: AbortSignal
  readonly callTool: (path: string, input: unknown, signal: AbortSignal) => Promise<unknown>
  /** Hears of each call that is let through; `search` is one, too. */
  readonly onCall: (path: string) => void
}

/**
 * Runs a script that a model wrote, in a thread of its own: however it loops, no window waits. It fails when the signal
 * fires.
 */
export async function runScript({ callTool, onCall, signal, ...order }: ScriptRun): Promise<ScriptEnd> {
  signal.throwIfAborted()
  const thread = new Worker(new URL('./script-thread.ts', import.meta.url), {
    execArgv: [],
    env: {},
    workerData: order,
  })
  const over = new AbortController()
  const calls: Promise<void>[] = []
  const call = async ({ id, input, path }: Extract<ThreadMessage, { type: 'call' }>) => {
    const ended = AbortSignal.any([signal, over.signal])
    const answer = await callTool(path, JSON.parse(input), ended)
      .then((value) => JSON.stringify({ value }))
      .catch((error) => JSON.stringify({ failure: toolFailure(messageOf(error)) }))
    thread.postMessage({ id, answer } satisfies ToolAnswer)
  }
  try {
    return await new Promise<ScriptEnd>((resolve, reject) => {
      thread.on('message', (message: ThreadMessage) => {
        if (message.type === 'end') return resolve(message)
        onCall(message.type === 'call' ? message.path : message.type)
        if (message.type === 'call') calls.push(call(message))
      })
      thread.once('error', reject)
      thread.once('exit', () => reject(new Error('The interpreter has ended without an answer.')))
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
  } finally {
    over.abort()
    void thread.terminate()
    await Promise.all(calls)
  }
}

/** A script was written for the signature that its author remembers. */
const toolFailure = (message: string) =>
  message.startsWith(invalidArguments)
    ? { kind: 'InvalidToolInput', message, hints: [signatureHint] }
    : { kind: 'ToolFailure', message }

const signatureHint = 'The signature may have changed. Use search to get the current signature.'
