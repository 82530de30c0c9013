import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { Effect } from 'effect'
import type { EngineApi, EngineError, SessionInfo } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import type { ArchivedConversation, ConversationArchive } from '../../memory/host-stores.ts'
import { reportFailure, runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { readTranscript } from '../events/transcript.ts'
import {
  accountMetadataKey,
  conversationMetadataKey,
  resolveConversationForSession,
  rootSession,
  sessionFolder,
} from '../sessions.ts'

/** Keeps the transcript of a session, or of a subagent, where it can be searched without the engine. */
export const syncConversationMirror = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionId: string) {
  const { engine } = ctx
  if (!engine || !ctx.options.archive) return
  const { metadata } = yield* engine.sessions.get({ sessionID: rootSession(ctx, sessionId) })
  yield* archiveSession(ctx, engine, sessionId, {
    conversationId: resolveConversationForSession(ctx, sessionId) || sessionId,
    ...(ctx.subagents.has(sessionId) && { subagentId: sessionId }),
    workspaceRoot: sessionFolder(ctx, sessionId),
    accountId: accountIn(metadata),
  })
  // Damage may just have been met, and taken all others from the list.
  yield* refillArchive(ctx, engine)
})

const accountIn = (metadata: SessionInfo['metadata']) => textOf(metadata[accountMetadataKey]) || undefined

const archiveSession = (
  { options, paths }: EngineHostContext,
  engine: EngineApi,
  sessionID: string,
  conversation: Omit<ArchivedConversation, 'read'>,
) =>
  Effect.promise(async () =>
    options.archive?.save({
      ...conversation,
      read: (after) => Effect.runPromise(readTranscript(engine, sessionID, after)),
      projectsRoot: paths.projects,
      searchDbPath: paths.searchDb,
      localEncryptionKey: options.localTranscriptEncryptionKey,
    }),
  )

/** Whether the engine knows of conversations that the archive may have lost. */
export const isArchiveLost = ({ options, paths }: EngineHostContext): boolean =>
  existsSync(paths.database) && options.archive?.isIncomplete(paths.searchDb) === true

const refillPatienceMs = 3000

/** Brings back all conversations to an archive that was lost, the newest first. Nobody waits long for those of many years. */
export const refillArchive = (ctx: EngineHostContext, engine: EngineApi) =>
  reportFailure('refill-archive')(Effect.sync(() => beginRefill(ctx, engine)))

function beginRefill(ctx: EngineHostContext, engine: EngineApi): void {
  const { archive } = ctx.options
  if (ctx.isRefilling || !archive?.isIncomplete(ctx.paths.searchDb)) return
  ctx.isRefilling = true
  const { promise: refilled, resolve } = Promise.withResolvers<void>()
  const end = Effect.sync(() => {
    ctx.isRefilling = false
    resolve()
  })
  runInBackground(ctx, 'refill-archive', Effect.ensuring(saveAll(ctx, engine, archive), end))
  const soonEnough = wait(refillPatienceMs, undefined, { ref: false })
  ctx.allListed = Promise.all([ctx.allListed, Promise.race([refilled, soonEnough])]).then(() => {})
}

/** Those that have been said something in since are there already. */
const saveAll = Effect.fnUntraced(function* (ctx: EngineHostContext, engine: EngineApi, archive: ConversationArchive) {
  const { data } = yield* engine.sessions.list()
  // A fork takes the conversation over, even if its original has worked since.
  const conversations = new Map(
    data
      .toSorted((a, b) => a.time.created - b.time.created)
      .map((info) => [info.metadata[conversationMetadataKey], info]),
  )
  for (const session of data) {
    const { id, location, metadata, time } = session
    const conversationId = textOf(metadata[conversationMetadataKey])
    if (!conversationId || conversations.get(conversationId) !== session) continue
    const accountId = accountIn(metadata)
    if (!archive.isListed(conversationId, ctx.paths.searchDb)) {
      const conversation = { conversationId, workspaceRoot: location.directory, updatedAt: time.updated, accountId }
      yield* reportFailure('refill-archive')(archiveSession(ctx, engine, id, conversation))
    }
    if (accountId) yield* reportFailure('refill-archive')(saveSubagents(ctx, engine, id, { conversationId, accountId }))
    yield* Effect.sleep(0) // lets others have their turn
  }
  archive.noteComplete(ctx.paths.searchDb)
})

/** Their transcripts are files of their own, and the archive has to know whose. */
export const saveSubagents = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  parentID: string,
  ofConversation: Pick<ArchivedConversation, 'conversationId' | 'accountId'>,
): Effect.fn.Return<void, EngineError> {
  const { data } = yield* engine.sessions.list({ parentID })
  for (const { id, location } of data) {
    yield* archiveSession(ctx, engine, id, { ...ofConversation, subagentId: id, workspaceRoot: location.directory })
    yield* saveSubagents(ctx, engine, id, ofConversation)
  }
})
