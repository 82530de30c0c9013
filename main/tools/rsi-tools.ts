/*
 * Offers each entry of `rsiTools` to agents as an engine tool in the namespace `rsi`, and carries
 * out a call by a POST to the cloud's invoke endpoint. A call asks for permission first, then
 * looks up the conversation of its session, builds the request, sends it, and redacts the answer
 * before it goes back as indented JSON. Origin and authorization are read through the options at
 * each call, so a new sign-in counts from the next call on. What goes wrong after the permission
 * check reaches the engine as an EngineToolError.
 */
import { Effect } from 'effect'
import {
  define,
  type EnginePlugin,
  EngineToolError,
  modelFetch,
  type PluginHandle,
  type ToolContext,
  type ToolDefinition,
} from '#platform/engine/index.ts'
import { type JsonRecord, numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { redactPayload } from '#shared/text/redact.ts'
import { rsiNote } from './namespace-notes.ts'
import { buildRsiInvokeArgs, type RsiRequest, type RsiTool, rsiTools } from './rsi-requests.ts'

export interface RsiToolsOptions {
  readonly getApiOrigin: () => string
  /** Null when nobody is signed in. */
  readonly getAuthHeader: () => string | null
  readonly refreshAuthHeader?: (options: { readonly force: boolean }) => Promise<string | null>
  readonly resolveConversationId: (sessionId: string) => string | null
}

const answerMs = 60_000
/** For the way there and back. */
const graceMs = 10_000

/** Tools with which an agent drives the cloud's self-improvement loops. The cloud does the work and decides who may. */
export const rsiToolsPlugin = (options: RsiToolsOptions): EnginePlugin =>
  define({
    id: 'vantrel.rsi-tools',
    effect: ({ permission, tool: tools }) =>
      tools.transform((registry) => {
        registry.namespace({ name: 'rsi', description: rsiNote })
        for (const [name, tool] of Object.entries(rsiTools)) {
          // By its whole id: a connected server may have a tool of the same name.
          if (!registry.get(`rsi_${name}`)) registry.add(definition(name, tool, permission, options))
        }
      }),
  })

function definition(
  name: string,
  tool: RsiTool,
  permission: PluginHandle['permission'],
  options: RsiToolsOptions,
): ToolDefinition {
  // Spread last, so both scope fields are texts even where a tool declares them otherwise. They
  // are never among the required ones.
  const types = { ...tool.arguments, scope: 'string', scope_id: 'string' }
  return {
    name,
    options: { namespace: 'rsi', permission: name, readOnly: tool.readOnly === true },
    description: tool.description,
    input: {
      type: 'object',
      properties: Object.fromEntries(Object.entries(types).map(([argument, type]) => [argument, { type }])),
      required: tool.needsLoop ? ['loop_id'] : [],
    },
    execute: Effect.fnUntraced(function* (given: unknown, { sessionID, signal }: ToolContext) {
      const metadata = { readOnly: tool.readOnly === true }
      const resources = Object.entries(recordOf(given) ?? {}).map(([argument, value]) => `${argument}: ${value}`)
      // Has to come before `ask`: a refusal ends the generator here, and nothing has been sent
      // yet.
      yield* permission.assert({ sessionID, action: name, resources, save: ['*'], metadata })
      const ask = async () => {
        const conversationId = options.resolveConversationId(sessionID) ?? undefined
        const request = buildRsiInvokeArgs(name, tool, recordOf(given) ?? {}, conversationId)
        return JSON.stringify(redactPayload(await invokeCloud(name, request, signal, options)), null, 2)
      }
      const content = yield* Effect.tryPromise({
        try: ask,
        catch: (error) => new EngineToolError({ message: messageOf(error) }),
      })
      return { content }
    }),
  }
}

async function invokeCloud(
  name: string,
  { input, ...request }: RsiRequest,
  signal: AbortSignal,
  { getApiOrigin, getAuthHeader, refreshAuthHeader }: RsiToolsOptions,
): Promise<JsonRecord> {
  // The cloud may work on a shift for as long as it was given.
  const limitMs = Math.max(answerMs, (numberOf(input.timeout_ms) ?? 0) + graceMs)
  // Without `timeout_ms` the limit is 60000 ms; 20000 still gives 60000, and 55000 gives 65000.
  // The clock starts here, so the time for refreshing the header counts too.
  const timeout = AbortSignal.timeout(limitMs)
  // A missing or blank header leads to an unforced refresh. If that fails as well, the request
  // goes out without authorization and the cloud decides.
  const authorization =
    getAuthHeader()?.trim() || (await refreshAuthHeader?.({ force: false }).catch(() => null))?.trim()
  try {
    const response = await modelFetch(`${getApiOrigin().replace(/\/+$/, '')}/api/v1/invoke`, {
      method: 'POST',
      headers: {
        accept: 'application/json',
        'content-type': 'application/json',
        ...(authorization && { authorization }),
      },
      body: JSON.stringify({ ...request, input, options: { version: 1 } }),
      signal: AbortSignal.any([signal, timeout]),
    })
    // Read as text first, so that an answer that isn't a JSON record survives under `raw` and can
    // still be reported with its status.
    const text = await response.text()
    const body = parseRecord(text) ?? { raw: text }
    if (!response.ok) throw new Error(`${name} failed (${response.status}): ${refusalOf(body, response.status)}`)
    return recordOf(body.result) ?? body
  } catch (error) {
    // Asked before the kind of error, because a timeout also surfaces as a failed fetch. When the
    // caller cancels, `timeout` hasn't fired and the error passes on as it is.
    if (timeout.aborted) throw new Error(`${name} timed out after ${limitMs}ms`)
    // Fetch reports a network failure as a bare TypeError and keeps the real reason in its cause.
    throw error instanceof TypeError ? new Error(`${name} can't reach the cloud: ${messageOf(error.cause)}`) : error
  }
}

/**
 * The most specific text wins: `{ error: { message: 'No' } }` gives "No", and a body without any
 * of these gives "HTTP 502" for status 502.
 */
const refusalOf = ({ error, message }: JsonRecord, status: number) =>
  textOf(recordOf(error)?.message) ?? textOf(error) ?? textOf(message) ?? `HTTP ${status}`
