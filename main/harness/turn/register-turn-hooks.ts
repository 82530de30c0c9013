import { Effect, Stream } from 'effect'
import { isTooLong } from '#platform/engine/compaction/window.ts'
import type { HarnessPluginContext } from '../context.ts'
import { checkEndOfTurn } from '../end-of-turn/end-of-turn.ts'
import { isIncompleteStreamError } from '../stream/stream-failure.ts'
import { dropRefusedFiles } from './checkpoint-message.ts'
import { shapeContext } from './context-hook.ts'
import { resolveModel } from './model-hook.ts'
import { receivePrompt } from './prompt-hook.ts'
import { sumUpSession } from './sum-up-session.ts'
import { followTurns } from './turn-start.ts'

const tooLong = 'Too long for this model. Send it in parts, or save it as a file where this chat works, and name that.'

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
      if (isTooLong(error)) decision.reason = `${tooLong}\n${error.message}`
      if (yield* Effect.promise(() => dropRefusedFiles(harness, sessionID))) decision.retry = true
    }),
    providers.filter,
  )
  engine.session.hook('experimental.model.resolve', (request) => resolveModel(harness, request), providers.filter)
  engine.session.hook('context', (event) => shapeContext(harness, event), providers.filter)
  engine.session.hook('compaction', (event) => Effect.promise(() => sumUpSession(harness, event)), providers.filter)
  engine.session.hook('experimental.idle', (event) => checkEndOfTurn(harness, event))
  yield* engine.events.subscribe().pipe(
    Stream.runForEach((event) => Effect.sync(() => followTurns(harness, event))),
    Effect.forkScoped({ startImmediately: true }),
  )
})
