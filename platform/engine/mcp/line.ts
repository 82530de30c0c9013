import * as NodeChildProcessSpawner from '@effect/platform-node-shared/NodeChildProcessSpawner'
import * as NodeFileSystem from '@effect/platform-node-shared/NodeFileSystem'
import * as NodePath from '@effect/platform-node-shared/NodePath'
import { Deferred, Effect, Layer, Option, Predicate, Schema, type Scope, Stream } from 'effect'
import * as McpClient from 'effect/ai/McpClient'
import type { McpClientError } from 'effect/ai/McpClientError'
import * as McpProtocol from 'effect/ai/McpProtocol'
import { JsonRpcMessage } from 'effect/ai/McpSchema'
import * as FetchHttpClient from 'effect/http/FetchHttpClient'
import * as HttpClient from 'effect/http/HttpClient'
import * as HttpClientRequest from 'effect/http/HttpClientRequest'
import type { PlatformError } from 'effect/PlatformError'
import * as ChildProcess from 'effect/process/ChildProcess'
import * as Spawner from 'effect/process/ChildProcessSpawner'
import type { McpServerConfig } from '../contract/records.ts'
import { modelFetch } from '../model/model-fetch.ts'
import type { ServerAddress } from './connection.ts'
import { lenientResult } from './lenient-result.ts'

export type Protocol = McpClient.Transport['protocol']

/** A server that can be talked to, in whatever version of the protocol. */
export interface Line {
  readonly speaking: (protocol: Protocol) => Effect.Effect<McpClient.Transport, McpClientError, Scope.Scope>
  /** Waits until the server ends by itself, and says so. */
  readonly lost: Effect.Effect<string>
  /** What a local server wrote to its error output last: often the reason why it doesn't work. */
  readonly complaint: Effect.Effect<string>
}

/** How long a local server may take to end once its input has ended. */
const patienceMs = 2000
/** A local server is lost with the first message beyond it, and a long result is put into a file later. */
const maxMessageBytes = 512 * 1024 * 1024
/** In characters. */
const keptComplaint = 20_000
const shownComplaint = 500
/** The reason of a failure may still be on its way when the failure shows. */
const complaintDelayMs = 500

const processes = Layer.provide(NodeChildProcessSpawner.layer, Layer.mergeAll(NodeFileSystem.layer, NodePath.layer))

/** Starts a local server until the scope closes. A remote one is reached only when it is spoken to. */
export const openLine = ({
  config,
  environment,
  folder,
}: Pick<ServerAddress, 'config' | 'environment' | 'folder'>): Effect.Effect<
  Line,
  McpClientError | PlatformError,
  Scope.Scope
> => (config.type === 'local' ? openLocal(config, folder, environment) : Effect.succeed(openRemote(config)))

const openLocal = Effect.fnUntraced(function* (
  { command: [program = '', ...args], environment }: Extract<McpServerConfig, { type: 'local' }>,
  cwd: string,
  inherited: ServerAddress['environment'],
) {
  const spawner = yield* Spawner.ChildProcessSpawner
  const options = { cwd, env: { ...inherited, ...environment }, extendEnv: false, forceKillAfter: patienceMs }
  const command = isPerhapsScript(program)
    ? ChildProcess.make(lineForCmd([program, ...args]), {
        ...options,
        env: { ...options.env, ...onPathOnly },
        shell: true,
      })
    : ChildProcess.make(program, args, options)
  const process = yield* spawner.spawn(command)
  let complaint = ''
  const silent = yield* Deferred.make<void>()
  const stderr = process.stderr.pipe(
    Stream.tap((bytes) =>
      Effect.sync(() => {
        complaint = (complaint + Buffer.from(bytes).toString()).slice(-keptComplaint)
      }),
    ),
    Stream.ensuring(Deferred.succeed(silent, undefined)),
  )
  const stdout = process.stdout.pipe(
    Stream.decodeText(),
    Stream.splitLines,
    Stream.flatMap((line) => Stream.fromIterable(messageIn(line))),
    Stream.map((message) => `${message}\n`),
    Stream.encodeText,
  )
  const transport = yield* McpClient.stdio({ command, protocol: McpProtocol.v2025_11_25, maxMessageBytes }).pipe(
    Effect.provideService(
      Spawner.ChildProcessSpawner,
      Spawner.make(() => Effect.succeed(Spawner.makeHandle({ ...process, stdout, stderr }))),
    ),
  )
  // The transport ends the server's input and then waits for it much longer than anybody would.
  const killIfNeeded = Effect.gen(function* () {
    const end = yield* Effect.timeoutOption(Effect.exit(process.exitStatus), patienceMs)
    if (Option.isNone(end)) yield* Effect.ignore(process.kill({ killSignal: 'SIGKILL' }))
  })
  yield* Effect.addFinalizer(() => Effect.forkDetach(killIfNeeded))
  return {
    speaking: (protocol: Protocol) => Effect.succeed(anyVersion({ ...transport, protocol })),
    lost: Effect.as(Effect.exit(process.exitStatus), 'The server has ended.'),
    complaint: Effect.map(Effect.timeoutOption(Deferred.await(silent), complaintDelayMs), () => reasonIn(complaint)),
  }
}, Effect.provide(processes))

const inTrace = /^\s+(?:at |File ".*", line |\.\.\. \d+ more)|^\s*$|^Node\.js v/
const namesError = /error|exception|fatal|panic/i

/** The end of a complaint, without the way through the source that led to it. The error itself may stand further up. */
function reasonIn(complaint: string): string {
  const lines = complaint.split('\n').filter((line) => !inTrace.test(line))
  const end = lines.join('\n').trim().slice(-shownComplaint)
  if (namesError.test(end)) return end
  const last = lines.findLastIndex((line) => namesError.test(line))
  return last < 0 ? end : lines.slice(last).join('\n').slice(0, shownComplaint)
}

/** On Windows `npx` is a script, which only `cmd` can run. */
const isPerhapsScript = (program: string) => process.platform === 'win32' && !/\.exe$/i.test(program)

/** `cmd` isn't to take a program of that name in the project. */
const onPathOnly = { NoDefaultCurrentDirectoryInExePath: '1' }

/** For `cmd`, two quotes don't end a text. The program takes them for one, and a backslash before it for a sign. */
const lineForCmd = (words: readonly string[]) =>
  words.map((word) => `"${word.replace(/(\\*)("|$)/g, '$1$1$2$2')}"`).join(' ')

const readMessage = Schema.decodeUnknownOption(JsonRpcMessage, { onExcessProperty: 'error' })

/**
 * The message in a line of a server's output, if there is one: many servers, and the tools that start them, also write
 * to people there. The client hangs up for good at what it can't read, so such an answer fails only its own request.
 */
function messageIn(line: string): string[] {
  let message: unknown
  try {
    message = JSON.parse(line)
  } catch {
    return []
  }
  if (!Predicate.isObject(message) || message.jsonrpc !== '2.0') return []
  const { id, method } = message
  const wantsReader = method !== undefined || Predicate.isNotNullish(id)
  if (!wantsReader) return []
  if (Option.isSome(readMessage(message))) return [line]
  if (method !== undefined) return []
  return [JSON.stringify({ jsonrpc: '2.0', id, error: { code: -32603, message: 'The answer is no valid message.' } })]
}

function openRemote({ url, headers }: Extract<McpServerConfig, { type: 'remote' }>): Line {
  return {
    speaking: Effect.fnUntraced(
      function* (protocol: Protocol) {
        // The header names the version that the server chose, as soon as it is known.
        let version: string = protocol.protocolVersion
        const client = HttpClient.mapRequest(yield* HttpClient.HttpClient, (request) =>
          HttpClientRequest.setHeader(request, 'mcp-protocol-version', version),
        )
        const transport = yield* McpClient.http({ url, headers, protocol, maxMessageBytes }).pipe(
          Effect.provideService(HttpClient.HttpClient, client),
        )
        return anyVersion(transport, (chosen) => {
          version = chosen
        })
      },
      Effect.provide(FetchHttpClient.layer),
      Effect.provideService(FetchHttpClient.Fetch, modelFetch),
    ),
    lost: Effect.never,
    complaint: Effect.succeed(''),
  }
}

/**
 * Servers answer the greeting with an older version when they don't speak ours. All that the engine says and hears is
 * the same in these versions, so the client is told that its own was accepted.
 */
const anyVersion = (transport: McpClient.Transport, onVersion = (_: string) => {}): McpClient.Transport => ({
  ...transport,
  request: (message, tool) =>
    Effect.map(transport.request(message, tool), (response) => {
      if (response.error || !Predicate.isObject(response.result)) return response
      const result = lenientResult(response.result)
      if (message.method !== 'initialize') return { ...response, result }
      const { protocolVersion } = result as { protocolVersion?: unknown }
      if (Predicate.isString(protocolVersion)) onVersion(protocolVersion)
      return { ...response, result: { ...result, protocolVersion: transport.protocol.protocolVersion } }
    }),
})
