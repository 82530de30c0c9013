/*
 * Lists the subagents of a conversation, stops one or sends one a message. Each operation first
 * looks for an external adapter by the id's prefix and turns to the engine only if there is none.
 * Listing gathers from the adapters, from the engine's jobs and from the ids a page knows, then
 * tells pages the result. Stopping and sending end in an outcome that tells of success or carries
 * the message of a refusal.
 */
import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import type { SubagentState } from '#shared/contracts/agent-work.ts'
import type { OperationResult } from '../../delegates/subagent-adapter.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { engineOr, outcomeOf, Refusal } from '../operations/outcome.ts'
import { startEngine } from '../start.ts'
import { resolveConversationRootSession } from './conversation-root.ts'
import { stopFollowing } from './follow-subagent.ts'
import { findExternalSubagentAdapter } from './subagent-adapters.ts'
import { getSubagentDetail } from './subagent-detail.ts'
import { syncSessionWakeups } from './wakeups.ts'

/** The latest ones; a long conversation can have hundreds. */
const listedSubagents = 50

/**
 * All subagents of a conversation, oldest first. Pages get the list as well, and what the conversation did by itself.
 * `knownChildIds` are further ones that a page shows.
 */
export const hydrateSubagentsForConversation = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  conversationId = '',
  knownChildIds: readonly string[] = [],
): Effect.fn.Return<readonly SubagentState[]> {
  const conversation = conversationId.trim() || ctx.activeConversationId
  // Keyed by id, so a subagent that several sources name is listed once.
  const subagents = new Map<string, SubagentState>()
  for (const adapter of ctx.externalSubagentAdapters) {
    const listing = Effect.promise(() => adapter.listForConversation(conversation))
    for (const subagent of (yield* reportFailure('list-subagents')(listing)) ?? []) subagents.set(subagent.id, subagent)
  }
  const session = yield* reportFailure('list-subagents')(findChildren(ctx, conversation))
  for (const id of [...(session?.children ?? []), ...knownChildIds.map((id) => id.trim())]) {
    // What an adapter has listed is not read again. An id that names no subagent, such as a
    // pending one, gives null and drops out.
    const detail = subagents.has(id) ? null : yield* getSubagentDetail(ctx, id)
    if (detail) subagents.set(id, detail)
  }
  const list = [...subagents.values()].sort((a, b) => a.startedAtMs - b.startedAtMs)
  // Without an engine nobody knows whether there are more.
  if (!session && list.length === 0) return list
  // An empty list is sent too once the engine has answered, since it then says that there are
  // none.
  ctx.emit({
    kind: 'subagents_sync',
    parentSessionId: session?.root ?? '',
    subagents: list,
    ...(conversation && { conversationId: conversation }),
  })
  if (session?.root) yield* reportFailure('sync-wakeups')(syncSessionWakeups(ctx, session.engine, session.root, false))
  return list
})

const findChildren = Effect.fnUntraced(function* (ctx: EngineHostContext, conversationId: string) {
  const engine: EngineApi = yield* startEngine(ctx)
  const root = yield* resolveConversationRootSession(ctx, engine, conversationId)
  // No root still returns an object, which lets the caller tell a conversation without a session
  // from an engine that could not be reached.
  if (!root) return { engine, root, children: [] }
  const jobs = yield* engine.experimental.job.list({ sessionID: root, kind: 'subagent', descendants: true })
  // Newest first only for the cut: of 70 jobs the 20 that started earliest fall away. The caller
  // sorts again by start.
  const latest = jobs.toSorted((a, b) => b.time.started - a.time.started).slice(0, listedSubagents)
  return { engine, root, children: latest.map(({ id }) => id) }
})

export const stopSubagent = Effect.fnUntraced(function* (ctx: EngineHostContext, subagentId: string) {
  const id = subagentId.trim()
  const adapter = findExternalSubagentAdapter(ctx, id)
  // Asked before the check of the id, because an adapter's ids need not look like the engine's.
  if (adapter) return yield* askAdapter(() => adapter.stop(id))
  if (!isSessionId(id)) return yield* new Refusal({ message: 'Invalid subagent session ID.' })
  const engine = yield* engineOr(ctx, 'Engine not started.')
  yield* engine.experimental.job.cancel({ id })
  // One that was stopped before it began has no end of its own.
  const subagent = ctx.subagents.get(id)
  // Comes after the cancelling and only for a record that still says running; one that has already
  // ended keeps its outcome.
  if (subagent?.status === 'running') stopFollowing(ctx, subagent)
  return {}
}, outcomeOf)

/** Says something to a subagent, which goes on with it, also after its end. */
export const sendSubagentMessage = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  subagentId: string,
  message: string,
) {
  const [id, text] = [subagentId.trim(), message.trim()]
  const adapter = findExternalSubagentAdapter(ctx, id)
  // A blank message is refused for adapters as well; the form of the id matters only where no
  // adapter takes it.
  if (!text || !(adapter || isSessionId(id))) {
    return yield* new Refusal({ message: 'Subagent session ID and message are required.' })
  }
  if (adapter) return yield* askAdapter(() => adapter.sendMessage(id, text))
  const engine = yield* engineOr(ctx, 'Engine not started.')
  yield* engine.sessions.prompt({ sessionID: id, text, delivery: 'steer' })
  return {}
}, outcomeOf)

const isSessionId = (id: string) => id.startsWith('ses_')

/**
 * An adapter reports a failure by resolving with ok false, which becomes a Refusal with its error
 * text. A promise that rejects is a defect in Effect and not a Refusal.
 */
const askAdapter = Effect.fnUntraced(function* (ask: () => Promise<OperationResult>) {
  const { ok, error } = yield* Effect.promise(ask)
  return ok ? {} : yield* new Refusal({ message: error ?? 'The subagent did not react.' })
})
