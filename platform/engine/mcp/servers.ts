import { mkdir } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { Deferred, Effect, FiberMap, type Scope, Semaphore } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { EngineDefinition } from '../contract/engine.ts'
import type { McpServerConfig, McpServerStatus } from '../contract/records.ts'
import type { EngineParts, McpServers } from '../parts.ts'
import { makeConnections, type OpenConnection } from './connections.ts'
import { readKnownTools } from './known-tools.ts'
import { toolOfServer } from './tools.ts'

/** A local server may have to be downloaded first, and would begin anew each time. */
const connectLimitsMs = { local: 10 * 60_000, remote: 30_000 } as const
/** A server that hangs as it starts isn't to hold a turn up for so long. */
const callLimitMs = 30_000
/** A connection that has held for so long is made anew when it is lost. A broken server would be started for ever. */
const provenAfterMs = 10_000

type Needs = Pick<EngineParts, 'config' | 'environment' | 'paths' | 'permission' | 'tools'> &
  Pick<EngineDefinition, 'app'>

interface Server {
  readonly name: string
  readonly config: McpServerConfig
  status: McpServerStatus['status']
  connection?: OpenConnection
  /** Tells how the attempt to connect went. There from the attempt on until the connection ends. */
  connected?: Deferred.Deferred<void, EngineError>
}

/** Connects to the configured servers. None of them waits for another, and the engine waits for none. */
export const makeMcpServers = Effect.fnUntraced(function* ({
  app,
  config,
  environment,
  paths,
  permission,
  tools,
}: Needs): Effect.fn.Return<McpServers, never, Scope.Scope> {
  const servers = new Map<string, Server>()
  const known = yield* readKnownTools(paths.config)
  const open = yield* makeConnections
  const held = yield* FiberMap.make<string>()
  const scope = yield* Effect.scope
  const configuring = yield* Semaphore.make(1)

  const change = (server: Server, status: Server['status'], connection?: OpenConnection) => {
    Object.assign(server, { status, connection })
    return Effect.ignore(tools.reload())
  }

  const connect = (server: Server): Effect.Effect<void, EngineError> =>
    Effect.suspend(() => {
      if (server.connected) return Deferred.await(server.connected)
      const connected = Deferred.makeUnsafe<void, EngineError>()
      server.connected = connected
      return Effect.gen(function* () {
        yield* change(server, 'connecting')
        // What is left of an earlier connection may still be ending.
        yield* FiberMap.remove(held, server.name)
        yield* FiberMap.run(held, server.name, hold(server, connected))
        yield* Deferred.await(connected)
      })
    })

  const connectBeside = (server: Server) =>
    Effect.asVoid(Effect.forkIn(Effect.ignore(connect(server)), scope, { startImmediately: true }))

  /** Keeps the connection for as long as it lasts. */
  const hold = (server: Server, connected: Deferred.Deferred<void, EngineError>) => {
    let connectedAt = Infinity
    return Effect.gen(function* () {
      // Never the folder that a person works in: a server started by `npx` would be the one that lies there.
      const folder = paths.config
      yield* Effect.ignore(Effect.tryPromise(() => mkdir(folder, { recursive: true })))
      const limitMs = connectLimitsMs[server.config.type]
      const address = { app, config: server.config, folder, environment: environment(), limitMs }
      const connection = yield* open(address).pipe(
        Effect.timeoutOrElse({ duration: limitMs, orElse: () => unavailable('The server does not answer.') }),
      )
      yield* known.learn(server.name, connection.tools)
      yield* change(server, 'connected', connection)
      connectedAt = Date.now()
      yield* Deferred.succeed(connected, undefined)
      return yield* unavailable(yield* connection.lost)
    }).pipe(
      // Told before the connection is closed: a server that hangs takes its time to end.
      Effect.catch(
        Effect.fnUntraced(function* (error) {
          const isProven = Date.now() - connectedAt >= provenAfterMs
          if (!isProven) known.doubt(server.name)
          server.connected = undefined
          yield* change(server, { type: 'failed', error: error.message })
          yield* Deferred.fail(connected, error)
          if (isProven) yield* connectBeside(server)
        }),
      ),
      Effect.scoped,
    )
  }

  const disconnect = Effect.fnUntraced(function* (server: Server) {
    yield* FiberMap.remove(held, server.name)
    if (server.connected) yield* Deferred.complete(server.connected, unavailable('The server was disconnected.'))
    server.connected = undefined
    yield* change(server, 'disabled')
  })

  /** What a server that connects will probably offer. Its calls wait for a while. */
  const soonOf = (server: Server): Pick<OpenConnection, 'tools' | 'call'> => ({
    tools: server.status === 'connecting' ? known.of(server.name) : [],
    call: Effect.fnUntraced(function* (tool, input) {
      if (server.connected) {
        const reason = `The server "${server.name}" is still starting, and may need some minutes. Go on without it for now.`
        yield* Deferred.await(server.connected).pipe(
          Effect.timeoutOrElse({ duration: callLimitMs, orElse: () => unavailable(reason) }),
        )
      }
      return yield* server.connection?.call(tool, input) ?? unavailable('The server has ended.')
    }),
  })

  const find = (name: string) =>
    Effect.suspend(() => {
      const server = servers.get(name)
      if (server) return Effect.succeed(server)
      return Effect.fail(new EngineError({ code: 'not_found', message: `There is no MCP server "${name}".` }))
    })

  const add = (name: string, config: McpServerConfig) => {
    const server: Server = { name, config, status: 'disabled' }
    servers.set(name, server)
    if (config.enabled === false) return Effect.void
    return connectBeside(server)
  }
  for (const [name, server] of Object.entries(config.mcp ?? {})) yield* add(name, server)

  return {
    list: () => Effect.sync(() => ({ data: [...servers.values()].map(({ name, status }) => ({ name, status })) })),
    connect: ({ name }) => Effect.flatMap(find(name), connect),
    disconnect: ({ name }) => Effect.flatMap(find(name), disconnect),
    configure: Effect.fnUntraced(function* ({ name, config }) {
      const former = servers.get(name)
      if (former?.connected && isDeepStrictEqual(former.config, config)) return
      if (former && !isDeepStrictEqual(former.config, config)) yield* known.forget(name)
      if (former) yield* disconnect(former)
      // A changed server keeps its place, and so do its tools.
      if (config) yield* add(name, config)
      else servers.delete(name)
    }, configuring.withPermit),
    tools: () =>
      [...servers.values()].flatMap((server) => {
        const { tools, call } = server.connection ?? soonOf(server)
        return tools.map((tool) => toolOfServer(server, tool, call, { paths, permission }))
      }),
  }
})

const unavailable = (message: string) => Effect.fail(new EngineError({ code: 'unavailable', message }))
