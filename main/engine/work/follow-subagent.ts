/*
 * Translates the engine events of a subagent's session into new values for its record and into
 * small steps that pages can add to what they already show. An event goes to changeBy, which works
 * out a Change or nothing, and applyChange then writes the fields and tells the pages. Most values
 * are computed from the record without touching it, but the open tool calls and the start of the
 * current answer are updated on the subagent directly while the change is worked out. That makes
 * each event count once, and in the order in which it happened.
 */
import { Effect } from 'effect'
import type { EngineEvent, EngineEventData } from '#platform/engine/index.ts'
import { activityDurationMs, closeRunningThoughts } from '#shared/contracts/activity-timeline.ts'
import type { SubagentActivityDelta, SubagentState, WorkStatus } from '#shared/contracts/agent-work.ts'
import { toldItem } from '#shared/contracts/subagent-timeline.ts'
import { runInBackground } from '../background.ts'
import type { EngineHostContext, HostSubagent } from '../context.ts'
import { addItem, askedOf, endReply, isSignature, isTask, type Timeline } from '../events/activity.ts'
import { beginToolCall, endToolCall, toolCallEnd, toolCallItem } from '../events/tool-call.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { formerSteps, releaseSubagents } from './leave-memory.ts'
import { emitSubagentUpdate, emitWork } from './subagents.ts'

/** Keeps a subagent's record and timeline up to date with what happens in its session. */
export function projectSubagentEvent(ctx: EngineHostContext, subagent: HostSubagent, event: EngineEvent): void {
  const change = changeBy(ctx, subagent, event)
  if (change) applyChange(ctx, subagent, change)
  // Comes after the change is applied, because an ending event is what sets the status that is
  // tested here.
  if (subagent.status !== 'running') releaseSubagents(ctx)
  if (event.type === 'session.execution.succeeded') {
    runInBackground(ctx, 'mirror-subagent', syncConversationMirror(ctx, subagent.id))
  }
}

/** For one that has no end of its own. */
export function stopFollowing(ctx: EngineHostContext, subagent: HostSubagent): void {
  // Uses the same ending as an interrupted session, so running items are closed and pages hear of
  // the stop without any engine event.
  applyChange(ctx, subagent, end(subagent, 'stopped'))
}

/**
 * A change without a step reaches pages as the whole record.
 */
interface Change {
  readonly fields: Partial<SubagentState>
  /** What is new, for pages that follow the work step by step. */
  readonly step?: SubagentActivityDelta
}

/** Pages add a step to the record that they have, so it comes before a record that contains it. */
function applyChange(ctx: EngineHostContext, subagent: HostSubagent, { fields, step }: Change): void {
  // Compared before the fields are assigned, since afterwards both sides would be equal. While
  // text streams in, the first delta switches the action to “Responding…” and sends the whole
  // record; the following ones send just their step.
  const goesOn = (step?.kind === 'thought' || step?.kind === 'reply') && subagent.currentAction === fields.currentAction
  Object.assign(subagent, fields)
  if (step) emitWork(ctx, subagent.id, { kind: 'subagent_activity', subagentId: subagent.id, delta: step })
  if (!goesOn) emitSubagentUpdate(ctx, subagent)
}

function changeBy(ctx: EngineHostContext, subagent: HostSubagent, event: EngineEvent): Change | undefined {
  switch (event.type) {
    case 'session.execution.started':
      // A subagent can run again after it ended, so the end time and error of the former run are
      // cleared.
      return {
        fields: {
          ...endReply(formerSteps(ctx, subagent)),
          status: 'running',
          endedAtMs: null,
          errorText: '',
          currentAction: 'Working…',
        },
        step: { kind: 'status', status: 'running' },
      }
    case 'session.execution.succeeded':
      return end(subagent, 'completed')
    case 'session.execution.interrupted':
      return end(subagent, 'stopped')
    case 'session.execution.failed':
      return end(subagent, 'failed', event.data.error.message)

    case 'session.moved': {
      const { directory } = event.data
      return { fields: { directory }, step: { kind: 'moved', directory } }
    }
    case 'session.renamed':
      return { fields: { title: event.data.title } }
    case 'permission.asked':
      return { fields: { waitingPermission: true, currentAction: 'Waiting for approval' } }
    case 'permission.replied':
      return { fields: { waitingPermission: false, currentAction: 'Working…' } }

    case 'session.prompt.taken':
      return hear(ctx, subagent)
    case 'session.answer.started': {
      const { answerStart } = subagent
      // A repeated answer puts activity and reply back to where the first try began. If that try
      // had streamed “Hel” onto an empty reply, the reply is empty again and the new text isn't
      // appended to the old.
      if (event.data.again) return { fields: answerStart, step: { kind: 'retried', ...answerStart } }
      const { activity, reply } = endReply(subagent)
      const hasAnswered = subagent.reply !== '' // and was sent back to its work
      // Stored even when no change is returned, because a later retry needs it.
      subagent.answerStart = { activity, reply }
      return hasAnswered ? { fields: { activity, reply }, step: { kind: 'status', status: 'running' } } : undefined
    }
    case 'session.reasoning.delta': {
      const text = event.data.delta
      if (isSignature(text)) return
      return { fields: { ...think(subagent, text), currentAction: 'Thinking…' }, step: { kind: 'thought', text } }
    }
    case 'session.text.delta': {
      const text = event.data.delta
      // Text ends the thought before it, so later reasoning starts an item of its own.
      const activity = closeRunningThoughts(subagent.activity, Date.now())
      const fields = { activity, reply: subagent.reply + text, currentAction: 'Responding…' }
      return { fields, step: { kind: 'reply', text } }
    }
    case 'session.tool.called':
      return beginCall(ctx, subagent, event.data)
    case 'session.tool.success':
    case 'session.tool.failed':
      return endCall(ctx, subagent, event.data)
  }
}

/** What it has just been told; nothing when that is the task itself. */
function hear({ engine }: EngineHostContext, subagent: HostSubagent): Change | undefined {
  if (!engine) return
  // Reads the newest entry of the session's context, as the event's own data isn't used. runSync
  // throws if the effect has to wait, so this query must be able to finish synchronously.
  const [prompt] = Effect.runSync(engine.sessions.context({ sessionID: subagent.id, last: 1 }))
  if (prompt?.type !== 'user' || isTask(prompt.text)) return
  const text = askedOf(prompt.text)
  return { fields: addItem(subagent, toldItem(text)), step: { kind: 'told', text } }
}

function end(subagent: HostSubagent, status: WorkStatus, errorText = ''): Change {
  const now = Date.now()
  const interrupted = status === 'stopped' ? { interrupted: true } : {}
  // Thoughts are closed first with their end time; whatever still runs after that, such as a
  // command, is closed here and marked as interrupted if the subagent was stopped.
  const activity = closeRunningThoughts(subagent.activity, now).map((item) =>
    item.running ? { ...item, running: false, ...interrupted } : item,
  )
  // Calls that are still open belong to the run that is over.
  subagent.toolCalls.clear()
  return {
    fields: { activity, status, errorText, endedAtMs: now, currentAction: '', waitingPermission: false },
    step: { kind: 'status', status, ...(errorText && { errorText }) },
  }
}

/** A thought gets longer until something is said or done. */
function think(subagent: HostSubagent, text: string): Partial<Timeline> {
  const last = subagent.activity.at(-1)
  // The deltas “Let” and “ me” become one item, “Let me”. The last item is replaced by a copy, so
  // an array kept in answerStart stays as it was.
  if (last?.kind === 'thought' && last.running) {
    return { activity: subagent.activity.with(-1, { ...last, text: `${last.text}${text}` }) }
  }
  return addItem(subagent, { kind: 'thought', text, running: true, startedAtMs: Date.now() })
}

function beginCall(
  ctx: EngineHostContext,
  subagent: HostSubagent,
  data: EngineEventData['session.tool.called'],
): Change {
  const call = beginToolCall(ctx, subagent.toolCalls, data)
  const { id, command, filePath, name, startedAtMs } = call
  // Reading is quick: it gets its item at the end, and pages count it then.
  if (name === 'read') return { fields: { currentAction: command } }
  // Without a result yet; endCall finds this item by its id and replaces it.
  const item = toolCallItem(call, undefined, { startedAtMs })
  const fields = { ...addItem(subagent, item), toolCount: subagent.toolCount + 1, currentAction: command }
  return { fields, step: { kind: 'ask', id, command, filePath } }
}

function endCall(
  ctx: EngineHostContext,
  subagent: HostSubagent,
  data: EngineEventData['session.tool.success' | 'session.tool.failed'],
): Change {
  const call = endToolCall(ctx, subagent.toolCalls, data)
  const { id, name, command, filePath, startedAtMs } = call
  const result = toolCallEnd(data)
  const item = toolCallItem(call, result, { startedAtMs, durationMs: activityDurationMs(startedAtMs, Date.now()) })
  const place = subagent.activity.findIndex((other) => other.id === id)
  // A call that has an item keeps its place in the timeline, even if later calls ended sooner. A
  // read has none yet and is added at the end.
  const timeline = place < 0 ? addItem(subagent, item) : { activity: subagent.activity.with(place, item) }
  // Calls can overlap: if A and B run and B ends, A's command is shown again. The finished item is
  // already in this timeline, so it doesn't find itself.
  const other = timeline.activity.findLast(({ kind, running }) => kind === 'command' && running)
  const fields = { ...timeline, currentAction: other?.command ?? 'Working…' }

  const { exit, ok, output, timedOut } = result
  if (name === 'read') {
    // Other tools were counted when they began, so two commands and one read make three.
    const toolCount = subagent.toolCount + 1
    return { fields: { ...fields, toolCount }, step: { kind: 'view', id, path: filePath || 'file', found: ok } }
  }
  return { fields, step: { kind: 'command', id, command, exit, timed_out: timedOut, output } }
}
