import path from 'node:path'
import { Effect } from 'effect'
import type { EngineApi, EngineError } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { folderIsAway } from '#shared/text/turn-refusals.ts'
import { hearFrom, isSilent, resolveDirectory, silenceOf, workingFolder } from '../base/files/resolve-directory.ts'
import type { Place } from '../memory/host-stores.ts'
import { conversationRemoteExecution } from './bindings.ts'
import type { EngineHostContext } from './context.ts'
import { AgentTurnError } from './errors.ts'
import { beginningOf, conversationOf, findConversationSession, sessionOf } from './sessions.ts'
import type { SessionWish } from './turns/prompt.ts'

/**
 * A conversation works where it began, until its person chooses another place. If that isn't here, nothing runs. Whatever
 * folder the window shows is only for new ones.
 */

const nowhere: Place = { folder: '', isForeign: false }
const here = (folder: string): Place => ({ folder, isForeign: false })

/** Where a conversation works, however its next turn begins. One in which nothing was said has no folder yet. */
export const findPlace = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  conversationId: string,
): Effect.fn.Return<Place, EngineError> {
  const { container, cwd: chosen, openFolder = '' } = conversationOf(ctx, conversationId)
  if (container?.hostMirrorDir || chosen) return here(container?.hostMirrorDir || chosen)
  if (!conversationId) return nowhere
  const sessionId = yield* findConversationSession(ctx, engine, conversationId)
  if (sessionId) {
    const { cwd, isForeign } = sessionOf(ctx, sessionId)
    return { folder: cwd, isForeign }
  }
  const listed = ctx.options.archive?.placeOf(conversationId, ctx.paths.searchDb)
  // A phone has none, and a new one may still wait for its session.
  return listed?.folder ? listed : here(openFolder)
})

/**
 * The folder for the next turn; none when its tools run on another computer and it isn't on this one. Fails rather than
 * working elsewhere.
 */
export const reachPlace = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  { conversationId, cwd: named }: Pick<SessionWish, 'conversationId' | 'cwd'>,
): Effect.fn.Return<string | undefined, AgentTurnError | EngineError> {
  yield* Effect.tryPromise({
    try: async () => ctx.options.reachExecutionHost?.(conversationId),
    catch: (error) => new AgentTurnError({ message: messageOf(error) }),
  })
  const { folder: wanted, isForeign } = named ? here(named) : yield* findPlace(ctx, engine, conversationId)
  if (!wanted) return beginningOf(ctx, conversationId).openFolder
  yield* Effect.promise(() => hearFrom(wanted))
  const folder = path.isAbsolute(wanted) ? resolveDirectory(wanted) : null
  if (folder && (!isForeign || ctx.options.wasOpened?.(folder))) {
    const conversation = conversationOf(ctx, conversationId)
    if (named && !conversation.container) conversation.cwd = folder
    return folder
  }
  if (!named && conversationRemoteExecution(ctx, conversationId)) return
  const where = isForeign ? `It works in ${wanted} on another computer.` : whyAway(wanted)
  return yield* new AgentTurnError({ message: `${folderIsAway}\n${where}` })
})

const whyAway = (folder: string) => (isSilent(folder) ? silenceOf(folder) : `${folder} isn't there.`)

/** Where the session of a conversation lies. A prompt that was refused needs one, too, though nothing may run there. */
export const placeOfSession = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  { conversationId, cwd }: Pick<SessionWish, 'conversationId' | 'cwd'>,
): Effect.fn.Return<Place, EngineError> {
  const place = cwd ? here(cwd) : yield* findPlace(ctx, engine, conversationId)
  if (place.isForeign) return place
  const folder = place.folder || beginningOf(ctx, conversationId).openFolder
  yield* Effect.promise(() => hearFrom(folder))
  return here(workingFolder(folder))
})
