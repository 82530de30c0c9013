/*
 * Runs one script in a QuickJS interpreter within a worker thread and posts its end to the parent.
 * The script reaches the outside only through host functions that exchange texts: a tool call is
 * posted to the parent, and the answer comes back as a message that settles the promise inside.
 * After each step the pending jobs run until the script waits again. The count of open calls then
 * tells whether an answer is still due or the script is stuck.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { newQuickJSWASMModuleFromVariant, type QuickJSHandle } from 'quickjs-emscripten-core'
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { scriptGlobals } from './script-globals.ts'
import { type CodeModeTool, HostFailure, type SearchRequest, ToolTree } from './tool-tree.ts'

/** What the thread is started with. */
export interface ScriptOrder {
  /**
   * The order travels as workerData, which is cloned, so it can hold plain data but no functions.
   */
  readonly code: string
  readonly tools: readonly CodeModeTool[]
  readonly maxToolCalls: number
}

/** Values are JSON texts. */
export type ThreadMessage =
  | { readonly type: 'call'; readonly id: number; readonly path: string; readonly input: string }
  | { readonly type: 'search' }
  | ({ readonly type: 'end' } & ScriptEnd)

export interface ScriptEnd {
  /** As JSON; absent after a failure. */
  readonly value?: string
  readonly failure?: ScriptError
  readonly logs: readonly string[]
}

export interface ScriptError {
  readonly kind: string
  readonly message: string
  readonly hints: readonly string[]
  /**
   * Counted in the script as it was given, without the wrapper around it.
   */
  readonly location?: { readonly line: number; readonly column: number }
}

/** How a call of a tool has ended: `{ value }` or `{ failure }`, as JSON. */
export interface ToolAnswer {
  readonly id: number
  readonly answer: string
}

const mostMemory = 128 * 1024 * 1024
/** A script is the body of a function, so that it may wait and return. */
const beforeScript = '(async () => {'
/**
 * Appears in stack traces, where scriptError looks for it to find the place of an error.
 */
const fileName = 'script'
const searchHint =
  'Pass search a query string or an object, such as search("issues") or search({ namespace: "github" }).'

const send = (message: ThreadMessage) => parentPort?.postMessage(message)

/** Runs the script where it finds nothing of this computer: only the language, and functions that ask the program. */
async function start({ code, maxToolCalls, tools }: ScriptOrder): Promise<void> {
  const runtime = (await newQuickJSWASMModuleFromVariant(import('@jitl/quickjs-wasmfile-release-sync'))).newRuntime()
  runtime.setMemoryLimit(mostMemory)
  const vm = runtime.newContext()
  const tree = new ToolTree(tools)
  // The first only grows; the second rises with each posted call and falls with its answer.
  let [admitted, open, hasEnded] = [0, 0, false]

  const end = (end: Partial<ScriptEnd>) => {
    hasEnded = true
    send({ type: 'end', logs: [], ...end })
  }
  // Throws before it counts: with a limit of 2, the third and later ones are refused.
  const admit = () => {
    if (admitted >= maxToolCalls) {
      const message = `Execution exceeded its tool-call limit of ${maxToolCalls}.`
      throw new HostFailure('ToolCallLimitExceeded', message)
    }
    admitted += 1
  }
  const host = vm.newObject()
  // Arguments arrive as strings, and the answer goes back as JSON even if the function throws. The
  // handle is freed once the property is set.
  const offer = (name: string, answer: (...args: readonly string[]) => unknown) =>
    vm
      .newFunction(name, (...args) => vm.newString(answered(() => answer(...args.map((arg) => String(vm.dump(arg)))))))
      .consume((handle) => vm.setProp(host, name, handle))

  offer('keys', (path = '') => tree.keysOf(path))
  offer('search', (request = '') => {
    // Checked before it is admitted, so a malformed request uses up no call.
    const asked = readSearch(JSON.parse(request))
    admit()
    send({ type: 'search' })
    return tree.search(asked)
  })
  offer('call', (id, path = '', input = '') => {
    // An unknown path throws here, before the call is counted or posted.
    tree.find(path)
    admit()
    open += 1
    send({ type: 'call', id: Number(id), path, input })
  })
  offer('end', (json = '') => {
    const { failure, logs, value } = JSON.parse(json)
    end({ value, logs, ...(failure && { failure: scriptError(failure) }) })
  })

  // This only yields a function; nothing of the script runs yet. The line break keeps a comment at
  // the script's end from swallowing the closing brackets.
  const evaluated = vm.evalCode(`${beforeScript}${code}\n})`, fileName)
  if (evaluated.error) return end({ failure: scriptError({ kind: 'ParseError', ...vm.dump(evaluated.error) }) })
  const globals = vm.unwrapResult(
    vm.callFunction(vm.unwrapResult(vm.evalCode(`(${scriptGlobals})`)), vm.undefined, host),
  )

  /** Lets the script go on until it waits again. */
  const goOn = (name: string, ...args: QuickJSHandle[]) => {
    vm.unwrapResult(vm.callFunction(vm.getProp(globals, name), vm.undefined, ...args))
    // The interpreter runs what follows an await only when asked to; without this the script would
    // stand still.
    vm.unwrapResult(runtime.executePendingJobs())
    // With no timers inside, only an answer can wake the script, so without an open call it would
    // wait forever.
    if (hasEnded || open > 0) return
    end({ failure: scriptError({ message: 'The program waits for something that never happens.' }) })
  }
  parentPort?.on('message', ({ answer, id }: ToolAnswer) => {
    // Lowered before the script goes on, or the check in goOn would take this call for one still
    // due.
    open -= 1
    attempt(() => goOn('settle', vm.newNumber(id), vm.newString(answer)))
  })
  const attempt = (work: () => void) => {
    try {
      work()
    } catch (error) {
      // The interpreter itself gave up, mostly for want of memory.
      end({ failure: scriptError({ message: messageOf(error) }) })
    }
  }
  attempt(() => goOn('run', evaluated.value))
}

function answered(answer: () => unknown): string {
  try {
    return JSON.stringify({ value: answer() })
  } catch (error) {
    // A HostFailure brings its kind and hints along; of other errors only the message crosses.
    const { kind, hints } = error instanceof HostFailure ? error : {}
    return JSON.stringify({ failure: { kind, hints, message: messageOf(error) } })
  }
}

function readSearch(request: unknown): SearchRequest {
  const asked = typeof request === 'string' ? { query: request } : recordOf(request)
  const { limit, offset } = asked ?? {}
  // Absent is fine; otherwise it must be a whole number from the least on, so 1.5 and "3" are
  // refused.
  const isCount = (value: unknown, least: number) =>
    value === undefined || (Number.isInteger(value) && Number(value) >= least)
  if (!asked || !isCount(limit, 1) || !isCount(offset, 0)) {
    throw new HostFailure('InvalidToolInput', "Invalid input for tool 'search'.", [searchHint])
  }
  return {
    query: textOf(asked.query),
    namespace: textOf(asked.namespace),
    limit: numberOf(limit),
    offset: numberOf(offset),
  }
}

function scriptError(error: JsonRecord): ScriptError {
  const [, line = '', column = ''] = new RegExp(`${fileName}:(\\d+):(\\d+)`).exec(textOf(error.stack) ?? '') ?? []
  const place = { line: Number(line), column: Number(column) - (line === '1' ? beforeScript.length : 0) }
  return {
    kind: textOf(error.kind) ?? 'ExecutionFailure',
    message: textOf(error.message) ?? 'The program has failed.',
    hints: listOf(error.hints, textOf),
    ...(line && { location: place }),
  }
}

// If the interpreter can't be loaded, the rejection ends the thread with an error, which runScript
// passes on.
void start(workerData)
