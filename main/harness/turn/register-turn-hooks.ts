/*
 * Connects the harness to the engine: it registers the handlers for prompts, retries, model
 * choice, context, compaction and idling, then follows the engine's events in the background. The
 * prompt and idle hooks are registered without the providers' filter, the other four with it. The
 * handlers share the session's state, so what one request leaves there, such as the last messages
 * sent, explains a later failure.
 */
import { Effect, Stream } from 'effect'
import { isTooLong } from '#platform/engine/compaction/window.ts'
import type { ModelMessage } from '#platform/engine/index.ts'
import { withoutRecall } from '#shared/text/prompt-context.ts'
import type { HarnessPluginContext } from '../context.ts'
import { messageText } from '../core/messages.ts'
import { checkEndOfTurn } from '../end-of-turn/end-of-turn.ts'
import { withoutOpening } from '../prompt/local-prompt.ts'
import { isIncompleteStreamError } from '../stream/stream-failure.ts'
import { dropRefusedFiles } from './checkpoint-message.ts'
import { shapeContext } from './context-hook.ts'
import { resolveModel } from './model-hook.ts'
import { receivePrompt } from './prompt-hook.ts'
import { sumUpSession } from './sum-up-session.ts'
import { followTurns } from './turn-start.ts'

const tooLong = 'Too long for this model. Send it in parts, or save it as a file where this chat works, and name that.'
const tooSmall = 'This model is too small for agents.\nIt should hold 16,384 tokens or more.'
/** In characters. It leaves as good as all to the instructions. */
const shortPrompt = 500

/** Shapes what the model is sent in the course of a turn, and checks what it says at the end. */
export const registerTurnHooks = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const { engine, providers, sessionState } = harness
  engine.session.hook('prompt', (event) => receivePrompt(harness, event))
  engine.session.hook(
    'retry',
    Effect.fnUntraced(function* ({ decision, error, sessionID }) {
      // The transcript tells which call was cut off.
      if (isIncompleteStreamError(error)) sessionState(sessionID).checkStoredTruncationNextContext = true
      // The engine has left out all that it could.
      if (isTooLong(error)) {
        // If only short prompts were sent and it was still too long, the person can't help it by
        // writing less, so the model is called too small. One answer of the assistant among them,
        // or no snapshot, gives the other text.
        const sent = sessionState(sessionID).lastSentParentForkSnapshot?.messages
        decision.reason = `${sent?.every(isShortPrompt) ? tooSmall : tooLong}\n${error.message}`
      }
      // Asked after other errors too, not only when the prompt was too long. It can only turn a
      // retry on: without dropped files the engine's decision stands.
      if (yield* Effect.promise(() => dropRefusedFiles(harness, sessionID))) decision.retry = true
    }),
    providers.filter,
  )
  engine.session.hook('experimental.model.resolve', (request) => resolveModel(harness, request), providers.filter)
  engine.session.hook('context', (event) => shapeContext(harness, event), providers.filter)
  engine.session.hook('compaction', (event) => Effect.promise(() => sumUpSession(harness, event)), providers.filter)
  engine.session.hook('experimental.idle', (event) => checkEndOfTurn(harness, event))
  // The fiber lives as long as the surrounding scope. Starting at once matters, as events sent
  // before the subscription could be missed.
  yield* engine.events.subscribe().pipe(
    Stream.runForEach((event) => Effect.sync(() => followTurns(harness, event))),
    Effect.forkScoped({ startImmediately: true }),
  )
})

/**
 * The opening and the recalled notes are taken off before counting, since the harness adds them
 * and the person did not type them. Exactly 500 characters still count as short, but a message
 * with an image or other file does not.
 */
const isShortPrompt = (message: ModelMessage) =>
  message.role === 'user' &&
  (typeof message.content === 'string' || message.content.every(({ type }) => type === 'text')) &&
  withoutRecall(withoutOpening(messageText(message))).length <= shortPrompt
