/*
 * Turns the engine's permission requests and forms into events for the program, and their answers
 * into events that close them. What decides is `isAttended`: requests of a session that a person
 * can see are emitted with their session and conversation, while others are refused in the
 * background, without an event.
 */
import type { EngineApi, EngineEventData, Op } from '#platform/engine/index.ts'
import { runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { ofConversation, sessionOf } from '../sessions.ts'

/** Agents that wait for a person's word. */

export function askPermission(ctx: EngineHostContext, data: EngineEventData['permission.asked']): void {
  const { action, always, callID, diff, id, input, reasons, resources, sessionID } = data
  if (isAttended(ctx, sessionID)) {
    const subagent = ctx.subagents.get(sessionID)
    // The request's own message wins. Without one, a subagent described as "Find tests" that wants
    // `read` gives "[Subagent: Find tests] read", and a session gives an empty text.
    const message = data.message || (subagent ? `[Subagent: ${subagent.description}] ${action}` : '')
    const { toolCalls } = subagent ?? sessionOf(ctx, sessionID)
    // Stays empty when the request names no call or the call isn't recorded; the event then has no
    // `command`.
    const command = callID && toolCalls.get(callID)?.command
    ctx.emit({
      kind: 'permission_asked',
      id,
      action,
      resources,
      message,
      reasons,
      ...(command && { command }),
      ...(input && { input }),
      ...(diff && { diff }),
      ...(always.length > 0 ? { always } : { suppressAlwaysAllowRule: true }),
      ...placeOf(ctx, sessionID),
    })
  } else {
    // `as const` keeps `decision` the literal 'reject' instead of any string.
    const refusal = { sessionID, requestID: id, decision: 'reject', message: nobodyThere } as const
    refuse(ctx, (engine) => engine.permission.reply(refusal))
  }
}

export function closePermission(ctx: EngineHostContext, data: EngineEventData['permission.replied']): void {
  const { requestID, sessionID, reply } = data
  if (isAttended(ctx, sessionID)) {
    // Emitted under the same condition as the question before it, so an unattended refusal closes
    // nothing that was never shown.
    ctx.emit({ kind: 'permission_replied', id: requestID, reply, ...placeOf(ctx, sessionID) })
  }
}

export function askQuestion(ctx: EngineHostContext, { form }: EngineEventData['form.created']): void {
  const { id, sessionID, title, fields } = form
  if (isAttended(ctx, sessionID)) {
    ctx.emit({ kind: 'question_asked', id, title: title || 'Questions', fields, ...placeOf(ctx, sessionID) })
  } else {
    // A form is cancelled where a permission is rejected; both carry the same message to the
    // agent.
    refuse(ctx, (engine) => engine.sessions.form.cancel({ sessionID, formID: id, message: nobodyThere }))
  }
}

export function closeQuestion(
  ctx: EngineHostContext,
  { id, sessionID }: EngineEventData['form.replied' | 'form.cancelled'],
  status: 'replied' | 'cancelled',
): void {
  // An answer and a cancellation give the same kind of event, which takes the id out of the
  // session's open requests.
  if (isAttended(ctx, sessionID)) ctx.emit({ kind: 'question_resolved', id, status, ...placeOf(ctx, sessionID) })
}

/** Stands for the session of a form that the program itself shows. */
const noSession = 'global'

/** Whether a person can see what a session asks. */
export const isAttended = (ctx: EngineHostContext, sessionId: string): boolean =>
  sessionId === noSession || ctx.subagents.has(sessionId) || ctx.sessions.get(sessionId)?.managed === true

/**
 * A form of the program itself keeps `global` as its session id but is looked up as null, for it
 * belongs to no session.
 */
const placeOf = (ctx: EngineHostContext, sessionId: string) => ({
  sessionId,
  ...ofConversation(ctx, sessionId === noSession ? null : sessionId),
})

const nobodyThere = 'Nobody can be asked here.'

/** Otherwise the agent would wait for ever. */
function refuse(ctx: EngineHostContext, reply: (engine: EngineApi) => Op<void>): void {
  // Without a running engine there is nobody to reply to, and the request is dropped.
  if (ctx.engine) runInBackground(ctx, 'refuse-request', reply(ctx.engine))
}
