/*
 * Reads one subagent, either through the adapter whose prefix fits the id or from the engine's own
 * session. For the engine's own, the session's parent decides whether it is a subagent at all, and
 * its transcript is then turned into state. That state is written into the record shared through
 * the context, so a record that was released or is not there yet gets filled again on the way.
 */
import { Effect } from 'effect'
import type { EngineSessionMessage, SessionInfo } from '#platform/engine/index.ts'
import type { SubagentState, WorkStatus } from '#shared/contracts/agent-work.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { askedOf, timelineOf } from '../events/activity.ts'
import { isAnswer, readTranscript } from '../events/transcript.ts'
import { startEngine } from '../start.ts'
import { findExternalSubagentAdapter } from './subagent-adapters.ts'
import { subagentDetail, upsertSubagentRecord } from './subagents.ts'

/** A subagent with all that it did; null for an id that names none. */
export const getSubagentDetail = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  subagentId: string,
): Effect.fn.Return<SubagentState | null> {
  const id = subagentId.trim()
  const adapter = findExternalSubagentAdapter(ctx, id)
  const reading = adapter ? Effect.promise(() => adapter.getDetail(id)) : readSubagent(ctx, id)
  return (yield* reportFailure('read-subagent')(reading)) ?? null
})

/** While a subagent works, the host's own record is the newest; later its transcript tells more. */
const readSubagent = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionID: string) {
  const engine = yield* startEngine(ctx)
  const session = yield* engine.sessions.get({ sessionID })
  // Checked before any record is written, so that an ordinary session never enters the list of
  // subagents.
  if (!session.parentID) return null
  const transcript = yield* readTranscript(engine, sessionID)
  const isRunning = sessionID in (yield* engine.sessions.active())

  const known = ctx.subagents.get(sessionID)
  // Either sign of running is enough: the record is then returned as it stands and the transcript
  // does not overwrite it.
  if (known && (isRunning || known.status === 'running')) return subagentDetail(known)
  const subagent = upsertSubagentRecord(ctx, sessionID, {
    parentSessionId: session.parentID,
    agent: session.agent,
    description: session.title,
    prompt: askedOf(transcript.find((message) => message.type === 'user')?.text ?? ''),
    directory: session.location.directory,
  })
  // A record just made says running, so the status from the transcript has to replace it. With its
  // activity back it no longer counts as released, and a later release can take it again.
  Object.assign(subagent, workOf(session, transcript, isRunning), { isReleased: false })
  return subagentDetail(subagent)
})

const outcomes = { succeeded: 'completed', failed: 'failed', interrupted: 'stopped' } as const

function workOf(session: SessionInfo, transcript: readonly EngineSessionMessage[], isRunning: boolean) {
  const answers = transcript.filter(isAnswer)
  const parts = answers.flatMap(({ content }) => content)
  const end = transcript.findLast((message) => message.type === 'idle')
  // Without an idle message a session that is not running counts as stopped, for instance when its
  // turn was cut off before its end was written. The last idle message decides, so a turn that
  // succeeded after an interrupted one gives completed.
  const status: WorkStatus = isRunning ? 'running' : end ? outcomes[end.outcome] : 'stopped'
  const { activity, reply } = timelineOf(session.id, transcript)
  return {
    activity,
    reply,
    status,
    startedAtMs: session.time.created,
    endedAtMs: isRunning ? null : (end?.time.created ?? session.time.updated),
    toolCount: parts.filter(({ type }) => type === 'tool').length,
    currentAction: isRunning ? 'Working…' : '',
    errorText: end?.error?.message ?? '',
  } satisfies Partial<SubagentState>
}
