import type { SubagentRecord, SubagentState } from '#shared/contracts/agent-work.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type { EngineHostContext, HostSubagent } from '../context.ts'
import { ofConversation, rootSession, sessionFolder } from '../sessions.ts'

/** What is told of a subagent's task, bit by bit. */
export interface SubagentTask {
  readonly parentSessionId: string
  readonly agent: string
  readonly description: string
  readonly prompt?: string
  readonly directory?: string
}

/**
 * The subagent that works in a session. One that is new is about to begin; whether a known one works again is told by its
 * session alone, since news of its task may come late.
 */
export function upsertSubagentRecord(ctx: EngineHostContext, id: string, task: SubagentTask): HostSubagent {
  const known = ctx.subagents.get(id)
  const { parentSessionId, agent, description, prompt, directory } = task
  const subagent: HostSubagent = known ?? {
    id,
    parentSessionId,
    agent,
    title: '',
    description: '',
    prompt: '',
    directory: sessionFolder(ctx, parentSessionId),
    status: 'running',
    startedAtMs: Date.now(),
    endedAtMs: null,
    toolCount: 0,
    currentAction: 'Working…',
    waitingPermission: false,
    reply: '',
    errorText: '',
    activity: [],
    answerStart: { activity: [], reply: '' },
    toolCalls: new Map(),
    isReleased: false,
  }
  subagent.title = description || subagent.title || 'Subagent'
  subagent.description = subagent.title
  subagent.prompt = prompt || subagent.prompt
  subagent.directory = directory || subagent.directory
  ctx.subagents.set(id, subagent)
  return subagent
}

type WorkEvent = Extract<EngineHostEvent, { kind: 'subagent_update' | 'subagent_activity' | 'job_update' }>

/** Tells of work for a conversation, which the event names. That of a question beside it is nobody's. */
export function emitWork(ctx: EngineHostContext, sessionId: string, event: WorkEvent): void {
  if (ctx.sessions.get(rootSession(ctx, sessionId))?.managed) ctx.emit({ ...event, ...ofConversation(ctx, sessionId) })
}

export function emitSubagentUpdate(ctx: EngineHostContext, subagent: HostSubagent): void {
  emitWork(ctx, subagent.id, { kind: 'subagent_update', subagent: subagentRecord(subagent) })
}

function subagentRecord(subagent: HostSubagent): SubagentRecord {
  const { activity: _, ...record } = subagentDetail(subagent)
  return record
}

export function subagentDetail(subagent: HostSubagent): SubagentState {
  const { answerStart: _, toolCalls: __, isReleased: ___, ...detail } = subagent
  return detail
}
