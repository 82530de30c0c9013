import { Worker } from 'node:worker_threads'

export interface ThreadLimits {
  /** Ends the thread, however far it is. */
  readonly signal?: AbortSignal
  readonly withinMs?: number
}

type AnyFunction = (...args: never[]) => unknown
type FunctionName<Module> = { [Name in keyof Module]: Module[Name] extends AnyFunction ? Name : never }[keyof Module]
type Function<Module, Name extends keyof Module> = Extract<Module[Name], AnyFunction>

/**
 * Calls functions of a module in a thread of their own, each call in a new one, so that work which takes long holds up no
 * window. Arguments and answer are copied. The build finds the module when its address is written just as `new URL` with `import.meta.url`:
 *
 *     const saving = runInThread<typeof import('./save.ts')>(new URL('./save.ts', …))
 *     await saving('saveConversation', [conversation], { withinMs: 60_000 })
 */
export function runInThread<Module extends object>(module: URL) {
  return async <Name extends FunctionName<Module>>(
    name: Name,
    args: Parameters<Function<Module, Name>>,
    { signal, withinMs }: ThreadLimits = {},
  ): Promise<Awaited<ReturnType<Function<Module, Name>>>> => {
    const limits = [signal, withinMs === undefined ? undefined : AbortSignal.timeout(withinMs)]
    const end = AbortSignal.any(limits.filter((limit) => limit !== undefined))
    end.throwIfAborted()
    const thread = new Worker(caller, { eval: true, execArgv: [], workerData: { module: module.href, name, args } })
    try {
      return await answerOf(thread, end)
    } finally {
      void thread.terminate()
    }
  }
}

type Answer<Value> =
  { readonly value: Value } | { readonly failure: { readonly message: string; readonly code?: string } }

/** Errors are told by their words: of those of a library's own kind a copy would lose the message. */
const caller = `
  const { parentPort, workerData: { module, name, args } } = require('node:worker_threads')
  import(module)
    .then((functions) => functions[name](...args))
    .then((value) => parentPort.postMessage({ value }))
    .catch((error) => parentPort.postMessage({ failure: { message: String(error?.message ?? error), code: error?.code } }))`

function answerOf<Value>(thread: Worker, end: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    thread.once('message', (answer: Answer<Value>) => {
      if ('value' in answer) resolve(answer.value)
      else
        reject(Object.assign(new Error(answer.failure.message), answer.failure.code && { code: answer.failure.code }))
    })
    thread.once('error', reject) // it ran out of memory, or its answer can't be copied
    thread.once('exit', (code) => reject(new Error(`A thread ended without an answer (${code}).`)))
    end.addEventListener('abort', () => reject(end.reason), { once: true })
  })
}
