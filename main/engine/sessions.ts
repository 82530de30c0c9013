import path from 'node:path'
import { Effect } from 'effect'
import type { EngineApi, EngineError } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import type { Place } from '../memory/host-stores.ts'
import type { EngineHostContext, HostConversation, HostSession } from './context.ts'
import { noteUndone } from './undone-files.ts'

/** The key under which the engine keeps a session's conversation, over restarts. */
export const conversationMetadataKey = 'vantrelConversationId'

/** The same for the account to which the conversation belongs: the first in which something was said, or "". */
export const accountMetadataKey = 'vantrelAccountId'

/** The same for a folder as another device has named it. The session works there only once a person has opened it here. */
const foreignFolderKey = 'vantrelForeignFolder'

/** What the engine keeps of a conversation that begins now. */
export const newConversationMetadata = (ctx: EngineHostContext, conversationId: string, place?: Place) => ({
  [conversationMetadataKey]: conversationId,
  [accountMetadataKey]: beginningOf(ctx, conversationId).accountId,
  ...(place?.isForeign && { [foreignFolderKey]: place.folder }),
})

/**
 * As the engine keeps it. It takes only absolute folders, and those of another system may not look so here. A foreign one
 * ends with a separator, so that the session has moved once a person opens the same folder.
 */
export const directoryOf = ({ folder, isForeign }: Place): string =>
  isForeign ? path.join(path.resolve('/', folder), path.sep) : folder

/**
 * The account in which a conversation begins, "" for none, and the folder. To be called as soon as its first prompt is said:
 * by the time it gets its session, somebody else may be here, and another folder open.
 */
export function beginningOf(ctx: EngineHostContext, conversationId: string) {
  const conversation = conversationOf(ctx, conversationId)
  conversation.accountId ??= ctx.options.getAccountId?.() ?? ''
  conversation.openFolder ??= ctx.cwd
  const { accountId, openFolder } = conversation
  return { accountId, openFolder: conversationId ? openFolder : ctx.cwd }
}

/** What the host knows of a session. Begins empty. */
export function sessionOf(ctx: EngineHostContext, sessionId: string): HostSession {
  const known = ctx.sessions.get(sessionId)
  if (known) return known
  const session: HostSession = {
    id: sessionId,
    managed: false,
    conversationId: '',
    mirrored: false,
    cwd: '',
    isForeign: false,
    model: '',
    turn: null,
    toolCalls: new Map(),
    holdsEnded: false,
    heldEnded: null,
    cancelStream: null,
    preempted: false,
    stop: null,
    authLost: false,
    onCompacted: null,
    openRequests: new Set(),
  }
  ctx.sessions.set(sessionId, session)
  return session
}

/** What the host knows of a conversation. Begins empty. */
export function conversationOf(ctx: EngineHostContext, conversationId: string): HostConversation {
  const known = ctx.conversations.get(conversationId)
  if (known) return known
  const conversation: HostConversation = {
    sessionId: null,
    accountId: undefined,
    openFolder: undefined,
    notes: [],
    cwd: '',
    container: null,
    remoteExecution: null,
    fastPathPrompts: 0,
    unstored: new Set(),
    underway: new Set(),
  }
  ctx.conversations.set(conversationId, conversation)
  return conversation
}

/** The session at the top of a subagent's tree; any other session is its own root. */
export function rootSession(ctx: EngineHostContext, sessionId: string): string {
  const seen = new Set([sessionId])
  let root = sessionId
  for (;;) {
    const parent = ctx.subagents.get(root)?.parentSessionId
    if (!parent || seen.has(parent)) return root
    seen.add(parent)
    root = parent
  }
}

/** The folder that a session works in. A subagent has its own. */
export function sessionFolder(ctx: EngineHostContext, sessionId: string | null | undefined): string {
  if (!sessionId) return ctx.cwd
  const own = ctx.sessions.get(sessionId)?.cwd || ctx.subagents.get(sessionId)?.directory
  return own || ctx.sessions.get(rootSession(ctx, sessionId))?.cwd || ctx.cwd
}

/** The conversation that a session works for, also as a subagent; "" for none. */
export function resolveConversationForSession(ctx: EngineHostContext, sessionId: string | null | undefined): string {
  if (!sessionId) return ctx.activeConversationId
  const root = rootSession(ctx, sessionId)
  return ctx.sessions.get(root)?.conversationId || (root === ctx.activeSessionId ? ctx.activeConversationId : '')
}

/** The member by which an event names its conversation; none for a session without one. */
export function ofConversation(ctx: EngineHostContext, sessionId: string | null): { conversationId?: string } {
  const conversationId = resolveConversationForSession(ctx, sessionId)
  return conversationId ? { conversationId } : {}
}

/** Both find each other from now on. The session becomes the active one if its conversation is. */
export function bindConversation(ctx: EngineHostContext, conversationId: string, sessionId: string): void {
  const session = sessionOf(ctx, sessionId)
  session.managed = true
  session.conversationId = conversationId
  conversationOf(ctx, conversationId).sessionId = sessionId
  if (conversationId === ctx.activeConversationId) ctx.activeSessionId = sessionId
}

/**
 * Whether a conversation began in the account of somebody who isn't here. Their pages don't show it, but programs outside name
 * theirs as they like, and may go on with one that they began for somebody else.
 */
export const isSomebodyElses = Effect.fnUntraced(function* (
  { options }: EngineHostContext,
  engine: EngineApi,
  conversationId: string,
): Effect.fn.Return<boolean, EngineError> {
  const { data } = yield* engine.sessions.list({ metadata: { [conversationMetadataKey]: conversationId } })
  const whose = data.map(({ metadata }) => textOf(metadata[accountMetadataKey]) ?? '')
  return whose.length > 0 && !whose.some((accountId) => ['', options.whoIsHere?.()].includes(accountId))
})

/**
 * The session of a conversation, also one from an earlier run of the program and in whatever folder it works. A found
 * one is bound to the conversation.
 */
export const findConversationSession = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  conversationId: string,
): Effect.fn.Return<string | null, EngineError> {
  const bound = ctx.conversations.get(conversationId)?.sessionId
  if (bound || !conversationId) return bound ?? null
  const { data } = yield* engine.sessions.list({ metadata: { [conversationMetadataKey]: conversationId } })
  // A fork takes the conversation over, even if its original has worked since.
  const stored = data.toSorted((a, b) => b.time.created - a.time.created)[0]
  if (!stored) return null
  const session = sessionOf(ctx, stored.id)
  session.mirrored = true
  const { directory } = stored.location
  const foreign = { folder: textOf(stored.metadata[foreignFolderKey]) ?? '', isForeign: true }
  session.isForeign = foreign.folder !== '' && directoryOf(foreign) === directory
  session.cwd = session.isForeign ? foreign.folder : directory
  session.model = stored.model ? `${stored.model.providerID}/${stored.model.id}` : ''
  bindConversation(ctx, conversationId, stored.id)
  if (stored.undone) noteUndone(conversationOf(ctx, conversationId), stored.undone)
  return stored.id
})
