import { existsSync } from 'node:fs'
import { Effect } from 'effect'
import type { EngineApi, SessionInfo } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import type { ArchivedConversation, ConversationArchive } from '../../memory/host-stores.ts'
import { reportFailure, runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { readTranscript } from '../events/transcript.ts'
import {
  accountMetadataKey,
  conversationMetadataKey,
  resolveConversationForSession,
  sessionFolder,
} from '../sessions.ts'

/** Keeps the transcript of a session, or of a subagent, where it can be searched without the engine. */
export const syncConversationMirror = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionId: string) {
  const { engine } = ctx
  if (!engine || !ctx.options.archive) return
  yield* archiveSession(ctx, engine, yield* engine.sessions.get({ sessionID: sessionId }), {
    conversationId: resolveConversationForSession(ctx, sessionId) || sessionId,
    ...(ctx.subagents.has(sessionId) && { subagentId: sessionId }),
    workspaceRoot: sessionFolder(ctx, sessionId),
  })
})

const archiveSession = (
  { options, paths }: EngineHostContext,
  engine: EngineApi,
  { id, metadata }: SessionInfo,
  conversation: Omit<ArchivedConversation, 'read'>,
) =>
  Effect.promise(async () =>
    options.archive?.save({
      ...conversation,
      read: (after) => Effect.runPromise(readTranscript(engine, id, after)),
      accountId: textOf(metadata[accountMetadataKey]) || undefined,
      projectsRoot: paths.projects,
      searchDbPath: paths.searchDb,
      localEncryptionKey: options.localTranscriptEncryptionKey,
    }),
  )

/** Whether the engine knows of conversations that the archive may have lost. */
export const isArchiveLost = ({ options, paths }: EngineHostContext): boolean =>
  existsSync(paths.database) && options.archive?.isIncomplete(paths.searchDb) === true

const refillPatience = '3 seconds'

/** Brings back all conversations to an archive that was lost, the newest first. Those of many years come in the background. */
export const refillArchive = (ctx: EngineHostContext, engine: EngineApi) =>
  Effect.suspend(() => {
    const { archive } = ctx.options
    if (!archive?.isIncomplete(ctx.paths.searchDb)) return Effect.void
    const { promise, resolve } = Promise.withResolvers<void>()
    runInBackground(ctx, 'refill-archive', Effect.ensuring(saveAll(ctx, engine, archive), Effect.sync(resolve)))
    return Effect.timeoutOption(
      Effect.promise(() => promise),
      refillPatience,
    )
  })

const saveAll = Effect.fnUntraced(function* (ctx: EngineHostContext, engine: EngineApi, archive: ConversationArchive) {
  const { data } = yield* engine.sessions.list()
  // A fork takes the conversation over, even if its original has worked since.
  const conversations = new Map(
    data
      .toSorted((a, b) => a.time.created - b.time.created)
      .map((info) => [info.metadata[conversationMetadataKey], info]),
  )
  for (const session of data) {
    const conversationId = textOf(session.metadata[conversationMetadataKey])
    if (!conversationId || conversations.get(conversationId) !== session) continue
    const { location, time } = session
    const conversation = { conversationId, workspaceRoot: location.directory, updatedAt: time.updated }
    yield* reportFailure('refill-archive')(archiveSession(ctx, engine, session, conversation))
    yield* Effect.sleep(0) // lets others have their turn
  }
  archive.noteComplete(ctx.paths.searchDb)
})
