/*
 * Takes a prompt from the caller to the engine. `sendPrompt` settles conversation and model and
 * turns away a prompt that lacks a login; `beginTurn` then goes through engine, folder, fast path,
 * session and inference route before it hands the prompt over. Both share one `PromptedTurn`,
 * which `beginTurn` fills in on its way, so that a failure ends the right thing. A prompt that
 * fails is kept in its conversation if an engine is there.
 */
import { Cause, Effect } from 'effect'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { TurnEnding } from '../../host/ipc/host-event.ts'
import type { EngineHostContext } from '../context.ts'
import { chosenModel } from '../models.ts'
import { reachPlace } from '../place.ts'
import { beginningOf, conversationOf, sessionOf } from '../sessions.ts'
import { startEngine } from '../start.ts'
import { beginActiveTurn, finishActiveTurn, notePrompt } from './active-turn.ts'
import { promptFiles } from './attachments.ts'
import { ensureSession } from './ensure-session.ts'
import { askFastPath } from './fast-path.ts'
import { ensureInferenceRoute } from './inference-route.ts'
import { unlessStopped } from './interrupt.ts'
import { keepUnanswered, storeRefused, wholeAgain } from './keep-unanswered.ts'
import type { SendPromptOptions, SentPrompt } from './prompt.ts'
import { promptWithNotes } from './prompt-notes.ts'

/**
 * Begins a turn. Done when the engine has the prompt. How the turn ends is told by `ended`, also when it can't even
 * begin.
 */
export const sendPrompt = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  text: string,
  options: SendPromptOptions = {},
) {
  const conversationId = options.conversationId?.trim() || ctx.activeConversationId
  const model = chosenModel(ctx, options.model)
  const turn: PromptedTurn = { ...options, text, conversationId, model, sessionId: null }
  beginningOf(ctx, conversationId)

  // With the turn's id: a page takes any other end for that of the turn before.
  const { turnId } = turn
  // Before the turn has a session there is no active turn to finish, so the event is emitted
  // directly.
  const end = (ending: TurnEnding, text = '') => {
    if (turn.sessionId) return finishActiveTurn(ctx, turn.sessionId, ending, text, turnId)
    ctx.emit({ kind: 'ended', ending, text, ...(turnId && { turnId }), ...(conversationId && { conversationId }) })
  }
  if (ctx.requireAuth && !ctx.authHeader && !shouldBypassCloudAuthForSubmit(model)) {
    const reason = 'Log in to Vantrel to send messages.'
    // No engine is started just to keep a refused prompt.
    if (ctx.engine) yield* keepUnanswered(ctx, ctx.engine, turn, reason)
    return end('auth_required', reason)
  }
  ctx.lastRequestedModel = model
  // The cause goes on after the prompt was kept, so the end is still told below. An interruption
  // gives an empty reason, and then no refusal is stored beside the prompt.
  const sending = Effect.onError(beginTurn(ctx, turn), (cause) => {
    const reason = Cause.hasInterruptsOnly(cause) ? '' : messageOf(Cause.squash(cause))
    return ctx.engine ? keepUnanswered(ctx, ctx.engine, turn, reason) : Effect.void
  })
  yield* unlessStopped(ctx, conversationId, sending, () => end('interrupted')).pipe(
    Effect.catchCause((cause) => Effect.sync(() => end('error', messageOf(Cause.squash(cause))))),
  )
})

interface PromptedTurn extends SentPrompt {
  cwd?: string
  /** Once the turn has one, it is that session's turn which ends. */
  sessionId: string | null
}

const beginTurn = Effect.fnUntraced(function* (ctx: EngineHostContext, turn: PromptedTurn) {
  const engine = yield* startEngine(ctx)
  turn.cwd = yield* reachPlace(ctx, engine, turn)
  const promptForLlm = yield* askFastPath(ctx, turn)
  // The turn stops here without a session, and the engine gets no prompt.
  if (promptForLlm === null) return

  // If the disk still refuses an older prompt, this fails, and the new one is not sent ahead of
  // it.
  yield* storeRefused(ctx, engine, turn.conversationId)
  const sessionID = yield* ensureSession(ctx, engine, turn)
  beginActiveTurn(ctx, sessionID, false, turn.said)
  turn.sessionId = sessionID
  // Set before the prompt goes out, so that even a quick end is held; an end left from an earlier
  // turn is cleared.
  if (turn.suppressEndedEvent) {
    const session = sessionOf(ctx, sessionID)
    session.holdsEnded = true
    session.heldEnded = null
  }
  yield* ensureInferenceRoute(ctx, engine, sessionID, toEngineModelRef(turn.model))

  const { notes } = conversationOf(ctx, turn.conversationId)
  // Notes may be added while the engine takes the prompt. With two told and a third added
  // meanwhile, only the first two are removed at the end. If sending fails, all of them stay for
  // the next prompt.
  const told = notes.length
  const text = promptWithNotes(promptForLlm, notes)
  const { accepted, attachments, isRetry } = turn
  const said = { text, files: promptFiles(attachments) }
  const whole = isRetry ? yield* wholeAgain(engine, sessionID, said) : said
  const prompt = yield* engine.sessions.prompt({ sessionID, ...whole, delivery: 'steer', accepted })
  notePrompt(ctx, sessionID, prompt.id, turn.turnId)
  notes.splice(0, told)
})
