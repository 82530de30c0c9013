import { Deferred, Effect, FiberMap, type Scope } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { EngineDefinition } from '../contract/engine.ts'
import type { McpServerConfig, McpServerStatus } from '../contract/records.ts'
import type { EngineParts, McpServers } from '../parts.ts'
import type { McpConnection } from './connection.ts'
import { toolOfServer } from './tools.ts'

const connectLimitMs = 30_000

type Needs = Pick<EngineParts, 'config' | 'paths' | 'permission' | 'tools'> & Pick<EngineDefinition, 'app'>

interface Server {
  readonly name: string
  readonly config: McpServerConfig
  /** Local servers run here. */
  folder: string
  status: McpServerStatus['status']
  connection?: McpConnection
  /** Tells how the attempt to connect went. There from the attempt on until the connection ends. */
  connected?: Deferred.Deferred<void, EngineError>
}

/** Connects to the configured servers. None of them waits for another, and the engine waits for none. */
export const makeMcpServers = Effect.fnUntraced(function* ({
  app,
  config,
  paths,
  permission,
  tools,
}: Needs): Effect.fn.Return<McpServers, never, Scope.Scope> {
  const servers = Object.entries(config.mcp ?? {}).map(
    ([name, config]): Server => ({ name, config, folder: paths.config, status: 'disabled' }),
  )
  const held = yield* FiberMap.make<string>()

  const change = (server: Server, status: Server['status'], connection?: McpConnection) => {
    const toolsChange = server.connection !== connection
    Object.assign(server, { status, connection })
    return toolsChange ? Effect.ignore(tools.reload()) : Effect.void
  }

  const connect = (server: Server) =>
    Effect.suspend(() => {
      if (server.connected) return Deferred.await(server.connected)
      const connected = Deferred.makeUnsafe<void, EngineError>()
      server.connected = connected
      return Effect.andThen(FiberMap.run(held, server.name, hold(server, connected)), Deferred.await(connected))
    })

  /** Keeps the connection for as long as it lasts. */
  const hold = (server: Server, connected: Deferred.Deferred<void, EngineError>) =>
    Effect.gen(function* () {
      yield* change(server, 'connecting')
      const { openConnection } = yield* Effect.promise(() => import('./connection.ts'))
      const connection = yield* openConnection(app, server.config, server.folder).pipe(
        Effect.timeoutOrElse({ duration: connectLimitMs, orElse: () => unavailable('The server does not answer.') }),
      )
      yield* change(server, 'connected', connection)
      yield* Deferred.succeed(connected, undefined)
      return yield* unavailable(yield* connection.lost)
    }).pipe(
      Effect.scoped,
      Effect.catch((error) => {
        server.connected = undefined
        return Effect.andThen(change(server, { type: 'failed', error: error.message }), Deferred.fail(connected, error))
      }),
    )

  const disconnect = Effect.fnUntraced(function* (server: Server) {
    yield* FiberMap.remove(held, server.name)
    if (server.connected) yield* Deferred.complete(server.connected, unavailable('The server was disconnected.'))
    server.connected = undefined
    yield* change(server, 'disabled')
  })

  const find = (name: string) =>
    Effect.suspend(() => {
      const server = servers.find((server) => server.name === name)
      if (server) return Effect.succeed(server)
      return Effect.fail(new EngineError({ code: 'not_found', message: `There is no MCP server "${name}".` }))
    })

  yield* Effect.forEach(
    servers.filter(({ config }) => config.enabled !== false),
    (server) => Effect.forkScoped(Effect.ignore(connect(server)), { startImmediately: true }),
    { discard: true },
  )

  return {
    list: () => Effect.sync(() => ({ data: servers.map(({ name, status }) => ({ name, status })) })),
    connect: ({ name, location }) =>
      Effect.flatMap(find(name), (server) => {
        if (location && !server.connected) server.folder = location.directory
        return connect(server)
      }),
    disconnect: ({ name }) => Effect.flatMap(find(name), disconnect),
    tools: () =>
      servers.flatMap(({ name, connection }) =>
        connection ? connection.tools.map((tool) => toolOfServer(name, tool, connection.call, permission)) : [],
      ),
  }
})

const unavailable = (message: string) => Effect.fail(new EngineError({ code: 'unavailable', message }))
