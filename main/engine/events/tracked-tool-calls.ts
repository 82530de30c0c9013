import type { JsonRecord } from '#shared/json/fields.ts'
import type { EngineHostContext, TrackedToolCall } from '../context.ts'
import { describeToolCall } from './tool-call.ts'

interface CallEvent {
  readonly id: string
  readonly name: string
  readonly input?: JsonRecord
}

/** Remembers a call until its end, which doesn't repeat what it is about. */
export function beginToolCall(
  ctx: EngineHostContext,
  calls: Map<string, TrackedToolCall>,
  { id, name, input = {} }: CallEvent,
): TrackedToolCall {
  const call = { id, ticket: ctx.nextTicket++, startedAtMs: Date.now(), ...describeToolCall(name, input) }
  calls.set(id, call)
  return call
}

/** A call whose arguments can't be read ends without having begun. */
export function endToolCall(
  ctx: EngineHostContext,
  calls: Map<string, TrackedToolCall>,
  event: CallEvent,
): TrackedToolCall {
  const call = calls.get(event.id) ?? beginToolCall(ctx, calls, event)
  calls.delete(event.id)
  return call
}
