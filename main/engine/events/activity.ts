import type { AssistantMessage, AssistantPart, EngineSessionMessage } from '#platform/engine/index.ts'
import {
  activityDurationMs,
  closeRunningThoughts,
  flushSaidText,
  nextActivityId,
} from '#shared/contracts/activity-timeline.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { toldItem } from '#shared/contracts/subagent-timeline.ts'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { withoutRecall } from '#shared/text/prompt-context.ts'
import { describeToolCall, toolCallEnd, toolCallItem } from './tool-call.ts'

/** The work of a subagent or of a turn, and what it said since the last item. */
export interface Timeline {
  /** Begins the ids of items that have none of their own. */
  readonly id: string
  readonly activity: readonly ActivityItem[]
  readonly reply: string
}

type NewItem = Omit<ActivityItem, 'id'> & { readonly id?: string }

/** The same timeline with one item more, which comes after what was thought and said. */
export function addItem(timeline: Timeline, item: NewItem): Timeline {
  const { id, activity } = endReply(timeline)
  return {
    id,
    activity: [...activity, { ...item, id: item.id ?? nextActivityId({ id, activity }, item.kind) }],
    reply: '',
  }
}

/** What is said from now on is another reply. */
export function endReply({ id, activity, reply }: Timeline): Timeline {
  const { items, text } = flushSaidText({ id, text: reply }, closeRunningThoughts(activity, Date.now()))
  return { id, activity: items, reply: text }
}

/** What an agent thought, did and said, and what it was told meanwhile. Its task stands elsewhere. */
export function timelineOf(id: string, transcript: readonly EngineSessionMessage[]): Timeline {
  const task = transcript.find(({ type }) => type === 'user')
  const whole = transcript.reduce<Timeline>(
    (timeline, message) => {
      if (message.type === 'assistant') return message.content.reduce(addPart, beginAnswer(timeline, message))
      if (message.type !== 'user' || message === task) return timeline
      return addItem(timeline, toldItem(askedOf(message.text)))
    },
    { id, activity: [], reply: '' },
  )
  // The blanks at its end stay: it may still go on.
  return { ...whole, reply: whole.reply.trimStart() }
}

/** How the engine begins what it asks of a subagent, in a line of its own. */
const preamble = 'You are a subagent spawned by another session.\n'

/** Whether a prompt is a subagent's task, and no later message. */
export const isTask = (prompt: string): boolean => prompt.startsWith(preamble)

/** What a prompt asks of a subagent. */
export const askedOf = (prompt: string): string =>
  withoutRecall(isTask(prompt) ? prompt.slice(preamble.length) : prompt).trim()

/** What it says last is its reply. Sent back to its work, an agent may answer twice without a call between. */
const beginAnswer = (timeline: Timeline, { content }: AssistantMessage): Timeline =>
  content.length > 0 ? endReply(timeline) : timeline

function addPart(timeline: Timeline, part: AssistantPart): Timeline {
  switch (part.type) {
    case 'text':
      return { ...timeline, reply: timeline.reply + part.text }
    case 'reasoning':
      if (!part.text.trim() || isSignature(part.text)) return timeline
      return addItem(timeline, { kind: 'thought', text: part.text.trim(), running: false })
    case 'tool':
      return addItem(timeline, itemOfCall(part))
    case 'tool-result':
      return timeline // stands in its call already
  }
}

/** Some models sign their thoughts, and send the signature as if it were one. */
export const isSignature = (thought: string): boolean => /^rt\d+\.\d+\.[A-Za-z0-9+/=_-]{16,}$/.test(thought.trim())

function itemOfCall({ id, name, state, time }: Extract<AssistantPart, { type: 'tool' }>): ActivityItem {
  const call = { id, ...describeToolCall(name, state.status === 'streaming' ? {} : state.input) }
  const startedAtMs = time.ran ?? time.created
  if (state.status === 'streaming' || state.status === 'running') return toolCallItem(call, undefined, { startedAtMs })
  const durationMs = time.completed && activityDurationMs(startedAtMs, time.completed)
  const item = toolCallItem(call, toolCallEnd(state), { startedAtMs, durationMs })
  const wasStopped = state.status === 'error' && stoppedCalls.includes(state.error.message)
  if (!wasStopped) return item
  // Without an output of its own, the call has the reason in its place.
  const output = stoppedCalls.includes(item.output ?? '') ? questionsIn(call.name, state.input) : item.output
  return { ...item, exit: null, interrupted: true, output }
}

/** What the agent has asked and nobody has answered. */
const questionsIn = (name: string, { questions }: JsonRecord): string =>
  name === 'question' ? listOf(questions, (asked) => textOf(recordOf(asked)?.question)).join('\n') : ''

/** So the engine ends a call when its turn was stopped, or the program. The call itself didn't fail. */
const stoppedCalls = ['Interrupted.', 'Interrupted by a restart.']
