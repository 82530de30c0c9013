import { Effect } from 'effect'
import { hostCommand } from '#platform/page/index.ts'
import { type JsonRecord, parseRecord, trimmedTextOf } from '#shared/json/fields.ts'
import { failureText } from '../failure-text.ts'
import { cloudRequest, type HttpJsonError } from '../http-json.ts'
import { segment } from './ask-for.ts'
import { WriteOutcome } from './write.ts'

/**
 * What people decide about a request of an MCP server. It goes back to the server by the project's connector, and the
 * conversation's agent is told, in its running turn or by a new one.
 */

interface McpCall {
  readonly projectId?: string
  readonly connectorId?: string
  readonly toolName?: string
}

interface Listener {
  /** Blank when there is no conversation. */
  readonly sessionId: string
  readonly projectId?: string
  readonly running?: boolean
  readonly activeTurn?: number
}

interface ElicitationReply extends McpCall, Listener {
  readonly requestKey: string
  readonly mode: 'form' | 'url' | 'oauth'
  readonly action: 'accept' | 'decline' | 'cancel'
  readonly contentJson?: string
  /** The server's own, which it gets back. */
  readonly requestState?: string
  readonly toolArgumentsJson?: string
}

interface AppToolCall extends McpCall, Listener {
  readonly toolName: string
  readonly argumentsJson: string
}

const noop = () => Effect.succeed(WriteOutcome.Ok())

export const mcpCommands = {
  RespondMcpElicitation: hostCommand<ElicitationReply, WriteOutcome>('vantrel/RespondMcpElicitation', {
    mode: 'queue',
  }).hosts({ layerBrowser: (reply) => outcomeOf(respond(reply)), layerNoop: noop }),
  /** A panel of an app asks for it, and the person has agreed. */
  CallMcpAppTool: hostCommand<AppToolCall, WriteOutcome>('vantrel/CallMcpAppTool', { mode: 'queue' }).hosts({
    layerBrowser: (call) => outcomeOf(callAppTool(call)),
    layerNoop: noop,
  }),
}

const outcomeOf = (work: Effect.Effect<unknown, HttpJsonError>) =>
  Effect.match(work, {
    onSuccess: () => WriteOutcome.Ok(),
    onFailure: (error) => WriteOutcome.Failed({ message: failureText(error, 'plain') }),
  })

const respond = Effect.fnUntraced(function* (reply: ElicitationReply) {
  const { action, connectorId, contentJson, mode, projectId, requestKey, sessionId, toolName } = reply
  const content = parseRecord(contentJson ?? '')
  if (mode === 'oauth' && action === 'accept') {
    const callbackUrl = trimmedTextOf(content?.callbackUrl)
    if (callbackUrl) yield* cloudRequest('POST', '/api/mcp/oauth/complete-url', { callbackUrl })
    const done = `Completed MCP OAuth login for ${connectorId ?? requestKey}. Continue with the previous request.`
    return yield* Effect.ignore(tellAgent(reply, done))
  }
  if (projectId && connectorId && toolName && reply.requestState?.trim()) {
    yield* callTool(projectId, sessionId, {
      connectorId,
      toolName,
      arguments: parseRecord(reply.toolArgumentsJson ?? '') ?? {},
      requestState: reply.requestState,
      inputResponses: { [requestKey]: { action, ...(action === 'accept' && content && { content }) } },
    })
  }
  const decision =
    action === 'accept'
      ? `[MCP elicitation accepted: ${requestKey}] ${contentJson ?? '{}'}`
      : `[MCP elicitation ${action}: ${requestKey}]`
  // The server has its answer, whether the agent hears of it or not.
  yield* Effect.ignore(tellAgent(reply, decision))
})

function callAppTool(call: AppToolCall): Effect.Effect<unknown, HttpJsonError> {
  const { argumentsJson, connectorId, projectId, sessionId, toolName } = call
  return projectId && connectorId
    ? callTool(projectId, sessionId, { connectorId, toolName, arguments: parseRecord(argumentsJson) ?? {} })
    : tellAgent(call, `[MCP App tool call approved: ${toolName}] ${argumentsJson}`)
}

const callTool = (projectId: string, sessionId: string, call: JsonRecord) =>
  cloudRequest('POST', `/api/projects/${segment(projectId)}/mcp/call`, {
    ...call,
    ...(sessionId.trim() && { conversationId: sessionId }),
  })

/** By a word in the running turn, else by a new one. */
function tellAgent({ activeTurn = 1, projectId, running, sessionId }: Listener, note: string) {
  if (!sessionId.trim()) return Effect.void
  const path = `/api/sessions/${segment(sessionId)}`
  return running
    ? cloudRequest('POST', `${path}/steer`, { steer: note, turn: activeTurn })
    : cloudRequest('POST', `${path}/turn`, { task: note, ...(projectId && { projectId }) })
}
