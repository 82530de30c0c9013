import { getCompileCacheDir } from 'node:module'
import path from 'node:path'
import { SHARE_ENV, Worker } from 'node:worker_threads'

export interface ThreadLimits {
  /** Ends the thread, however far it is, and with it all other calls in a kept one. */
  readonly signal?: AbortSignal
  readonly withinMs?: number
}

export interface ThreadOptions {
  /** All calls go to one thread, which ends after a minute without any. For modules that take long to load. */
  readonly isKept?: boolean
}

type AnyFunction = (...args: never[]) => unknown
type FunctionName<Module> = { [Name in keyof Module]: Module[Name] extends AnyFunction ? Name : never }[keyof Module]
type Function<Module, Name extends keyof Module> = Extract<Module[Name], AnyFunction>

const keptMs = 60_000

/**
 * Calls functions of a module in a thread, so that work which takes long holds up no window. Each call has a thread of its
 * own, unless it is kept. Arguments and answer are copied. The build finds the module when its address is written just as
 * `new URL` with `import.meta.url`:
 *
 *     const saving = runInThread<typeof import('./save.ts')>(new URL('./save.ts', …))
 *     await saving('saveConversation', [conversation], { withinMs: 60_000 })
 */
export function runInThread<Module extends object>(module: URL, { isKept = false }: ThreadOptions = {}) {
  let kept: ModuleThread | undefined
  return async <Name extends FunctionName<Module>>(
    name: Name,
    args: Parameters<Function<Module, Name>>,
    { signal, withinMs }: ThreadLimits = {},
  ): Promise<Awaited<ReturnType<Function<Module, Name>>>> => {
    const limits = [signal, withinMs === undefined ? undefined : AbortSignal.timeout(withinMs)]
    const end = AbortSignal.any(limits.filter((limit) => limit !== undefined))
    end.throwIfAborted()
    const thread = kept?.isOpen ? kept : new ModuleThread(module)
    if (isKept) kept = thread
    const stop = () => thread.close(end.reason)
    end.addEventListener('abort', stop, { once: true })
    try {
      return (await thread.call(String(name), args)) as Awaited<ReturnType<Function<Module, Name>>>
    } finally {
      end.removeEventListener('abort', stop)
      if (!isKept) thread.close()
    }
  }
}

type Answer = { readonly id: number } & (
  | { readonly value: unknown }
  | { readonly failure: { readonly message: string; readonly code?: string } }
)

/**
 * Errors are told by their words: of those of a library's own kind a copy would lose the message. Threads don't inherit
 * the cache of compiled modules.
 */
const caller = `
  const { enableCompileCache, flushCompileCache } = require('node:module')
  const { parentPort, workerData: { module, cache } } = require('node:worker_threads')
  if (cache) enableCompileCache(cache)
  const loading = import(module)
  let hasAnswered = false
  parentPort.on('message', async ({ id, name, args }) => {
    try {
      const functions = await loading
      parentPort.postMessage({ id, value: await functions[name](...args) })
    } catch (error) {
      parentPort.postMessage({ id, failure: { message: String(error?.message ?? error), code: error?.code } })
    }
    if (!hasAnswered) flushCompileCache()
    hasAnswered = true
  })`

class ModuleThread {
  readonly #worker: Worker
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>()
  #lastId = 0
  #idle: NodeJS.Timeout | undefined
  isOpen = true

  constructor(module: URL) {
    const cacheFolder = getCompileCacheDir()
    // Node adds the folder of its version by itself.
    const workerData = { module: module.href, cache: cacheFolder && path.dirname(cacheFolder) }
    this.#worker = new Worker(caller, { eval: true, execArgv: [], env: SHARE_ENV, workerData })
    this.#worker.on('message', (answer: Answer) => this.#settle(answer))
    this.#worker.on('error', (error) => this.close(error)) // it ran out of memory, or its answer can't be copied
    this.#worker.on('exit', (code) => this.close(new Error(`A thread ended without an answer (${code}).`)))
  }

  call(name: string, args: readonly unknown[]): Promise<unknown> {
    const id = ++this.#lastId
    const call = Promise.withResolvers<unknown>()
    this.#calls.set(id, call)
    clearTimeout(this.#idle)
    this.#worker.ref() // the process waits for it, but only as long as there's something to wait for
    this.#worker.postMessage({ id, name, args })
    return call.promise
  }

  #settle(answer: Answer): void {
    const call = this.#calls.get(answer.id)
    this.#calls.delete(answer.id)
    if ('value' in answer) call?.resolve(answer.value)
    else {
      const { code, message } = answer.failure
      call?.reject(Object.assign(new Error(message), code && { code }))
    }
    if (this.#calls.size > 0) return
    this.#worker.unref()
    this.#idle = setTimeout(() => this.close(), keptMs).unref()
  }

  close(reason?: unknown): void {
    this.isOpen = false
    clearTimeout(this.#idle)
    for (const { reject } of this.#calls.values()) reject(reason)
    this.#calls.clear()
    void this.#worker.terminate()
  }
}
