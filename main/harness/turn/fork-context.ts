import type { ModelMessage, ModelPart } from '#platform/engine/index.ts'
import { sessionState } from '../../base/session-state.ts'
import { forkMark, isCheckpoint } from '../core/checkpoint.ts'
import type { ForkSnapshot } from '../core/harness-session.ts'
import { extractToolResultText, messageText } from '../core/messages.ts'
import { truncateMiddle } from '../core/truncate-middle.ts'
import { subagentBinding } from '../session/subagents.ts'
import type { TurnRequest } from './turn-request.ts'

export interface ForkRequest {
  readonly parent: ForkSnapshot
  readonly childProviderID: string
  readonly childModelID: string
  /** The subagent's task. */
  readonly childDirectivePrompt: string
  /** How many of the parent's last messages it knows; all without it. */
  readonly forkTurns?: number
}

export type ForkContext =
  /** The subagent's prompt begins exactly as its parent's last one, so that the provider knows it already. */
  | {
      readonly mode: 'same_model_cache_exact'
      readonly system: ForkSnapshot['system']
      readonly tools: ForkSnapshot['tools']
      readonly messages: readonly ModelMessage[]
    }
  /** Another model reads of the conversation what was said in it. */
  | { readonly mode: 'cross_model_relay'; readonly messages: readonly ModelMessage[] }

const subagentPreamble = 'You are a subagent spawned by another session.'
const pendingResult = '[Forked subagent context snapshot]'
const longestMessage = 1600
const longestResult = 600

/** Made once for each subagent. */
const forks = sessionState(() => ({ context: undefined as ForkContext | undefined }))

/** What a forked subagent's prompt begins with; undefined for every other session. */
export function forkOfParent(
  { model, sessionID }: Pick<TurnRequest, 'model' | 'sessionID'>,
  messages: readonly ModelMessage[],
): ForkContext | undefined {
  const spawn = subagentBinding.peek(sessionID)?.spawn
  const [first] = messages
  if (!spawn?.forkRequested || !spawn.parentForkSnapshot || !first) return
  const fork = forks.of(sessionID)
  fork.context ??= buildForkContextForSubagent({
    parent: spawn.parentForkSnapshot,
    childProviderID: model.providerID,
    childModelID: model.id,
    childDirectivePrompt: withoutPreamble(messageText(first)),
    forkTurns: spawn.forkTurns,
  })
  return fork.context
}

/** The parent's conversation in place of the task, which stands at its end. A checkpoint tells of both already. */
export const withParentMessages = (fork: ForkContext, messages: readonly ModelMessage[]): readonly ModelMessage[] =>
  messages[0] && !isCheckpoint(messageText(messages[0])) ? [...fork.messages, ...messages.slice(1)] : messages

/** A subagent's task without the line that the engine puts above it. */
export const withoutPreamble = (task: string): string =>
  task.startsWith(subagentPreamble) ? task.slice(subagentPreamble.length).trim() : task.trim()

/** What a subagent begins with that knows its parent's conversation. */
export function buildForkContextForSubagent(request: ForkRequest): ForkContext {
  const { parent } = request
  const messages = keptMessages(parent.messages, request.forkTurns)
  const directive = `<fork_directive>\n${request.childDirectivePrompt.trim()}\n</fork_directive>`
  const same = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()
  if (same(parent.providerID, request.childProviderID) && same(parent.modelID, request.childModelID)) {
    const task = userMessage([subagentPreamble, forkMark, directive])
    const { system, tools } = parent
    return { mode: 'same_model_cache_exact', system, tools, messages: [...messages, ...pendingResults(messages), task] }
  }
  const relayed = messages.flatMap((message) => {
    const text = flattenMessageForRelay(message)
    return text ? [`<relayed role="${message.role}">\n${text}\n</relayed>`] : []
  })
  const conversation = ['<parent_conversation>', ...relayed, '</parent_conversation>']
  return {
    mode: 'cross_model_relay',
    messages: [userMessage([subagentPreamble, forkMark, ...conversation, directive])],
  }
}

const userMessage = (lines: readonly string[]): ModelMessage => ({
  role: 'user',
  content: [{ type: 'text', text: lines.join('\n') }],
})

function keptMessages(messages: readonly ModelMessage[], turns = Number.POSITIVE_INFINITY): readonly ModelMessage[] {
  const kept = turns > 0 ? Math.max(1, Math.floor(turns)) : messages.length
  const [first, ...rest] = messages
  const last = rest.slice(-kept)
  // Results without their calls would be refused.
  while (last[0]?.role === 'tool') last.shift()
  return first ? [first, ...last] : []
}

/** Providers refuse a call without a result. The one that started this subagent is just such a call. */
function pendingResults(messages: readonly ModelMessage[]): ModelMessage[] {
  const last = messages.at(-1)
  if (last?.role !== 'assistant') return []
  const calls = partsOf(last).filter((part) => part.type === 'tool-call')
  if (calls.length === 0) return []
  const content = calls.map(
    ({ id, name }): ModelPart => ({
      type: 'tool-result',
      id,
      name: name || 'subagent',
      result: { type: 'text', value: pendingResult },
    }),
  )
  return [{ role: 'tool', content }]
}

/** What a message says, without the thoughts of its model; "" when that is nothing. */
export function flattenMessageForRelay(message: ModelMessage): string {
  const said = partsOf(message).flatMap((part): string[] => {
    if (part.type === 'text') return [part.text.trim()]
    if (part.type === 'tool-call') return [`[tool-call ${part.name}]`]
    if (part.type !== 'tool-result') return []
    return [
      `[tool-result ${part.name || 'tool'}: ${truncateMiddle(extractToolResultText(part.result).text, longestResult, 'mid')}]`,
    ]
  })
  return truncateMiddle(said.filter(Boolean).join('\n').trim(), longestMessage, 'mid')
}

const partsOf = ({ content }: ModelMessage): readonly ModelPart[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content
