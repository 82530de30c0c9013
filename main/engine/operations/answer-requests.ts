/*
 * Carries a person's replies to permission requests and questions back to whoever asked. The
 * outside adapters are tried first, one after another, and the engine only when none of them takes
 * the answer. Saved permissions are a matter of the engine alone, and asking for them goes through
 * `startEngine`, whereas a reply makes do with an engine that is already on the context.
 */
import { Effect } from 'effect'
import type { EngineApi, Json, Op, SavedRule } from '#platform/engine/index.ts'
import type { PermissionReply } from '#shared/contracts/questions.ts'
import type { ExternalSubagentAdapter } from '../../delegates/subagent-adapter.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { ofConversation } from '../sessions.ts'
import { startEngine } from '../start.ts'

/** A person's answers to agents. Each tells whether the request was still open. */

export const replyPermission = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  requestId: string,
  reply: PermissionReply,
  sessionId?: string,
  message?: string,
) {
  const id = requestId.trim()
  if (yield* answerOutside(ctx, (adapter) => adapter.replyPermission?.(id, reply, sessionId, message))) {
    const session = sessionId?.trim() || ctx.activeSessionId || ''
    // Only a reply that an outside agent took is announced here; the way through the engine below
    // emits nothing itself.
    ctx.emit({ kind: 'permission_replied', id, sessionId: session, reply, ...ofConversation(ctx, null) })
    return true
  }
  return yield* answerInside(ctx, sessionId, (engine, sessionID) =>
    engine.permission.reply({ sessionID, requestID: id, decision: reply, message }),
  )
})

export type QuestionAnswers = Readonly<Record<string, Json>>

export const replyQuestion = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  formId: string,
  answers: QuestionAnswers,
  sessionId?: string,
) {
  const formID = formId.trim()
  // The adapters get this reduced copy, while the engine gets `answers` as they came, with
  // numbers, nulls and objects.
  const texts = asTexts(answers)
  if (yield* answerOutside(ctx, (adapter) => adapter.replyQuestion?.(formID, texts, sessionId))) return true
  return yield* answerInside(ctx, sessionId, (engine, sessionID) =>
    engine.sessions.form.reply({ sessionID, formID, answer: answers }),
  )
})

export const cancelQuestion = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  formId: string,
  sessionId?: string,
  message?: string,
) {
  const formID = formId.trim()
  if (yield* answerOutside(ctx, (adapter) => adapter.cancelQuestion?.(formID, sessionId, message))) return true
  return yield* answerInside(ctx, sessionId, (engine, sessionID) =>
    engine.sessions.form.cancel({ sessionID, formID, message: message?.trim() }),
  )
})

/** Outside agents know their own requests. */
const answerOutside = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  answer: (adapter: ExternalSubagentAdapter) => Promise<boolean> | undefined,
) {
  for (const adapter of ctx.externalSubagentAdapters) {
    // The first adapter that answers true ends the search. One that lacks the method yields
    // `undefined`, which counts as not taken, and the async function turns a direct throw into a
    // rejected promise.
    if (yield* reportFailure('answer-request')(Effect.promise(async () => answer(adapter)))) return true
  }
  return false
})

/** An engine that doesn't run has asked nothing. */
const answerInside = (
  { activeSessionId, engine }: EngineHostContext,
  sessionId: string | undefined,
  answer: (engine: EngineApi, sessionID: string) => Op<void>,
): Effect.Effect<boolean> => {
  // A blank session id counts as none, so the active session is used instead.
  const session = sessionId?.trim() || activeSessionId
  if (!engine || !session) return Effect.succeed(false)
  // A typed failure of the engine becomes `false`, so callers can't tell a closed request from
  // another error.
  return Effect.match(answer(engine, session), { onSuccess: () => true, onFailure: () => false })
}

/** Outside agents take only texts and lists of them. */
function asTexts(answers: QuestionAnswers): Record<string, string | readonly string[]> {
  const texts: Record<string, string | readonly string[]> = {}
  for (const [key, answer] of Object.entries(answers)) {
    // `{ a: [1, 'x'], b: 2, c: null, d: {} }` becomes `{ a: ['1', 'x'], b: '2' }`: a null or an
    // object loses its key altogether.
    if (Array.isArray(answer)) texts[key] = answer.map(String)
    else if (answer !== null && typeof answer !== 'object') texts[key] = String(answer)
  }
  return texts
}

/** What a person has allowed for good. */
export const listSavedPermissions = (ctx: EngineHostContext): Effect.Effect<readonly SavedRule[]> =>
  startEngine(ctx).pipe(
    Effect.flatMap((engine) => engine.permission.saved.list()),
    reportFailure('list-saved-permissions'),
    Effect.map((rules) => rules ?? []),
  )

/** Tells whether it worked. */
export const removeSavedPermission = (ctx: EngineHostContext, ruleId: string): Effect.Effect<boolean> =>
  startEngine(ctx).pipe(
    Effect.flatMap((engine) => engine.permission.saved.remove({ id: ruleId.trim() })),
    Effect.as(true),
    reportFailure('remove-saved-permission'),
    Effect.map(Boolean),
  )
