import { Effect } from 'effect'
import type { EngineApi, EngineError } from '#platform/engine/index.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { logNonFatalErrorEffect } from '#shared/text/non-fatal-effect.ts'
import { resolveDirectory } from '../../base/files/resolve-directory.ts'
import { cloudHistoryTitle, typedPrompt } from '../../harness/compaction/typed-prompt.ts'
import type { EngineHostContext } from '../context.ts'
import { answerText, isAnswer, readTranscript } from '../events/transcript.ts'
import {
  bindConversation,
  conversationOf,
  findConversationSession,
  newConversationMetadata,
  sessionOf,
} from '../sessions.ts'
import { workingFolder } from '../working-folder.ts'
import type { RecallEntry, SessionWish } from './prompt.ts'

/**
 * The session for the next turn of a conversation, in the wished folder and with the wished model and agent. One at a
 * time: two first prompts of a conversation must not get two sessions.
 */
export const ensureSession = (ctx: EngineHostContext, engine: EngineApi, wish: SessionWish) =>
  inSession(ctx, engine, wish, Effect.succeed)

/** The same, with something that comes before the next prompt. */
export const inSession = <A, E>(
  ctx: EngineHostContext,
  engine: EngineApi,
  wish: SessionWish,
  work: (sessionId: string) => Effect.Effect<A, E>,
) => ctx.sessionLock.withPermit(Effect.flatMap(prepareSession(ctx, engine, wish), work))

/** The session of a conversation, made if need be. Its folder, model and agent stay. */
export const openSession = (ctx: EngineHostContext, engine: EngineApi, wish: SessionWish) =>
  ctx.sessionLock.withPermit(Effect.map(findOrCreate(ctx, engine, wish), ({ sessionID }) => sessionID))

const prepareSession = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  wish: SessionWish,
): Effect.fn.Return<string, EngineError> {
  const { conversationId } = wish
  const { agent, isKnown, location, model, sessionID } = yield* findOrCreate(ctx, engine, wish)
  const session = sessionOf(ctx, sessionID)
  session.cwd = location.directory
  session.model = wish.model
  if (!ctx.activeConversationId || ctx.activeConversationId === conversationId) {
    ctx.activeConversationId = conversationId
    ctx.activeSessionId = sessionID
  }

  if (isKnown) {
    yield* engine.sessions.move({ sessionID, location })
    yield* engine.sessions.switchModel({ sessionID, model })
    if (agent)
      yield* Effect.catch(engine.sessions.switchAgent({ sessionID, agent }), (error) =>
        logNonFatalErrorEffect('engine', error, 'switch-agent'),
      )
  }
  return sessionID
})

const findOrCreate = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  { conversationId, ...wish }: SessionWish,
) {
  const known = conversationId ? yield* findConversationSession(ctx, engine, conversationId) : looseSession(ctx)
  const directory = workingFolder(wish.cwd?.trim() || folderOf(ctx, conversationId))
  const location = { directory }
  const agent = wish.agent?.trim() || undefined
  const model = toEngineModelRef(wish.model)

  const sessionID =
    known ??
    (yield* engine.sessions.create({
      location,
      ...(!ctx.options.autoTitle && { title: `Vantrel ${conversationId.slice(0, 12)}`.trim() }),
      ...(conversationId && { metadata: newConversationMetadata(ctx, conversationId) }),
      agent,
      model,
    })).id

  if (conversationId) bindConversation(ctx, conversationId, sessionID)
  const session = sessionOf(ctx, sessionID)
  session.managed = true
  session.cwd ||= directory
  if (wish.recall?.length) yield* tellRecall(engine, sessionID, wish.recall)
  return { sessionID, isKnown: known !== null, agent, location, model }
})

/** A conversation goes on where it began, unless its folder is gone or the person has chosen another one for it. */
function folderOf(ctx: EngineHostContext, conversationId: string): string {
  const { container, cwd, sessionId } = conversationOf(ctx, conversationId)
  const before = conversationId && sessionId ? sessionOf(ctx, sessionId).cwd : ''
  return container?.hostMirrorDir || resolveDirectory(cwd) || resolveDirectory(before) || ctx.cwd
}

/** The session of prompts that belong to no conversation. */
function looseSession(ctx: EngineHostContext): string | null {
  const id = ctx.activeSessionId
  return id && !sessionOf(ctx, id).conversationId ? id : null
}

/**
 * What the session doesn't know yet of a conversation that also goes on elsewhere: at first all of it, later what was said
 * since the last prompt that it has or was told of.
 */
const tellRecall = Effect.fnUntraced(function* (
  engine: EngineApi,
  sessionID: string,
  recall: readonly RecallEntry[],
): Effect.fn.Return<void, EngineError> {
  const transcript = yield* readTranscript(engine, sessionID)
  const prompts = new Set(transcript.flatMap((message) => (message.type === 'user' && typedPrompt(message.text)) || []))
  const answers = transcript.filter(isAnswer).map(answerText)
  const told = transcript.flatMap((message) =>
    message.type === 'synthetic' && message.text.startsWith(cloudHistoryTitle) ? message.text : [],
  )
  // People say "Go on" more than once, so the answer counts, too.
  const isFromHere = ({ task, reply }: RecallEntry) =>
    prompts.has(typedPrompt(task)) && (!reply.trim() || answers.some((answer) => answer.includes(reply.trim())))
  const wasTold = (text: string) => text !== '' && told.some((words) => words.includes(text))
  const isKnown = (entry: RecallEntry) => isFromHere(entry) || wasTold(recallText([entry]))
  const news = recallText(recall.slice(recall.findLastIndex(isKnown) + 1))
  if (news) yield* engine.sessions.synthetic({ sessionID, text: `${cloudHistoryTitle}\n\n${news}`, resume: false })
})

const recallText = (recall: readonly RecallEntry[]) =>
  recall
    .flatMap(({ task, reply }) => [
      ...(task.trim() ? [`User: ${task.trim()}`] : []),
      ...(reply.trim() ? [`Assistant: ${reply.trim()}`] : []),
    ])
    .join('\n\n')
