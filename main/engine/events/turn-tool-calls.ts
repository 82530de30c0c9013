/*
 * Turns the engine's tool events into what listeners hear of a call, from its start through its
 * progress to its end. A call waits in `session.toolCalls` under its id, so its wording and ticket
 * are still known when later events name little more than the id. Calls that start a subagent go
 * through tellOfSubagent at each stage, while the others become events of their own or, for an
 * acknowledged notification, only a mark on the turn.
 */
import type { EngineEventData } from '#platform/engine/index.ts'
import { textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { EngineHostContext, HostSession, HostTurn, TrackedToolCall } from '../context.ts'
import { ofConversation, sessionFolder } from '../sessions.ts'
import { emitSubagentUpdate, upsertSubagentRecord } from '../work/subagents.ts'
import { beginToolCall, endToolCall, type ToolCallEnd, toolCallEnd } from './tool-call.ts'
import { isAcknowledged } from './wakeups.ts'

const keptRecentTools = 24

export function beginTurnCall(
  ctx: EngineHostContext,
  session: HostSession,
  turn: HostTurn,
  data: EngineEventData['session.tool.called'],
): void {
  // Silent calls are stored as well, since endTurnCall needs their wording and ticket.
  const call = beginToolCall(ctx, session.toolCalls, data)
  const { command, name, ticket } = call
  // Reading is told of when it's done, and taking note of something isn't worth a word.
  const isSilent = name === 'read' || (name === 'ack_notification' && turn.autonomous)
  if (call.subagent) tellOfSubagent(ctx, session, call)
  else if (!isSilent) ctx.emit({ kind: 'ask', command, ticket, ...ofConversation(ctx, session.id) })
}

/** A command tells what it prints. Of a subagent the engine names the session as soon as there is one. */
export function followTurnCall(
  ctx: EngineHostContext,
  session: HostSession,
  { id, progress }: EngineEventData['session.tool.progress'],
): void {
  const call = session.toolCalls.get(id)
  const output = textOf(progress.output)
  if (call && !call.subagent && output !== undefined) {
    const { command, ticket } = call
    ctx.emit({ kind: 'command_output', command, ticket, output, ...ofConversation(ctx, session.id) })
  }
  const sessionId = trimmedTextOf(progress.sessionID)
  if (!call?.subagent || !sessionId) return
  // Written into the stored call, so that endTurnCall still knows the session when the end
  // arrives.
  call.subagent.sessionId = sessionId
  tellOfSubagent(ctx, session, call)
}

export function endTurnCall(
  ctx: EngineHostContext,
  session: HostSession,
  turn: HostTurn,
  data: EngineEventData['session.tool.success' | 'session.tool.failed'],
): void {
  // Takes the call off the map. One that never began is begun here from the event itself and gets
  // a new ticket.
  const call = endToolCall(ctx, session.toolCalls, data)
  const { command, filePath, name } = call
  const end = toolCallEnd(data)
  const { exit, isRefused, ok, output, timedOut } = end
  // Newest first, failed calls included; a 25th entry pushes out the oldest.
  ctx.recentTools = [{ name, command, ok, atMs: Date.now() }, ...ctx.recentTools].slice(0, keptRecentTools)

  const conversation = ofConversation(ctx, session.id)
  // The order of these branches matters: a refused read passes the second one and ends up in the
  // last, told of like a command.
  if (call.subagent) tellOfSubagent(ctx, session, call, end)
  else if (name === 'read' && !isRefused)
    ctx.emit({ kind: 'view', path: filePath || 'file', found: ok, ...(!ok && { output }), ...conversation })
  else if (name === 'ack_notification' && isAcknowledged(output)) turn.acknowledged = true
  else {
    // Nobody has heard of it yet.
    if (name === 'read') ctx.emit({ kind: 'ask', command, ticket: call.ticket, ...conversation })
    ctx.emit({ kind: 'command', command, exit, timed_out: timedOut, output, ...conversation })
  }
}

/** Told again whenever more is known; the ticket stays the same. */
function tellOfSubagent(
  ctx: EngineHostContext,
  session: HostSession,
  { id, subagent: task, ticket }: TrackedToolCall,
  end?: ToolCallEnd,
): void {
  if (!task) return
  const { agent, description, prompt, sessionId } = task
  const parentSessionId = session.id
  // There is no record before the session is known. Until then a call with the id `c1` is told of
  // as `pending:c1`, and afterwards under its session id; the ticket ties the two together.
  const subagent = sessionId
    ? upsertSubagentRecord(ctx, sessionId, { parentSessionId, agent, description, prompt })
    : undefined
  // A failed end settles the status. A successful one doesn't mark the subagent as completed: the
  // record's own status is told, or `running` without a record.
  ctx.emit({
    kind: 'subagent_spawned',
    ticket,
    id: sessionId || `pending:${id}`,
    parentSessionId,
    agent,
    description,
    prompt,
    directory: subagent?.directory ?? sessionFolder(ctx, parentSessionId),
    status: end && !end.ok ? 'failed' : (subagent?.status ?? 'running'),
    ...(end && { output: end.output }),
    ...ofConversation(ctx, parentSessionId),
  })
  if (subagent) emitSubagentUpdate(ctx, subagent)
}
