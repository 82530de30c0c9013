/*
 * Offers a prompt to the fast path before a model gets it. `askFastPath` passes on the text with
 * what is known of the conversation. If an answer comes back, it emits the events of a turn
 * itself, has the exchange kept in the background and returns null. `findStanding` goes along as a
 * callback, so the engine is started and the transcript read for it only when the fast path asks.
 */
import { Effect } from 'effect'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { reportFailure, runInBackground } from '../background.ts'
import { conversationRemoteExecution } from '../bindings.ts'
import type { EngineHostContext } from '../context.ts'
import { answerText, isAnswer } from '../events/transcript.ts'
import { readLedgerOf } from '../operations/symbolic-ledger.ts'
import { conversationOf, findConversationSession, sessionOf } from '../sessions.ts'
import { startEngine } from '../start.ts'
import { keepFastAnswer } from './keep-fast-answer.ts'
import type { SentPrompt } from './prompt.ts'

/** Gives the prompt for the model, or null when it is answered. */
export const askFastPath = Effect.fnUntraced(function* (ctx: EngineHostContext, turn: SentPrompt) {
  const { fastPath } = ctx.options
  const { conversationId, model, text } = turn
  if (!fastPath || toEngineModelRef(model).providerID !== 'agent-tavik') return text
  const conversation = conversationOf(ctx, conversationId)
  const isAtWork = Boolean(conversation.sessionId && sessionOf(ctx, conversation.sessionId).turn)
  const isElsewhere = conversationRemoteExecution(ctx, conversationId) !== null
  const asked = Effect.promise(() =>
    fastPath.run({
      text,
      model,
      conversationId,
      ...(!isElsewhere && { cwd: turn.cwd }),
      hasAttachments: Boolean(turn.attachments?.length),
      inContainer: conversation.container !== null,
      // What is said to an agent at work is for that agent, and only its session may know all that was sent before.
      bypass: turn.bypassFastPath === true || isAtWork || turn.isRetry === true,
      turnIndex: conversation.fastPathPrompts++,
      findStanding: () => Effect.runPromise(findStanding(ctx, conversationId)),
    }),
  )
  // When the run has failed there is no result, and the model gets the text as it was written.
  const { answer, promptForLlm } = (yield* reportFailure('fast-path')(asked)) ?? { promptForLlm: text }
  if (!answer) return promptForLlm

  const of = conversationId ? { conversationId } : {}
  const { receipt } = answer
  // The time is rounded but never below 1: 0.3 ms becomes 1, 41.6 ms becomes 42. No model wrote
  // anything, so the token figures are zero.
  const speed = { ttftMs: Math.max(1, Math.round(receipt.elapsedMs)), decodeMs: 0, outputTokens: 0, tokPerSec: 0 }
  const stats = { model, ...speed, fastPath: receipt }
  ctx.emit({ kind: 'reply', text: answer.text, ...of })
  // The reply is emitted in either case; `suppressEndedEvent` holds back only the end.
  if (!turn.suppressEndedEvent) ctx.emit({ kind: 'ended', ending: 'finished', text: answer.text, stats, ...of })
  runInBackground(
    ctx,
    'keep-fast-answer',
    keepFastAnswer(ctx, turn, { ...answer, prompt: text, accepted: turn.accepted, stats }),
  )
  return null
})

/** Whether a sentence of the last paragraph wants an answer: "What should it say? Any short word will do." */
function asks(answer: string): boolean {
  const paragraphs = answer.trim().split(/\n\s*\n/)
  return /\S\?[*_"'”’)]*(?:\s|$)|[？؟]|(?:^|[.!:]\s+)(?:Tell|Give|Say|Choose)\b/.test(paragraphs.at(-1)!)
}

/** The latest answer is among so many. */
const latestMessages = 50

const findStanding = Effect.fnUntraced(function* (ctx: EngineHostContext, conversationId: string) {
  const engine = yield* startEngine(ctx)
  const sessionId = yield* findConversationSession(ctx, engine, conversationId)
  if (!sessionId) return { sessionId, awaitsAnswer: false, hasAnswers: false, hasOnePrompt: false, ledger: null }
  const transcript = yield* engine.sessions.context({ sessionID: sessionId, last: latestMessages })
  const last = transcript.findLast(isAnswer)
  const hasAsked = last !== undefined && asks(answerText(last))
  // An open request waits for the person just as a question in the text does.
  const awaitsAnswer = hasAsked || sessionOf(ctx, sessionId).openRequests.size > 0
  const prompts = transcript.filter(({ type }) => type === 'user').length
  // A full list of 50 may have cut off earlier prompts, so one prompt among 50 messages gives
  // false, one among 12 gives true.
  const hasOnePrompt = prompts === 1 && transcript.length < latestMessages
  const { ledger } = yield* readLedgerOf(ctx, sessionId)
  return { sessionId, awaitsAnswer, hasAnswers: last !== undefined, hasOnePrompt, ledger }
})
