import { activityDurationMs, closeRunningThoughts } from '#shared/contracts/activity-timeline.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppMessage } from '../../model/transcript.ts'

export type EndedEvent = Extract<AgentWorkerEvent, { kind: 'ended' }>

const stops = ['interrupted', 'stopped']
const failures = ['error', 'failed', 'usage_limit', 'auth_required']

export const wasStopped = (ending: string): boolean => stops.includes(ending)

/** Whether what was queued follows a turn that ended like this. */
export const endsWell = (ending: string): boolean => ![...stops, ...failures].includes(ending)

/**
 * A reply whose turn has ended. `selectedModel` gave it unless more is known. Null when the agent only took note of
 * something: there is nothing to show.
 */
export function endReply(reply: AppMessage, event: EndedEvent, at: number, selectedModel: string): AppMessage | null {
  const { ending, stats: told } = event
  const { rawText, startedAtMs, statusPhase: _, statusDetail: __, answerStart: ___, ...said } = reply
  const hasStopped = wasStopped(ending)
  const hasFailed = failures.includes(ending)
  const reason = hasFailed || (hasStopped && !rawText.trim()) ? event.text.trim() : ''
  const activity = closeRunningThoughts(reply.activity, at).map((item) => {
    // A subagent may go on without the turn.
    if (!item.running || item.kind === 'subagent') return item
    const durationMs = activityDurationMs(item.startedAtMs, at)
    return { ...item, running: false, ...(hasStopped && { interrupted: true }), durationMs }
  })
  const hasNothing = !rawText.trim() && !reply.errorText && activity.every(({ kind }) => kind === 'thought')
  if (ending === 'acknowledged' && hasNothing) return null

  const model = told?.model || reply.model || selectedModel
  const durationMs = activityDurationMs(startedAtMs, at) ?? null
  const ttftMs = activityDurationMs(startedAtMs, reply.firstTokenAtMs ?? 0) ?? 0
  const stats = told ? { ...told, model, ttftMs: told.ttftMs || ttftMs } : measuredHere(model, ttftMs, durationMs)
  return {
    ...said,
    startedAtMs,
    text: rawText,
    rawText,
    activity,
    errorText: reason || reply.errorText,
    durationMs,
    model,
    ...(stats && { stats }),
    ...(hasStopped && { stopped: true }),
    streaming: false,
    fadeActive: false,
  }
}

/** Without figures from the host, the page still knows when the first word came. */
const measuredHere = (model: string, ttftMs: number, durationMs: number | null): TurnStats | null =>
  ttftMs > 0 ? { model, ttftMs, decodeMs: Math.max(1, durationMs ?? 0), outputTokens: 0, tokPerSec: 0 } : null
