import { set } from '#platform/page/index.ts'
import type { SessionWakeup } from '#shared/contracts/agent-work.ts'
import type { AppModel } from './app-model.ts'
import type { AppStep } from './app-shape.ts'
import { SaveAppAssistantTurn } from './commands/turns.ts'
import { isInCloud, upsertConversationSummary } from './conversations.ts'
import { applySubagentStatusToActivity } from './subagents.ts'
import type { AppMessage } from './transcript.ts'

/** Turns that the agent began by itself, woken by work that reported back. */

/** The agent only took note: there is nothing to show and nothing to keep. */
export function isQuietWakeup({ acknowledgedQuietly, ending, text, errorText, activity }: SessionWakeup): boolean {
  return (
    (acknowledgedQuietly === true || ending === 'acknowledged') &&
    !text.trim() &&
    !errorText.trim() &&
    activity.every(({ kind }) => kind === 'thought')
  )
}

/** Adds to the transcript the turns that it doesn't hold yet. */
export function applySessionWakeups(
  model: AppModel,
  conversationId: string,
  wakeups: readonly SessionWakeup[],
  at: number,
): AppStep {
  const messages = [...model.messages]
  const added: SessionWakeup[] = []
  for (const wakeup of wakeups) {
    if (isQuietWakeup(wakeup) || messages.some((message) => isCopyOf(message, wakeup))) continue
    messages.push(wakeupMessage(wakeup, at))
    added.push(wakeup)
  }
  if (added.length === 0) return [set(model, { pendingWakeups: null })]

  const next = set(model, {
    messages: applySubagentStatusToActivity(messages, model.subagents, at),
    nextSeq: Math.max(model.nextSeq, messages.length + 1),
    conversations: touchedByWakeups(model.conversations, conversationId, added, at),
    pendingWakeups: null,
  })
  return [next, ...added.map((wakeup) => saveWakeup(model, conversationId, wakeup))]
}

/** Stores a turn in the cloud, if that has its conversation. */
export function saveWakeup(model: AppModel, conversationId: string, wakeup: SessionWakeup) {
  const { text, activity, errorText } = wakeup
  return (
    model.authState === 'signed_in' &&
    conversationId !== '' &&
    isInCloud(model, conversationId) &&
    SaveAppAssistantTurn({
      conversationId,
      turnId: turnIdOf(wakeup),
      text,
      activity,
      errorText,
      ending: wakeup.ending || 'finished',
      cwd: model.cwd,
      model: model.selectedModel,
      startedByHost: true,
    })
  )
}

/** The list with the conversation as new as the newest of the turns. */
export function touchedByWakeups(
  conversations: AppModel['conversations'],
  conversationId: string,
  wakeups: readonly SessionWakeup[],
  at: number,
): AppModel['conversations'] {
  const summary = conversations.find(({ id }) => id === conversationId)
  const updatedMs = Math.max(0, ...wakeups.map(({ createdMs }) => createdMs)) || at
  if (!summary || summary.updatedMs >= updatedMs) return conversations
  return upsertConversationSummary(conversations, { ...summary, updatedMs })
}

const turnIdOf = ({ id }: SessionWakeup) => `oc-wakeup-${id}`

/** The message is this turn: shown before, loaded from the cloud, or the same words from another source. */
function isCopyOf(message: AppMessage, wakeup: SessionWakeup): boolean {
  if (message.role !== 'assistant') return false
  if (message.id === `msg-wakeup-${wakeup.id}` || message.id === `convex-a-${turnIdOf(wakeup)}`) return true
  const text = collapseWhitespace(wakeup.text)
  const errorText = collapseWhitespace(wakeup.errorText)
  if (text) return collapseWhitespace(message.text) === text
  return errorText !== '' && collapseWhitespace(message.errorText) === errorText
}

const wakeupMessage = ({ id, text, activity, errorText, createdMs, durationMs }: SessionWakeup, at: number) => ({
  id: `msg-wakeup-${id}`,
  role: 'assistant' as const,
  text,
  rawText: text,
  activity,
  errorText,
  startedAtMs: createdMs > 0 ? createdMs : at,
  durationMs,
  streaming: false,
  fadeActive: false,
})

const collapseWhitespace = (text: string) => text.replace(/\s+/g, ' ').trim()
