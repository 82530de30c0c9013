import { Worker } from 'node:worker_threads'
import { Effect, type Scope } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { ServerResult } from './call-result.ts'
import type { ServerAddress, ServerTool } from './connection.ts'
import type { ConnectionReply, ConnectionRequest, ToolInput, ToThread } from './connection-thread.ts'

export interface OpenConnection {
  readonly tools: readonly ServerTool[]
  readonly call: (tool: string, input: ToolInput) => Effect.Effect<ServerResult, EngineError>
  /** Waits until the connection ends by itself, and says why. */
  readonly lost: Effect.Effect<string, EngineError>
}

/** Connects to a server until the scope closes. */
export type OpenServer = (address: ServerAddress) => Effect.Effect<OpenConnection, EngineError, Scope.Scope>

/**
 * All servers are spoken to in one thread, which begins with the first of them: to read a message of many megabytes
 * takes about a second, and so does to load all that speaks to them. It ends with the scope.
 */
export const makeConnections = Effect.gen(function* () {
  const waiting = new Map<number, (reply: ConnectionReply) => void>()
  let thread: Worker | undefined
  let lastID = 0
  const tell = (message: ToThread) => thread?.postMessage(message)

  const start = () => {
    const started = new Worker(new URL('./connection-thread.ts', import.meta.url), { execArgv: [] })
    started.on('message', (reply: ConnectionReply) => waiting.get(reply.id)?.(reply))
    started.on('error', ({ message }) => {
      thread = undefined
      for (const [id, settle] of waiting) settle({ id, failure: message })
    })
    return started
  }

  const ask = <A>(request: ConnectionRequest): Effect.Effect<A, EngineError> =>
    Effect.callback((resume) => {
      const id = ++lastID
      waiting.set(id, (reply) => {
        waiting.delete(id)
        const isFailure = 'failure' in reply
        resume(
          isFailure
            ? Effect.fail(new EngineError({ code: 'unavailable', message: reply.failure }))
            : Effect.succeed(reply.value as A),
        )
      })
      thread ??= start()
      tell({ id, request })
      return Effect.sync(() => {
        if (waiting.delete(id)) tell({ id, cancelled: true })
      })
    })

  yield* Effect.addFinalizer(() => Effect.sync(() => tell('end')))

  let lastConnection = 0
  const open: OpenServer = Effect.fnUntraced(function* (address) {
    const connection = ++lastConnection
    yield* Effect.addFinalizer(() => Effect.ignore(ask({ type: 'close', connection })))
    const tools = yield* ask<readonly ServerTool[]>({ type: 'open', connection, address })
    return {
      tools,
      call: (tool, input) => ask<ServerResult>({ type: 'call', connection, tool, input }),
      lost: ask<string>({ type: 'lost', connection }),
    }
  })
  return open
})
