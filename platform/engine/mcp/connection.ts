import { Effect, Predicate, Scope, Semaphore } from 'effect'
import * as McpClient from 'effect/ai/McpClient'
import type { McpClientError } from 'effect/ai/McpClientError'
import * as McpProtocol from 'effect/ai/McpProtocol'
import type { CallToolResult, Tool } from 'effect/ai/McpSchema'
import { EngineError } from '../contract/common.ts'
import type { EngineDefinition } from '../contract/engine.ts'
import type { McpServerConfig } from '../contract/records.ts'
import { openLine, type Protocol } from './line.ts'

export interface McpConnection {
  readonly tools: readonly Tool[]
  readonly call: (tool: Tool, input: Readonly<Record<string, unknown>>) => Effect.Effect<CallToolResult, McpClientError>
  /** Waits until the connection ends by itself, and says why. */
  readonly lost: Effect.Effect<string>
}

/** Connects to a server until the scope closes. Local servers run in `folder`. */
export const openConnection = Effect.fnUntraced(function* (
  app: EngineDefinition['app'],
  config: McpServerConfig,
  folder: string,
): Effect.fn.Return<McpConnection, EngineError, Scope.Scope> {
  const line = yield* openLine(config, folder).pipe(Effect.mapError(({ message }) => failure(message)))
  const scope = yield* Effect.scope
  const greetIn = (protocol: Protocol) =>
    Effect.flatMap(line.speaking(protocol), (transport) =>
      McpClient.make(app).pipe(Effect.provideService(McpClient.Transport, transport)),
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
  const greetAgain = (forgotten: McpClient.McpClient) =>
    Effect.gen(function* () {
      if (client === forgotten) client = yield* greet
    }).pipe(greeting.withPermit)

  return {
    tools,
    call: (tool, input) =>
      Effect.suspend(() => {
        const used = client
        const call = Effect.suspend(() => client.callTool({ tool, arguments: input }))
        return Effect.catchIf(call, isForgotten, () => Effect.andThen(greetAgain(used), call))
      }),
    lost: line.lost,
  }
})

/** Errors of the network say what happened only at the bottom. */
function firstCause(error: Error): string {
  let cause: unknown = error
  while (Predicate.isError(cause) && cause.cause) cause = cause.cause
  return Predicate.isError(cause) && cause.message !== error.message ? cause.message : ''
}

const isForgotten = ({ reason }: McpClientError) => reason._tag === 'ClosedError' && reason.sessionExpired === true

const failure = (message: string) => new EngineError({ code: 'unavailable', message })
