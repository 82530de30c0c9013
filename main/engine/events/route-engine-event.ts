/*
 * Sorts the engine's events by type. Shells and jobs update their records, forms and permissions
 * go to the person or are refused, and new child sessions are recorded as subagents. What remains
 * goes to `followSession`, which picks the subagent's or the turn's handling by the records in the
 * context.
 */
import type { EngineEvent, EngineEventData } from '#platform/engine/index.ts'
import { runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { projectSubagentEvent } from '../work/follow-subagent.ts'
import { followJob, forgetShell } from '../work/jobs.ts'
import { emitSubagentUpdate, upsertSubagentRecord } from '../work/subagents.ts'
import { meetSession } from '../work/wakeups.ts'
import { askPermission, askQuestion, closePermission, closeQuestion, isAttended } from './requests.ts'
import { followTurn } from './turn.ts'

/** Takes the events of the engine one by one: keeps the host's records, and tells the program what it should know. */
export function routeEngineEvent(ctx: EngineHostContext, event: EngineEvent): void {
  switch (event.type) {
    case 'server.connected':
      break
    // Both carry the whole info, so the later one replaces the earlier under the same id.
    case 'shell.created':
    case 'shell.exited':
      ctx.shells.set(event.data.info.id, event.data.info)
      break
    case 'shell.deleted':
      forgetShell(ctx, event.data.id)
      break
    case 'experimental.job.updated':
      followJob(ctx, event.data.info)
      break
    case 'form.created':
      askQuestion(ctx, event.data)
      break
    case 'form.replied':
      closeQuestion(ctx, event.data, 'replied')
      break
    case 'form.cancelled':
      closeQuestion(ctx, event.data, 'cancelled')
      break
    // Permissions take both paths: the person is asked first, then the session's own records
    // follow. Forms take the first alone.
    case 'permission.asked':
      askPermission(ctx, event.data)
      followSession(ctx, event)
      break
    case 'permission.replied':
      closePermission(ctx, event.data)
      followSession(ctx, event)
      break
    case 'session.created':
      meetSubagent(ctx, event.data)
      break
    default:
      followSession(ctx, event)
  }
}

const ends = ['session.execution.succeeded', 'session.execution.interrupted', 'session.execution.failed']

function followSession(ctx: EngineHostContext, event: Extract<EngineEvent, { data: { sessionID: string } }>): void {
  const { sessionID } = event.data
  const subagent = ctx.subagents.get(sessionID)
  const session = ctx.sessions.get(sessionID)
  // Subagents are looked up first, so a session found in both maps is handled as a subagent.
  if (subagent) projectSubagentEvent(ctx, subagent, event)
  else if (session?.managed) followTurn(ctx, session, event)
  else if (ends.includes(event.type) && ctx.engine) {
    // Of a session that is neither a subagent nor managed, nothing but the end of a run matters,
    // and then just while an engine is there.
    runInBackground(ctx, 'meet-session', meetSession(ctx, ctx.engine, sessionID))
  }
}

/** The children of sessions that nobody attends to stay as unknown as these. */
function meetSubagent(ctx: EngineHostContext, data: EngineEventData['session.created']): void {
  const { agent, directory, parentID, sessionID, title } = data
  // A session without a parent is no subagent. A known subagent counts as attended, so its own
  // children are recorded as well, at any depth.
  if (!parentID || !isAttended(ctx, parentID)) return
  const task = { parentSessionId: parentID, agent, description: title, directory }
  emitSubagentUpdate(ctx, upsertSubagentRecord(ctx, sessionID, task))
}
