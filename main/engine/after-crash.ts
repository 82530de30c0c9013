import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { reportFailure } from './background.ts'
import type { EngineHostContext } from './context.ts'
import { refillArchive, syncConversationMirror } from './operations/conversation-mirror.ts'
import { conversationMetadataKey, findConversationSession } from './sessions.ts'
import { storeUnanswered } from './turns/keep-unanswered.ts'

/**
 * Puts what was on its way to the engine into its conversations. Nothing is sent by itself. Gives the conversations in which
 * the program was cut off.
 */
export const takeUpLeftWork = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
): Effect.fn.Return<ReadonlySet<string>> {
  const conversations = new Set<string>()
  for (const { metadata } of engine.cutOff) conversations.add(textOf(metadata[conversationMetadataKey]) ?? '')
  const { readLeftPrompt } = ctx.options
  if (!readLeftPrompt) return conversations
  const prompts = (yield* reportFailure('left-prompts')(engine.accepted.left())) ?? []
  for (const { id: accepted, prompt } of prompts) {
    yield* reportFailure('left-prompt')(
      Effect.gen(function* () {
        const left = yield* Effect.promise(() => readLeftPrompt(prompt))
        yield* storeUnanswered(ctx, engine, { ...left, accepted }, 'Interrupted by a restart.')
        conversations.add(left.conversationId)
      }),
    )
  }
  return conversations
})

/** A conversation that was cut off in its first turn is on no list yet, and a damaged list has lost all of them. */
export const listConversations = (ctx: EngineHostContext, engine: EngineApi, cutOff: Iterable<string>) =>
  Effect.andThen(listCutOff(ctx, engine, cutOff), refillArchive(ctx, engine))

const listCutOff = (ctx: EngineHostContext, engine: EngineApi, conversationIds: Iterable<string>) =>
  Effect.forEach(
    [...conversationIds].filter(Boolean),
    (conversationId) =>
      reportFailure('mirror-cut-off')(
        Effect.gen(function* () {
          const sessionId = yield* findConversationSession(ctx, engine, conversationId)
          if (sessionId) yield* syncConversationMirror(ctx, sessionId)
        }),
      ),
    { discard: true },
  )
