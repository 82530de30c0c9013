/*
 * Offers a model one tool whose input is a JavaScript program, and turns the outcome of that
 * program into a tool result or an error. A call passes the refusals first, then the callable
 * tools are gathered from the engine's list and the namespaces, and only then does the script run,
 * with a time budget and a limit of calls. During the run, a path that the script names is mapped
 * back to the engine's id and called through the context of the outer call. The paths of admitted
 * calls are kept for the metadata or the failure text.
 */
import { Effect, Schema } from 'effect'
import {
  EngineToolError,
  type EngineToolResult,
  type ToolContext,
  type ToolDefinition,
} from '#platform/engine/index.ts'
import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { toToolInputJsonSchema } from '../../tools/tool-input-schema.ts'
import type { HarnessPluginContext } from '../context.ts'
import { toolResultText } from '../core/tool-results.ts'
import { localProvider } from '../prompt/model-label.ts'
import { syncDynamicTools } from '../tools/dynamic-tools.ts'
import { toolWork } from '../tools/tool-work.ts'
import { runScript } from './run-script.ts'
import type { ScriptEnd, ScriptError } from './script-thread.ts'
import type { CodeModeTool } from './tool-tree.ts'

/** In milliseconds. */
const [shortest, usual, longest] = [50, 60_000, 120_000]
/**
 * Searches count against this as well, since the thread admits them through the same counter as
 * tool calls.
 */
const mostCalls = 64
/** They speak to the person, or call other tools. */
const notForScripts: readonly string[] = [
  ...['execute', 'execute_batch', 'question', 'ack_notification', 'get_dynamic_tools', 'call_dynamic_tool'],
  ...['todowrite', 'subagent'],
]

const description = `Runs a short JavaScript program that calls many structured MCP or read-only tools in memory, without a model turn for each.
USE ONLY WHEN: you fan out, paginate or join results across at least 8 such calls, and sequential turns would copy ids and JSON back and forth.
NEVER USE FOR: normal coding steps of 1 to 5 \`read\`, \`glob\`, \`grep\` or \`edit\` calls (emit parallel native tool calls instead), or OS commands (use \`shell\`).
Runtime rules: write plain script text without code fences; call \`await tools.<namespace>.<toolName>(args)\`, or \`await tools.read(args)\`; run independent calls with \`Promise.all\` or \`Promise.allSettled\`; end with an explicit \`return\` of a compact summary. \`search("words")\` finds tools and their signatures.
Structured tools (MCP, \`vantrel\`, \`lsp\`) return objects and arrays that are parsed already; \`read\`, \`grep\` and \`glob\` return strings. There are no imports, timers, background jobs, host globals or file system. Hard timeout: at most ${longest} ms.`

/**
 * Only describes the input to the model. The fields are read from the raw input in execute, so a
 * field added here must be read there, too.
 */
const Input = Schema.Struct({
  code: Schema.String.annotate({
    description:
      'A plain batch program without markdown fences that calls `await tools.<namespace>.<tool>(args)` and returns a compact summary.',
  }),
  timeoutMs: Schema.optional(
    Schema.Finite.annotate({
      description: `Optional wall-clock timeout in milliseconds (clamped to [${shortest}, ${longest}], default ${usual}).`,
    }),
  ),
})

/** Lets a model write a program instead of calling tools one by one. Each of its calls is checked like any other. */
export function batchTool(harness: HarnessPluginContext): readonly ToolDefinition[] {
  // Without the neighbour there would be no namespaces for scriptTools to list, so the tool isn't
  // offered at all then.
  const { cfg, diag, neighbours, providerAndContext } = harness
  if (!cfg.programmaticBatchTool || !cfg.dynamicTools || !neighbours.dynamicTools) return []
  return [
    {
      name: 'execute_batch',
      options: { codemode: false },
      description,
      // As plain JSON Schema, so that also what it doesn't declare arrives.
      input: toToolInputJsonSchema(Input),
      execute: Effect.fnUntraced(function* (given: unknown, context: ToolContext) {
        // Asked at each call, since the provider depends on the session.
        if (providerAndContext(context.sessionID).providerID === localProvider) {
          return yield* refusal('`vantrel.execute_batch` is strictly disabled on <= 32K local Quorlix profiles.')
        }
        const input = recordOf(given) ?? {}
        // Not declared in the schema, but a model may send it all the same; it then hears why not,
        // instead of waiting for a background run.
        if (input.background === true) return yield* refusal(noBackground)
        const code = scriptIn(textOf(input.code) ?? '')
        if (!code) return yield* new EngineToolError({ message: '`code` must be a non-empty JavaScript string.' })
        // Goes by the text alone, so a mention inside a string or a comment is refused as well.
        if (/\b(Bun|Deno)\s*\./.test(code)) return yield* refusal(noHostGlobals)
        const tools = yield* scriptTools(harness)
        // Counted after the refusals and the listing of tools, so a call that ends there doesn't
        // add to it.
        diag.programmaticBatchCalls += 1
        // Floored, then clamped: 10 becomes 50, 1500.7 becomes 1500 and 500000 becomes 120000. The
        // lower bound is also the tick of the clock in runBatch.
        const timeoutMs = Math.min(longest, Math.max(shortest, Math.floor(numberOf(input.timeoutMs) ?? usual)))
        return yield* runBatch(harness, context, { code, tools, timeoutMs })
      }),
    },
  ]
}

const refusal = (message: string) => new EngineToolError({ message: `Refused: ${message}` })

const noBackground = `\`background: true\` is disabled on \`vantrel.execute_batch\`. Batch programs run synchronously within the hard <= ${longest}ms timeout.`

const noHostGlobals =
  'direct `Bun.*` / `Deno.*` host APIs are disabled in `vantrel.execute_batch` so every file and MCP call passes through Vantrel permission, TCC, lock, and receipt hooks. Invoke `await tools.read(...)`, `await tools.grep(...)`, or `await tools.<namespace>.<tool>(...)` instead.'

/** Models like to put a program into a block of Markdown. */
function scriptIn(text: string): string {
  // Matches only when one block spans the whole text; a program with a fence somewhere in its
  // middle is left as it is.
  const [, inside] = /^\s*```(?:js|javascript|ts|typescript)?[ \t]*\r?\n([\s\S]*)\r?\n```\s*$/i.exec(text) ?? []
  return (inside ?? text).trim()
}

/**
 * The id is what a call needs; the script knows the path alone, and runBatch takes the id off
 * before the list goes to the thread.
 */
interface BatchTool extends CodeModeTool {
  /** The engine's id. */
  readonly targetId: string
}

/**
 * Joins the engine's tools that have no namespace with those that the neighbour lists by
 * namespace, then filters both by the same rule. A sync that fails ends the call before a script
 * starts.
 */
const scriptTools = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const known = yield* syncDynamicTools(harness).pipe(
    Effect.mapError(({ message }) => new EngineToolError({ message })),
  )
  // Only an explicit false of codemode excludes a tool, so one without options stays callable.
  const mayCall = (id: string, name: string) =>
    !notForScripts.includes(name) &&
    !name.startsWith('__vx_container_') &&
    known.find((tool) => tool.id === id)?.options?.codemode !== false
  const namespaced = (harness.neighbours.dynamicTools?.listNamespaces() ?? []).flatMap(({ namespace, note, tools }) =>
    tools.map(
      ({ description, inputSchema, targetId, toolName }): BatchTool => ({
        description,
        inputSchema,
        targetId,
        about: note,
        path: `${namespace}.${toolName}`,
      }),
    ),
  )
  // Only the first segment counts: for github.issues.list it is github. A plain tool of that name
  // gives way, as both would stand at tools.github.
  const namespaces = new Set(namespaced.map(({ path }) => path.split('.')[0]))
  const plain = known
    .filter(({ name, options }) => !options?.namespace?.trim() && !namespaces.has(name))
    .map(
      ({ description, id, input, name }): BatchTool => ({
        description,
        targetId: id,
        about: '',
        path: name,
        inputSchema: toToolInputJsonSchema(input),
      }),
    )
  // The excluded names are bare, so the last segment is compared. Without a dot lastIndexOf gives
  // -1, and the slice from 0 takes the whole name.
  return [...plain, ...namespaced].filter(({ path, targetId }) =>
    mayCall(targetId, path.slice(path.lastIndexOf('.') + 1)),
  )
})

/**
 * By now the code is free of its fence and not empty, and the timeout is clamped.
 */
interface Batch {
  readonly code: string
  readonly tools: readonly BatchTool[]
  readonly timeoutMs: number
}

const runBatch = Effect.fnUntraced(function* (
  { diag, host }: HarnessPluginContext,
  context: ToolContext,
  { code, timeoutMs, tools }: Batch,
) {
  // In order of admission and with searches, so it also holds calls that fail later.
  const calls: string[] = []
  const end = yield* toolWork(async (stopped) => {
    const late = new AbortController()
    // A budget counted down in ticks can stand still, which a fixed deadline could not: 60000
    // lasts 1200 ticks of 50 ms, plus the time spent on approvals.
    let left = timeoutMs
    const clock = setInterval(() => {
      // While a person is asked for something, no time passes.
      if (!host.hasPendingSessionApproval(context.sessionID)) left -= shortest
      if (left <= 0) late.abort()
    }, shortest)
    try {
      // The await keeps a rejection inside this try. Without it the catch would miss the timeout,
      // and the clock would be cleared at once.
      return await runScript({
        code,
        maxToolCalls: mostCalls,
        signal: AbortSignal.any([stopped, late.signal]),
        tools: tools.map(({ targetId: _, ...tool }) => tool),
        onCall: (path) => calls.push(path),
        async callTool(path, input, signal) {
          // Tool calls alone; the list of calls holds searches, too.
          diag.programmaticBatchInnerCalls += 1
          // The thread has looked the path up in the same list before it passed the call on, so a
          // match is expected here.
          const { targetId } = tools.find((tool) => tool.path === path)!
          const call = context.tool.call(targetId, withoutNulls(input), { codemode: true })
          // When the signal fires, the effect is interrupted; runScript waits for its calls to
          // settle before it gives an end.
          return scriptValue(await Effect.runPromise(call, { signal }))
        },
      })
    } catch (error) {
      // A stop from outside or a broken interpreter is thrown on; what is thrown once the clock
      // has fired counts as the timeout.
      if (!late.signal.aborted) throw error
      const message = `Batch execution exceeded hard timeout of ${timeoutMs}ms (max ${longest}ms).`
      return { failure: { kind: 'TimeoutExceeded', message, hints: [] }, logs: [] }
    } finally {
      clearInterval(clock)
    }
  })
  if (end.failure) return yield* new EngineToolError({ message: describeFailure(end.failure, calls) })
  return { content: describeSuccess(end), metadata: { batchToolCalls: calls.length, toolsInvoked: calls } }
})

/** An absent argument often comes as null. */
function withoutNulls(input: unknown): unknown {
  // Looks at the top level only: { a: null, b: { c: null } } becomes { b: { c: null } }.
  const given = recordOf(input)
  return given ? Object.fromEntries(Object.entries(given).filter(([, value]) => value !== null)) : input
}

/** What a tool has said, as a script works with it. */
function scriptValue(result: EngineToolResult): unknown {
  if (result.output !== undefined) return result.output
  const text = toolResultText(result)
  const plain = text.trim()
  if (plain === '') return null
  // Only text that is bracketed as a whole is parsed, so a file that holds just 42 still arrives
  // as a string.
  if (!/^(\{[\s\S]*\}|\[[\s\S]*\])$/.test(plain)) return text
  try {
    return JSON.parse(plain)
  } catch {
    // Bracketed but no JSON, such as "[draft] notes [end]": the script gets the text untrimmed.
    return text
  }
}

function describeSuccess({ logs, value = 'null' }: ScriptEnd): string {
  // The value is a JSON text. A string is told without its quotes, everything else with an
  // indentation of two.
  const told: unknown = JSON.parse(value)
  const text = typeof told === 'string' ? told : JSON.stringify(told, null, 2)
  return logs.length > 0 ? [text, ['Logs:', ...logs].join('\n')].join('\n\n') : text
}

/**
 * Parts that don't apply are false and fall out. Calls of read and search give "Admitted inner
 * tool calls before failure: 2 (read, search)."
 */
function describeFailure({ hints, kind, location, message }: ScriptError, calls: readonly string[]): string {
  const place = location ? ` (line ${location.line}:${location.column})` : ''
  return [
    `[execute_batch ${kind}${place}] ${message}`,
    hints.length > 0 && `Hints: ${hints.join('; ')}`,
    calls.length > 0 && `Admitted inner tool calls before failure: ${calls.length} (${calls.join(', ')}).`,
  ]
    .filter(Boolean)
    .join('\n')
}
