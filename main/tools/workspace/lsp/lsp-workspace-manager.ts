/*
 * Passes questions about code to a worker thread and hands its answers back as promises. The four
 * question methods all go through `#ask`, which starts the thread if none is there and opens a
 * channel for that one question, so answers can't be mixed up. Two pieces of memory are shared
 * with the thread: the counts, and a flag for each question that tells it to give up. `dispose`
 * and the thread's own exit both end in `#forget`, after which the next question starts a new
 * thread.
 */
import { once } from 'node:events'
import { MessageChannel, Worker } from 'node:worker_threads'
import { Data } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type {
  CodeAnswers,
  CodePosition,
  CodeQuestion,
  CodeWishes,
  DiagnosticsWish,
  ReferencesWish,
  SymbolsWish,
} from './language-results.ts'
import type { Answered, Asked } from './language-thread.ts'

export class LspNamespaceError extends Data.TaggedError('LspNamespaceError')<{ readonly message: string }> {}

/** The service can't answer at all. */
export class LspWorkspaceError extends Data.TaggedError('LspWorkspaceError')<{
  readonly workspaceRoot?: string
  readonly message: string
  readonly cause?: unknown
}> {}

/** How long the thread may take to end what it has started. */
const endLimitMs = 1000

/**
 * What a compiler knows of the code in a folder. The language services run in a thread of their own, which begins with the
 * first question; its projects stay open for the next ones. After `dispose`, a question begins anew.
 */
export class LspWorkspaceManager {
  #thread?: Worker
  /**
   * Slot 0 holds services and slot 1 processes. While no thread is known this is a plain array of
   * zeros, so both getters read 0.
   */
  #counts: Int32Array = new Int32Array(2)

  get activeServiceCount(): number {
    return Atomics.load(this.#counts, 0)
  }

  get activeProcessCount(): number {
    return Atomics.load(this.#counts, 1)
  }

  diagnostics(cwd: string, wish: DiagnosticsWish = {}, signal?: AbortSignal) {
    return this.#ask('diagnostics', cwd, wish, signal)
  }

  definition(cwd: string, wish: CodePosition, signal?: AbortSignal) {
    return this.#ask('definition', cwd, wish, signal)
  }

  references(cwd: string, wish: ReferencesWish, signal?: AbortSignal) {
    return this.#ask('references', cwd, wish, signal)
  }

  symbols(cwd: string, wish: SymbolsWish = {}, signal?: AbortSignal) {
    return this.#ask('symbols', cwd, wish, signal)
  }

  async dispose(): Promise<void> {
    const thread = this.#thread
    if (!thread) return
    // Forgotten before the wait, so that a question asked meanwhile starts a new thread instead of
    // reaching one that is ending.
    this.#forget(thread)
    thread.ref()
    thread.postMessage('end')
    await once(thread, 'exit', { signal: AbortSignal.timeout(endLimitMs) }).catch(() => thread.terminate())
  }

  async #ask<Question extends CodeQuestion>(
    question: Question,
    cwd: string,
    wish: CodeWishes[Question],
    signal?: AbortSignal,
  ): Promise<CodeAnswers[Question]> {
    // A signal that has already aborted fires no further event, so the listener below would never
    // hear of it.
    signal?.throwIfAborted()
    const { port1: answers, port2: reply } = new MessageChannel()
    // Shared memory rather than a message, because a thread busy with synchronous work can read it
    // midway but can't receive messages.
    const cancelled = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT))
    const { promise, resolve, reject } = Promise.withResolvers<CodeAnswers[Question]>()
    const leave = () => {
      Atomics.store(cancelled, 0, 1)
      reject(signal?.reason)
    }
    signal?.addEventListener('abort', leave, { once: true })
    answers.once('message', (answer: Answered<Question>) =>
      'value' in answer ? resolve(answer.value) : reject(new LspNamespaceError({ message: answer.failure })),
    )
    // Also fires after an answer, once the port is closed below; the promise is settled by then
    // and the rejection does nothing.
    answers.once('close', () =>
      reject(new LspWorkspaceError({ message: 'The language service has ended.', workspaceRoot: cwd })),
    )
    this.#thread ??= this.#start()
    this.#thread.postMessage({ question, cwd, wish, cancelled, reply } satisfies Asked<Question>, [reply])
    return promise.finally(() => {
      signal?.removeEventListener('abort', leave)
      answers.close()
    })
  }

  #start(): Worker {
    this.#counts = new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT))
    const thread = new Worker(new URL('./language-thread.ts', import.meta.url), {
      execArgv: [],
      workerData: this.#counts,
    })
    thread.unref() // only questions keep the process
    // Without a listener, an error in the thread would be thrown in this process.
    thread.on('error', (error) => logNonFatalError('lspNamespace', error, 'language-thread'))
    thread.once('exit', () => this.#forget(thread))
    return thread
  }

  #forget(thread: Worker): void {
    // A disposed thread may exit after its successor has started, and must not take that one's
    // place away.
    if (this.#thread !== thread) return
    this.#thread = undefined
    this.#counts = new Int32Array(2)
  }
}
