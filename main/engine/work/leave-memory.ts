import { Effect } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import type { EngineHostContext, HostSession, HostSubagent } from '../context.ts'
import { type Timeline, timelineOf } from '../events/activity.ts'
import { shownMessages } from '../events/transcript.ts'
import { rootSession } from '../sessions.ts'

/** Of those that have ended last everything stays at hand. */
const keptSessions = 20
const keptSubagents = 20

/**
 * Lets the sessions go that have rested longest, with all that features remember of them. Whoever opens such a conversation
 * again finds it as after a restart. `endedId` has just come to rest.
 */
export function releaseSessions(ctx: EngineHostContext, endedId: string): void {
  const ended = ctx.sessions.get(endedId)
  if (ended) {
    ctx.sessions.delete(endedId)
    ctx.sessions.set(endedId, ended)
  }
  const busy = new Set([ctx.activeSessionId, endedId])
  for (const { id, status } of ctx.subagents.values()) if (status === 'running') busy.add(rootSession(ctx, id))
  for (const { sessionId, status } of ctx.jobs.values()) if (status === 'running') busy.add(sessionId)
  const resting = [...ctx.sessions.values()].filter((session) => !busy.has(session.id) && isAtRest(session))
  for (const session of resting.slice(0, -keptSessions)) releaseSession(ctx, session)
}

const isAtRest = ({ heldEnded, holdsEnded, onCompacted, openRequests, turn }: HostSession) =>
  !turn && !holdsEnded && !heldEnded && !onCompacted && openRequests.size === 0

function releaseSession(ctx: EngineHostContext, { conversationId, id }: HostSession): void {
  ctx.sessions.delete(id)
  forgetSessionState(id)
  const conversation = ctx.conversations.get(conversationId)
  if (conversation?.sessionId !== id) return
  const { container, cwd, notes, remoteExecution, underway } = conversation
  const hasMore = Boolean(container || remoteExecution || cwd || notes.length > 0 || underway.size > 0)
  if (hasMore) conversation.sessionId = null
  else ctx.conversations.delete(conversationId)
}

/** The same for subagents that have ended. */
export function releaseSubagents(ctx: EngineHostContext): void {
  const ended = [...ctx.subagents.values()].filter(({ isReleased, status }) => status !== 'running' && !isReleased)
  const oldest = ended.toSorted((a, b) => (a.endedAtMs ?? 0) - (b.endedAtMs ?? 0)).slice(0, -keptSubagents)
  for (const subagent of oldest) releaseSubagent(subagent)
}

/** What it is, whose and where stays: late events ask for that. */
export function releaseSubagent(subagent: HostSubagent): void {
  const nothing = { activity: [], reply: '' }
  Object.assign(subagent, { ...nothing, answerStart: nothing, prompt: '', isReleased: true })
  subagent.toolCalls.clear()
  forgetSessionState(subagent.id)
}

/** What a subagent has done before it is spoken to again. It must be there before the next event. */
export function formerSteps({ engine }: EngineHostContext, subagent: HostSubagent): Timeline {
  if (!subagent.isReleased || !engine) return subagent
  subagent.isReleased = false
  try {
    const { id } = subagent
    return timelineOf(id, shownMessages(Effect.runSync(engine.sessions.context({ sessionID: id }))))
  } catch (error) {
    logNonFatalError('engine', error, 'former-steps')
    return subagent
  }
}
