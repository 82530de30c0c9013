import type { ModelMessage } from '#platform/engine/index.ts'
import { findCurrentUserRequest } from '../compaction/earlier-summary.ts'
import { wordlessRequest } from '../compaction/typed-prompt.ts'
import { extractUserSecurityConstraints } from '../compaction/user-constraints.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { messageText, toPlainConversationMessages } from '../core/messages.ts'
import { endsOfPrompt } from '../core/truncate-middle.ts'
import { goalCompleteMark } from '../loops/goal-gate.ts'
import { followGoalMode, type GoalMode } from './prompt-hook.ts'

type Goals = Pick<HarnessSessionState, 'originalUserGoal' | 'latestUserTurnText' | 'userSecurityConstraints'>

/**
 * Learns the person's goal and rules from the messages that the model is about to read. No hook hears of every prompt, and
 * after a restart nothing is known of the earlier ones. A checkpoint tells what was said before it.
 */
export function learnFromPerson(
  state: Goals & GoalMode,
  memory: { learned: Set<string> },
  messages: readonly ModelMessage[],
): void {
  const known = memory.learned
  const own = messages.filter(({ role }) => role === 'user')
  const isNew = ({ id }: ModelMessage) => (id ? !known.has(id) : known.size === 0)
  memory.learned = new Set(own.flatMap(({ id }) => id ?? []))
  const news = toPlainConversationMessages(own.filter(isNew))
  if (news.length === 0) return
  const requests = news.flatMap((message) => endsOfPrompt(findCurrentUserRequest([message])) || [])
  state.originalUserGoal ||= requests.find((request) => request !== wordlessRequest) ?? ''
  // Without a goal yet, the next words are to become it.
  if (state.originalUserGoal) state.latestUserTurnText = requests.at(-1) ?? state.latestUserTurnText
  state.userSecurityConstraints = extractUserSecurityConstraints(news, state.userSecurityConstraints)
  // After a compaction in mid-turn, too, no message is known. What was proven for the goal still is.
  if (known.size === 0 && state.goalModeStatus !== 'active') takeUpGoal(state, messages)
}

/** A goal that the agent was still at before a restart. */
function takeUpGoal(state: GoalMode, messages: readonly ModelMessage[]): void {
  const typed = (message: ModelMessage) => findCurrentUserRequest(toPlainConversationMessages([message]))
  const start = messages.findLastIndex((message) => message.role === 'user' && /^\/goal(\s|$)/.test(typed(message)))
  if (start < 0) return
  const answers = messages.slice(start).filter(({ role }) => role === 'assistant')
  if (!answers.some((answer) => messageText(answer).includes(goalCompleteMark)))
    followGoalMode(state, endsOfPrompt(typed(messages[start]!)))
}
