/*
 * Runs connections to MCP servers in a worker thread and answers the requests that arrive as
 * messages. Each request becomes a fiber of its own, so a slow call doesn't hold up the others,
 * and its exit is sent back under the request's id. Connections are kept by number between
 * requests: one is opened, then used, then closed.
 */
import { parentPort } from 'node:worker_threads'
import { Cause, Effect, Exit, Fiber, Scope } from 'effect'
import { type McpConnection, openConnection, type ServerAddress } from './connection.ts'

/** What `connections.ts` asks of this thread, with an id that the reply bears, too. */
export type ConnectionRequest =
  /** Gives the server's tools. */
  | { readonly type: 'open'; readonly connection: number; readonly address: ServerAddress }
  /** Gives a `ServerResult`. */
  | { readonly type: 'call'; readonly connection: number; readonly tool: string; readonly input: ToolInput }
  /** Replied to when the connection has ended by itself, with the reason. */
  | { readonly type: 'lost'; readonly connection: number }
  | { readonly type: 'close'; readonly connection: number }
export type ToolInput = Readonly<Record<string, unknown>>

/**
 * Errors cross to the other thread as text only, so their class and further fields are lost.
 */
export type ConnectionReply = { readonly id: number } & ({ readonly value: unknown } | { readonly failure: string })

export type ToThread =
  | { readonly id: number; readonly request: ConnectionRequest }
  | { readonly id: number; readonly cancelled: true }
  /** Nothing more will be asked: the thread ends with its last connection. */
  | 'end'

/**
 * `opened` is missing while the connection is still being made.
 */
const connections = new Map<number, { readonly scope: Scope.Closeable; opened?: McpConnection }>()

const answer = (request: ConnectionRequest): Effect.Effect<unknown, Error> =>
  Effect.gen(function* () {
    const { connection: id } = request
    if (request.type === 'open') {
      const scope = yield* Scope.make()
      const connection: { scope: Scope.Closeable; opened?: McpConnection } = { scope }
      // Entered before opening begins, so that a close request that comes meanwhile finds the
      // scope and can release what was acquired so far.
      connections.set(id, connection)
      connection.opened = yield* Scope.provide(openConnection(request.address), scope)
      return connection.opened.tools
    }
    const connection = connections.get(id)
    if (request.type === 'close') {
      // Taken out before the scope closes, so new calls fail at once rather than reach a
      // connection that is going away. Closing an unknown number does nothing and still gets a
      // reply.
      connections.delete(id)
      return connection && (yield* Scope.close(connection.scope, Exit.void))
    }
    // Reached by calls and by waits for the loss, whether the connection was closed, never opened
    // or isn't ready yet.
    if (!connection?.opened) return yield* Effect.fail(new Error('The server was disconnected.'))
    // Stays pending for as long as the connection holds, which is why requests can't be handled
    // one after another.
    if (request.type === 'lost') return yield* connection.opened.lost
    return yield* connection.opened.call(request.tool, request.input)
  })

const running = new Map<number, Fiber.Fiber<unknown, Error>>()

parentPort?.on('message', (message: ToThread) => {
  if (message === 'end') return parentPort?.close()
  const { id } = message
  if ('cancelled' in message) {
    const fiber = running.get(id)
    // The interrupted fiber still goes through its observer, so a cancelled request gets a failure
    // as its reply. If it has already ended, there is no fiber left and the message is ignored.
    if (fiber) Effect.runFork(Fiber.interrupt(fiber))
    return
  }
  const fiber = Effect.runFork(answer(message.request))
  // Must come before the observer is added: a fiber that has already ended calls it at once, and
  // the entry would then be set after its removal and stay.
  running.set(id, fiber)
  fiber.addObserver((exit) => {
    running.delete(id)
    const reply: ConnectionReply = Exit.isSuccess(exit)
      ? { id, value: exit.value }
      : { id, failure: messageOf(Cause.squash(exit.cause)) }
    parentPort?.postMessage(reply)
  })
})

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
