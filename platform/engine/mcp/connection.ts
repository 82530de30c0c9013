import { Effect, Predicate, Scope, Semaphore } from 'effect'
import * as McpClient from 'effect/ai/McpClient'
import type { McpClientError } from 'effect/ai/McpClientError'
import * as McpProtocol from 'effect/ai/McpProtocol'
import type { PlatformError } from 'effect/PlatformError'
import { EngineError, type JsonSchema } from '../contract/common.ts'
import type { EngineDefinition } from '../contract/engine.ts'
import type { McpServerConfig } from '../contract/records.ts'
import { type ServerResult, serverResult } from './call-result.ts'
import { openLine, type Protocol } from './line.ts'

/** A server, and what it takes to reach it. */
export interface ServerAddress {
  readonly app: EngineDefinition['app']
  readonly config: McpServerConfig
  /** Local servers run in this folder, with these variables and their own. */
  readonly folder: string
  readonly environment: Readonly<Record<string, string>>
  /** How long somebody waits for the connection. */
  readonly limitMs: number
}

export interface ServerTool {
  readonly name: string
  readonly description: string
  readonly isReadOnly: boolean
  readonly input: JsonSchema
}

export interface McpConnection {
  readonly tools: readonly ServerTool[]
  readonly call: (
    tool: string,
    input: Readonly<Record<string, unknown>>,
  ) => Effect.Effect<ServerResult, EngineError | McpClientError>
  /** Waits until the connection ends by itself, and says why. */
  readonly lost: Effect.Effect<string>
}

/** Connects to a server until the scope closes. */
export const openConnection = Effect.fnUntraced(function* (
  address: ServerAddress,
): Effect.fn.Return<McpConnection, EngineError, Scope.Scope> {
  // The client's own limit isn't to end what somebody still waits for.
  const options = { ...address.app, timeout: 2 * address.limitMs }
  const line = yield* openLine(address).pipe(Effect.mapError((error) => failure(whyNotStarted(error, address))))
  const scope = yield* Effect.scope
  const greetIn = (protocol: Protocol) =>
    Effect.flatMap(line.speaking(protocol), (transport) =>
      McpClient.make(options).pipe(Effect.provideService(McpClient.Transport, transport)),
    )
  const greet = greetIn(McpProtocol.v2025_11_25).pipe(
    // Servers that speak only the newest version refuse the greeting of the earlier ones.
    Effect.catch((refusal) => Effect.mapError(greetIn(McpProtocol.v2026_07_28), () => refusal)),
    Scope.provide(scope),
  )
  const explain = (error: McpClientError) =>
    Effect.flatMap(line.complaint, (complaint) =>
      Effect.fail(failure([error.message, firstCause(error), complaint].filter(Boolean).join('\n'))),
    )

  let client = yield* Effect.catch(greet, explain)
  const tools = yield* Effect.catch(client.listTools(), explain)

  // A server that was started anew has forgotten the client. The first call that notices it greets again.
  const greeting = yield* Semaphore.make(1)
  let isKnown = true
  const greetAgain = (forgotten: McpClient.McpClient) =>
    Effect.gen(function* () {
      if (client !== forgotten) return
      client = yield* greet
      isKnown = false
    }).pipe(greeting.withPermit)
  // Many servers answer a session that they don't know as they answer a bad request. After one greeting it was the request.
  const isForgotten = (error: McpClientError) => hasExpired(error) || (isKnown && isRefusal(error))

  return {
    tools: tools.map(({ name, annotations, description, title, inputSchema }) => ({
      name,
      description: description ?? title ?? name,
      isReadOnly: annotations?.readOnlyHint === true,
      input: inputSchema,
    })),
    call: Effect.fnUntraced(function* (name, input) {
      const tool = tools.find((tool) => tool.name === name)
      if (!tool) return yield* failure(`There is no tool "${name}".`)
      const used = client
      const call = Effect.suspend(() => client.callTool({ tool, arguments: input }))
      const result = yield* Effect.catchIf(call, isForgotten, () => Effect.andThen(greetAgain(used), call))
      isKnown = true
      return serverResult(result, name)
    }),
    lost: line.lost,
  }
})

const whyNotStarted = (error: McpClientError | PlatformError, { config }: ServerAddress): string =>
  config.type === 'local' && error.reason._tag === 'NotFound'
    ? `There is no program "${config.command[0]}".`
    : error.message

/** Errors of the network say what happened only at the bottom. */
function firstCause(error: Error): string {
  let cause: unknown = error
  while (Predicate.isError(cause) && cause.cause) cause = cause.cause
  return Predicate.isError(cause) && cause.message !== error.message ? cause.message : ''
}

const hasExpired = ({ reason }: McpClientError) => reason._tag === 'ClosedError' && reason.sessionExpired === true
const isRefusal = ({ reason }: McpClientError) =>
  reason._tag === 'HttpError' && (reason.status === 400 || reason.status === 404)

const failure = (message: string) => new EngineError({ code: 'unavailable', message })
