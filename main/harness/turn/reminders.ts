/*
 * Adds notes to the coming request about what has happened since the model last answered: other
 * delegates, a call that was cut off, long reasoning. Each check compares its news with what the
 * session state remembers and records what it has dealt with, so that later requests don't repeat
 * it. All of them write to the same message list, and only the check for a cut-off call decides
 * the result.
 */
import type { EngineSessionMessage, ModelMessage } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { extractToolResultText, lastUserOrToolIndex, messageText } from '../core/messages.ts'
import { streamTruncationRecoveryReminder, truncationRecoveryMark } from '../prompt/truncation-recovery.ts'
import { longReasoningNoticeText, scheduleLongReasoningNotice } from '../stream/long-reasoning.ts'
import { findRetryableStreamFailure } from '../stream/stream-failure.ts'
import { addNote } from './notes.ts'
import type { Surroundings } from './surroundings.ts'
import type { TurnRequest } from './turn-request.ts'

interface Happened extends Pick<Surroundings, 'chosen' | 'delegates'> {
  readonly stored: readonly EngineSessionMessage[]
}

/** Tells the model what has happened since its last answer. True when it has to recover from a call that was cut off. */
export function tellWhatHappened(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  messages: ModelMessage[],
  happened: Happened,
): boolean {
  if (!turn.isAuxiliary) tellDelegates(harness, turn, messages, happened)
  const recovers = !turn.isAuxiliary && tellCutWrite(harness, turn, messages, happened)
  harness.sessionState(turn.sessionID).checkStoredTruncationNextContext = false
  if (!turn.isLocal) tellLongReasoning(harness, turn, messages)
  return recovers
}

function tellDelegates(
  { diag, sessionState }: HarnessPluginContext,
  { sessionID }: TurnRequest,
  messages: ModelMessage[],
  { chosen, delegates }: Happened,
): void {
  const state = sessionState(sessionID)
  const key = delegates.join(',')
  // Null means that no key was ever set, and this function doesn't start from there. An empty list
  // gives '' and not null, so going from "claude" to no delegates is still news.
  if (state.lastEmittedDelegatesKey === null || state.lastEmittedDelegatesKey === key) return
  const isListed = 'delegate_agent' in chosen.tools
  // Where it can't be called the tool comes with the next new beginning.
  if (delegates.length > 0 && !isListed && chosen.gateway !== 'whole') return
  // With delegates to name, at least one of the two ways is there, or the line above would have
  // returned. That return leaves the key as it was, so the change is looked at again with the next
  // request.
  const call = [
    ...(isListed ? ['`delegate_agent`'] : []),
    ...(chosen.gateway === 'whole' ? ['`call_dynamic_tool` with `toolName: "delegate_agent"`'] : []),
  ].join(' or ')
  const news =
    delegates.length > 0
      ? `Active sovereign coding delegates: ${delegates.join(', ')}. Invoke ${call} to dispatch isolated worktree coding/review subtasks.`
      : 'External coding delegates (`antigravity`, `claude`) are now disabled for this session.'
  addNote(state, messages, `<context_delta>\n[External Delegates Updated]\n${news}\n</context_delta>`)
  state.lastEmittedDelegatesKey = key
  diag.contextDeltasEmitted += 1
}

function tellCutWrite(
  { diag, sessionState }: HarnessPluginContext,
  { sessionID }: TurnRequest,
  messages: ModelMessage[],
  { stored }: Happened,
): boolean {
  const state = sessionState(sessionID)
  const cut = findRetryableStreamFailure(messages) ?? findRetryableStreamFailure(stored)
  if (!cut || state.emittedTruncationRecoveryKeys.has(cut.failureKey)) return false
  // Remembered before the note is certain: a failure whose reminder already stands in the newest
  // message counts as told and isn't looked at again.
  state.emittedTruncationRecoveryKeys.add(cut.failureKey)
  const newest = messages[lastUserOrToolIndex(messages)]
  if (!newest || allText(newest).includes(truncationRecoveryMark)) return false
  addNote(state, messages, streamTruncationRecoveryReminder())
  diag.toolPulseCues += 1
  return true
}

/**
 * Includes the results of tools, since the newest message may be one of those and hold the mark
 * there.
 */
const allText = (message: ModelMessage): string =>
  typeof message.content === 'string'
    ? message.content
    : [
        messageText(message),
        ...message.content.map((part) => (part.type === 'tool-result' ? extractToolResultText(part.result).text : '')),
      ].join('\n')

function tellLongReasoning(
  { cfg, diag, host, sessionState }: HarnessPluginContext,
  { sessionID }: TurnRequest,
  messages: ModelMessage[],
): void {
  const state = sessionState(sessionID)
  const { emitNow, nextState } = scheduleLongReasoningNotice(
    state.longReasoningState,
    host.consumeLatestStepReasoningTokens(sessionID),
    { thresholdTokens: cfg.longReasoningThresholdTokens, delayCalls: cfg.longReasoningDelayCalls },
  )
  // Kept also when nothing is emitted now: a notice can be put off for some calls, and the wait
  // goes on from this state.
  state.longReasoningState = nextState
  if (!emitNow) return
  addNote(state, messages, longReasoningNoticeText)
  diag.longReasoningReminders += 1
}
