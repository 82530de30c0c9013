import { stat } from 'node:fs/promises'
import { Cause, Effect, Exit, Predicate, Record, Schema } from 'effect'
import { EngineToolError, invalidArguments, type Location } from '../contract/common.ts'
import type { EngineToolResult, RegisteredTool, ToolCallEvent, ToolContext } from '../contract/plugin.ts'
import type { ResultPart, ToolState } from '../contract/records.ts'
import type { EngineHooks, EngineParts, StoredAnswer, StoredCall } from '../parts.ts'
import type { EngineStore } from '../store/store.ts'
import { incompleteArguments, readArguments } from './read-arguments.ts'
import { RunningCall } from './running-call.ts'
import type { Restore } from './turn.ts'

export interface ToolCalls {
  /**
   * Runs the calls of a finished answer in their order, those of one kind side by side. When interrupted it still runs their
   * closing hooks and writes.
   */
  readonly run: (calling: CallingAnswer) => Effect.Effect<void>
  readonly afterCall: (callID: string, action: Effect.Effect<void, unknown>) => void
}

export interface CallingAnswer {
  readonly sessionID: string
  readonly location: Location
  readonly answer: StoredAnswer
}

/** A call of the model, or one that a tool makes in its place. */
interface Call {
  readonly id: string
  readonly calling: CallingAnswer
  /** The model's own call, under whose id and name everything is reported. */
  readonly outermost: StoredCall
  readonly codemode: boolean
  /** What is to be known of it however it ends: its output so far, and whether it may have changed what nobody keeps. */
  readonly progress: { output?: string; mayChange?: true }
  /** What is to happen once the outermost call was reported. */
  readonly afterwards: Effect.Effect<void, unknown>[]
}

/** Some answers hold hundreds of calls. All at once, they would hold up everything else. */
const mostAtOnce = 8

/** By the names that models use. */
const kinds: Readonly<Record<string, 'look' | 'edit' | 'command'>> = {
  read: 'look',
  glob: 'look',
  grep: 'look',
  write: 'edit',
  edit: 'edit',
  patch: 'edit',
  shell: 'command',
  bash: 'command',
}

/** What a model reads of a call that was stopped. */
const interruptedText = 'Interrupted.'

export function makeToolCalls(
  {
    events,
    files,
    hooks,
    store,
    tools,
  }: Pick<EngineParts, 'events' | 'files' | 'hooks' | 'tools'> & {
    store: EngineStore
  },
  background: (action: Effect.Effect<void, unknown>) => void,
): ToolCalls {
  const running = new Map<string, Call>()

  /** One of the model's calls: it has a place in the transcript, and events. */
  const runOwnCall = Effect.fnUntraced(function* (calling: CallingAnswer, index: number, restore: Restore) {
    const { answer, sessionID } = calling
    const part = answer.content[index] as StoredCall
    const { id, name } = part
    const ofCall = { sessionID, messageID: answer.id, id, name }
    const save = (state: ToolState, time: Partial<StoredCall['time']>) => {
      part.state = state
      Object.assign(part.time, time)
      store.transcript.savePart(answer, index)
    }

    const read = part.state.status === 'streaming' ? readArguments(name, part.state.raw) : part.state.input
    const sent = typeof read === 'string' ? {} : read
    const input = typeof read === 'string' ? read : tools.foldArguments(name, read)
    if (typeof input !== 'string') {
      save({ status: 'running', input: sent }, { ran: Date.now() })
      events.publish('session.tool.called', { ...ofCall, input })
    }
    const call: Call = { id, calling, outermost: part, codemode: false, progress: {}, afterwards: [] }
    // What hooks rewrite is seen by nobody else.
    const { status, result, error, interrupted } = yield* perform(call, name, structuredClone(input), restore)

    const content = contentOf(result ?? (interrupted ? { content: call.progress.output ?? [] } : undefined))
    const { mayChange } = call.progress
    const metadata = { ...(result?.metadata ?? error?.metadata), ...(mayChange && { mayChange }) }
    const end = { input: sent, content, metadata }
    if (status === 'completed') {
      save({ status, ...end }, { completed: Date.now() })
      events.publish('session.tool.success', { ...ofCall, content, metadata })
    } else {
      const reason = { message: error?.message ?? interruptedText }
      save({ status, ...end, error: reason }, { completed: Date.now() })
      // The end of the execution closes interrupted calls for whoever follows the events.
      if (interrupted) return
      events.publish('session.tool.failed', { ...ofCall, error: reason, content, metadata })
    }
    for (const action of call.afterwards) background(action)
  })

  /** Runs any call with its hooks; itself masked. Instead of arguments that can't be read it gets the reason. */
  const perform = Effect.fnUntraced(function* (
    call: Call,
    name: string,
    input: Record<string, unknown> | string,
    restore: Restore,
  ) {
    const { answer, sessionID } = call.calling
    const event: ToolCallEvent = {
      id: call.id,
      sessionID,
      messageID: answer.id,
      agent: answer.agent,
      codemode: call.codemode,
      tool: tools.foldToolName(name),
      input: typeof input === 'string' ? {} : input,
    }
    running.set(call.id, call)
    const own: RunningCall = { id: call.id, outermostID: call.outermost.id }
    const exit = yield* Effect.exit(restore(typeof input === 'string' ? fail(input) : execute(call, event, own)))
    running.delete(call.id)

    const closed: EngineHooks['execute.after'] = Exit.isSuccess(exit)
      ? { ...event, status: 'completed', result: exit.value }
      : { ...event, status: 'error', error: own.refusal ?? (yield* errorOf(exit.cause)) }
    yield* hooks.run('execute.after', closed, answer.model.providerID)
    // A tool may also fail with the interrupt of something that it waited for. Only an interrupt of the turn ends this.
    const interrupted =
      !own.refusal && Exit.hasInterrupts(exit) && Exit.isFailure(yield* Effect.exit(restore(Effect.void)))
    return { ...closed, interrupted }
  })

  const execute = Effect.fnUntraced(function* (call: Call, event: ToolCallEvent, own: RunningCall) {
    yield* Effect.promise(() => answerOf(call.calling.location.directory))
    yield* hooks
      .run('execute.before', event, call.calling.answer.model.providerID)
      .pipe(
        Effect.catch(({ cause, message }) => (cause instanceof EngineToolError ? Effect.fail(cause) : fail(message))),
      )
    const tool = tools.get(event.tool)
    if (!tool) return yield* fail(`Unknown tool "${event.tool}".`)
    const input = yield* decode(tool, event.input)
    const abort = new AbortController()
    const result = yield* tool.execute(input, contextOf(call, abort.signal)).pipe(
      Effect.provideService(RunningCall, own),
      Effect.onInterrupt(() => Effect.sync(() => abort.abort())),
    )
    return yield* tools.bound(event, result)
  })

  const contextOf = (call: Call, signal: AbortSignal): ToolContext => {
    const { answer, location, sessionID } = call.calling
    let nested = 0
    return {
      id: call.id,
      sessionID,
      messageID: answer.id,
      agent: answer.agent,
      location,
      signal,
      progress: (progress) =>
        Effect.sync(() => {
          const { id, name } = call.outermost
          if (typeof progress.output === 'string') call.progress.output = progress.output
          if (progress.mayChange === true) call.progress.mayChange = true
          events.publish('session.tool.progress', { sessionID, messageID: answer.id, id, name, progress })
        }),
      keepFiles: (keeps) => Effect.map(files.keep({ sessionID }, keeps), (noteChanges) => noteChanges()),
      tool: {
        call: (targetID, input, options) =>
          Effect.uninterruptibleMask(
            Effect.fnUntraced(function* (restore: Restore) {
              const inner = { ...call, id: `${call.id}.${++nested}`, codemode: options?.codemode ?? call.codemode }
              const folded = Predicate.isObject(input) ? tools.foldArguments(targetID, input) : incompleteArguments
              const { status, result, error } = yield* perform(inner, targetID, folded, restore)
              return status === 'completed' && result ? result : yield* error ?? fail(interruptedText)
            }),
          ),
      },
    }
  }

  /**
   * The places of an answer's calls, in groups that wait for each other. A model that edits and tests in one answer wants to
   * test what it has written. What any other tool does isn't known, so it runs with the calls before it.
   */
  const groupsOf = ({ content }: StoredAnswer): readonly (readonly number[])[] => {
    const groups: number[][] = []
    let current: string | undefined
    for (const [index, part] of content.entries()) {
      if (part.type !== 'tool') continue
      const name = tools.foldToolName(part.name)
      const kind = Object.hasOwn(kinds, name) ? kinds[name] : current
      if (groups.length === 0 || kind !== current) groups.push([])
      groups.at(-1)!.push(index)
      current = kind
    }
    return groups
  }

  return {
    run: (calling) =>
      Effect.forEach(
        groupsOf(calling.answer),
        (group) =>
          Effect.forEach(
            group,
            (index) => Effect.uninterruptibleMask((restore) => runOwnCall(calling, index, restore)),
            { concurrency: mostAtOnce, discard: true },
          ),
        { discard: true },
      ),
    afterCall(callID, action) {
      const call = running.get(callID)
      if (call) call.afterwards.push(action)
      else background(action)
    },
  }
}

/** Each question keeps one of the few threads that Node has for files, for as long as a drive is silent. */
const asked = new Map<string, Promise<unknown>>()

/**
 * Waits until a folder answers, whatever it says. Hooks and tools look there synchronously, which would hold up everybody
 * while a network drive is silent. So only this agent waits.
 */
function answerOf(folder: string): Promise<unknown> {
  const answer = asked.get(folder) ?? stat(folder).then(answered, answered)
  asked.set(folder, answer)
  return answer

  function answered() {
    asked.delete(folder)
  }
}

const fail = (message: string) => Effect.fail(new EngineToolError({ message }))

/**
 * An Effect schema drops keys that it doesn't know; plain JSON Schemas are only for the model to read. Many models write
 * null for an argument that they leave out.
 */
function decode(
  { id, input: schema }: RegisteredTool,
  input: Record<string, unknown>,
): Effect.Effect<unknown, EngineToolError> {
  if (!Schema.isSchema(schema)) return Effect.succeed(input)
  const codec = Schema.toCodecJson(schema as Schema.Decoder<unknown>)
  // Hooks leave undefined behind.
  return Schema.decodeUnknownEffect(codec)(Record.filter(input, Predicate.isNotUndefined)).pipe(
    Effect.catch((error) => fail(`${invalidArguments}${id}: ${error.message}`)),
  )
}

/** What the model reads. A fault in a tool's code ends that call alone. */
function errorOf(cause: Cause.Cause<EngineToolError>): Effect.Effect<EngineToolError> {
  if (Cause.hasInterrupts(cause)) return Effect.succeed(new EngineToolError({ message: interruptedText }))
  const error = Cause.squash(cause)
  if (error instanceof EngineToolError) return Effect.succeed(error)
  return Effect.as(
    Effect.logError('A tool crashed.', cause),
    new EngineToolError({ message: error instanceof Error ? error.message : String(error) }),
  )
}

function contentOf(result: EngineToolResult | undefined): readonly ResultPart[] {
  const content = result?.content ?? []
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content
}
