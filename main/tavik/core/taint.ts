import { Effect } from 'effect'
import type { EngineSessionMessage, PluginHandle, RegisteredTool } from '#platform/engine/index.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { sessionState } from '../../support/session-state.ts'
import { classifyToolAuthority } from './authority.ts'

/** Text from outside that has come into a conversation, and may try to mislead its agents. It never leaves again. */
export interface ConversationTaint {
  sessionTainted: boolean
  /** Each once, in the order in which they came. */
  readonly taintSources: string[]
}

export function addTaint(taint: ConversationTaint, source: string): void {
  taint.sessionTainted = true
  if (!taint.taintSources.includes(source)) taint.taintSources.push(source)
}

/** The engine's sessions, as far as they tell who belongs together and what was called. */
export type TaintHistory = Pick<PluginHandle, 'session' | 'tool'>

const taints = sessionState((): { found?: Promise<ConversationTaint> } => ({}))

/**
 * Taint that a session shares with its subagents and whoever started it: otherwise one of them could read what another
 * then acts on. It is stored nowhere, but follows from the calls of the transcripts.
 */
export async function conversationTaint(sessionId: string, history: TaintHistory): Promise<ConversationTaint> {
  const rootId = await rootOf(sessionId, history)
  const kept = taints.of(rootId)
  kept.found ??= findTaint(rootId, history).catch((error) => {
    kept.found = undefined
    throw error
  })
  return kept.found
}

async function rootOf(sessionId: string, history: TaintHistory): Promise<string> {
  const { parentID } = await Effect.runPromise(history.session.get({ sessionID: sessionId }))
  return parentID ? rootOf(parentID, history) : sessionId
}

async function findTaint(rootId: string, history: TaintHistory): Promise<ConversationTaint> {
  const taint: ConversationTaint = { sessionTainted: false, taintSources: [] }
  const tools = await Effect.runPromise(history.tool.list())
  const sessions = new Set([rootId])
  for (const sessionID of sessions) {
    for (const call of callsOf(await Effect.runPromise(history.session.context({ sessionID })))) {
      const { input, tool } = asGatewayCall(tools, call)
      const { taintSource } = classifyToolAuthority(tool, input)
      if (taintSource) addTaint(taint, taintSource)
      // A set that grows while it is walked through: their own subagents follow.
      if (call.subagentId) sessions.add(call.subagentId)
    }
  }
  return taint
}

interface PastCall extends ToolCall {
  readonly subagentId?: string
}

function callsOf(transcript: readonly EngineSessionMessage[]): readonly PastCall[] {
  const answers = transcript.filter((message) => message.type === 'assistant')
  const parts = answers.flatMap(({ content }) => content).filter((part) => part.type === 'tool')
  return parts.map(({ name, state }) => {
    const metadata = state.status === 'completed' ? recordOf(state.metadata) : undefined
    const subagentId = name === 'subagent' ? textOf(metadata?.sessionID) : undefined
    return { tool: name, input: state.status === 'streaming' ? {} : state.input, subagentId }
  })
}

interface ToolCall {
  readonly tool: string
  readonly input: Readonly<Record<string, unknown>>
}

/**
 * The call as the gateway would make it, if the tool is a server's: by its name alone it would pass for one of the program's
 * own.
 */
export function asGatewayCall(tools: readonly RegisteredTool[], { input, tool }: ToolCall): ToolCall {
  const registered = tools.find(({ id }) => id === tool)
  const namespace = registered?.options?.namespace
  if (!registered || !namespace) return { tool, input }
  return { tool: 'call_dynamic_tool', input: { namespace, toolName: registered.name, arguments: input } }
}
