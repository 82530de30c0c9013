import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { reportFailure } from './background.ts'
import type { EngineHostContext } from './context.ts'
import { syncConversationMirror } from './operations/conversation-mirror.ts'
import { accountMetadataKey, conversationMetadataKey, conversationOf, findConversationSession } from './sessions.ts'
import { storeUnanswered } from './turns/keep-unanswered.ts'

/** The account of each conversation in which the program was cut off, by the id of the conversation; "" for none. */
export type CutOffConversations = ReadonlyMap<string, string>

/** Puts what was on its way to the engine into its conversations. Nothing is sent by itself. */
export const takeUpLeftWork = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
): Effect.fn.Return<CutOffConversations> {
  const conversations = new Map<string, string>()
  const note = (conversationId = '', accountId = '') => conversationId && conversations.set(conversationId, accountId)
  for (const { metadata } of engine.cutOff) {
    note(textOf(metadata[conversationMetadataKey]), textOf(metadata[accountMetadataKey]))
  }
  const { readLeftPrompt } = ctx.options
  if (!readLeftPrompt) return conversations
  const prompts = (yield* reportFailure('left-prompts')(engine.accepted.left())) ?? []
  for (const { id: accepted, prompt } of prompts) {
    yield* reportFailure('left-prompt')(
      Effect.gen(function* () {
        const left = yield* Effect.promise(() => readLeftPrompt(prompt))
        const { accountId, conversationId, openFolder } = left
        Object.assign(conversationOf(ctx, conversationId), { accountId, openFolder })
        yield* storeUnanswered(ctx, engine, { ...left, accepted }, ctx.whyLeft)
        note(conversationId, accountId)
      }),
    )
  }
  return conversations
})

/** Those that whoever is here can see. */
export const shownTo = (accountId = '', conversations: CutOffConversations): string[] =>
  [...conversations].flatMap(([id, owner]) => (owner === '' || owner === accountId ? [id] : []))

/** A conversation that was cut off in its first turn is on no list yet. */
export const listCutOff = (ctx: EngineHostContext, engine: EngineApi, conversationIds: Iterable<string>) =>
  Effect.forEach(
    conversationIds,
    (conversationId) =>
      reportFailure('mirror-cut-off')(
        Effect.gen(function* () {
          const sessionId = yield* findConversationSession(ctx, engine, conversationId)
          if (sessionId) yield* syncConversationMirror(ctx, sessionId)
        }),
      ),
    { discard: true },
  )
