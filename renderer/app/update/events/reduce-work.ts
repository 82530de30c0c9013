/*
 * Applies news about subagents, background jobs and wakeups to the model, and asks for a job's
 * details or for saving where that is due. Subagent and job news counts for the shown conversation
 * and is dropped if it names another. Each change to the subagents passes through withSubagents,
 * so that the list and the transcript rows stay in step. Wakeups also reach conversations that
 * aren't shown, by way of the conversation list and a save.
 */
import { set } from '#platform/page/index.ts'
import type { SubagentState } from '#shared/contracts/agent-work.ts'
import { applySubagentActivityDelta } from '#shared/contracts/subagent-timeline.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { FetchAppJobDetail } from '../../model/commands/work.ts'
import { mergeJobList, upsertJobSummary } from '../../model/jobs.ts'
import { applySessionWakeups, isQuietWakeup, saveWakeup, touchedByWakeups } from '../../model/session-wakeups.ts'
import { applySubagentStatusToActivity, upsertSubagent } from '../../model/subagents.ts'

export type WorkEvent = Extract<
  AgentWorkerEvent,
  {
    kind:
      | 'subagent_update'
      | 'subagent_activity'
      | 'subagents_sync'
      | 'job_update'
      | 'jobs_sync'
      | 'session_wakeups_sync'
  }
>

/** Applies what the host tells of work beside the turns. */
export function reduceWork(model: AppModel, event: WorkEvent, at: number): AppStep {
  switch (event.kind) {
    case 'subagent_update': {
      if (!isOfShown(model, event)) return [model]
      const { id, status } = event.subagent
      const next = withSubagents(model, upsertSubagent(model.subagents, event.subagent), at)
      // The mark of a stop under way goes once that same subagent reports a status other than
      // running.
      const hasStopped = id === model.subagentStoppingId && status !== 'running'
      return [hasStopped ? set(next, { subagentStoppingId: null }) : next]
    }
    case 'subagent_activity': {
      const index = model.subagents.findIndex(({ id }) => id === event.subagentId)
      const subagent = model.subagents[index]
      // An unknown id gives index -1, which finds no subagent, so its activity is dropped.
      if (!subagent) return [model]
      const changed = applySubagentActivityDelta(subagent, event.delta, at)
      return [withSubagents(model, model.subagents.with(index, changed), at)]
    }
    case 'subagents_sync': {
      const { conversationId = model.conversationId, subagents } = event
      if (conversationId !== model.conversationId) return [model]
      const next = withSubagents(
        model,
        subagents.toSorted((a, b) => a.startedAtMs - b.startedAtMs),
        at,
      )
      // This also holds when no subagent is active or the list is empty. Clearing the id again
      // then changes nothing, but a pane in subagent mode closes.
      const isGone = !subagents.some(({ id }) => id === model.activeSubagentId)
      return [isGone ? set(next, { activeSubagentId: null, ...closed(model, 'subagent') }) : next]
    }
    case 'job_update': {
      const { job } = event
      if (!isOfShown(model, job)) return [model]
      const known = model.jobs.find(({ id }) => id === job.id)
      const isRunning = job.status === 'running'
      // News is a running job that stopped, or output that isn't empty and differs from what was
      // known. A job first heard of as running with no output is none, so nothing is fetched for
      // it.
      const hasNews =
        (known?.status === 'running' && !isRunning) ||
        (job.outputPreview !== '' && job.outputPreview !== known?.outputPreview)
      const isOpen = model.chatInfoOpen && model.activeJobId === job.id
      const hasStopped = job.id === model.jobStoppingId && !isRunning
      return [
        set(model, {
          jobs: upsertJobSummary(model.jobs, job),
          jobStoppingId: hasStopped ? null : model.jobStoppingId,
        }),
        isOpen && hasNews && FetchAppJobDetail({ jobId: job.id }),
      ]
    }
    case 'jobs_sync': {
      // A sync with no conversationId counts for the shown one. An empty string isn't replaced by
      // ??, so while 'c' is shown it is ignored.
      if ((event.conversationId ?? model.conversationId) !== model.conversationId) return [model]
      // The list itself may mix conversations, so each job is checked too. Jobs that name none
      // pass.
      const told = event.jobs.filter((job) => isOfShown(model, job))
      const next = set(model, { jobs: mergeJobList(model.jobs, told) })
      const isGone = !told.some(({ id }) => id === model.activeJobId)
      return [isGone ? set(next, { activeJobId: null, ...closed(model, 'jobs') }) : next]
    }
    case 'session_wakeups_sync':
      return addWakeups(model, event, at)
  }
}

/** The transcript has rows that tell how subagents are doing. */
const withSubagents = (model: AppModel, subagents: readonly SubagentState[], at: number) =>
  set(model, { subagents, messages: applySubagentStatusToActivity(model.messages, subagents, at) })

/**
 * A pane in another mode stays as it is.
 */
const closed = ({ rightPaneMode }: AppModel, mode: 'subagent' | 'jobs'): Pick<AppModel, 'rightPaneMode'> => ({
  rightPaneMode: rightPaneMode === mode ? 'closed' : rightPaneMode,
})

/** The host tells of the work of every conversation. What names none may belong to any. */
const isOfShown = (model: AppModel, { conversationId = '' }: { readonly conversationId?: string }) =>
  ['', model.conversationId].includes(conversationId)

/** Turns that the agent began by itself, and that the page may not have seen. */
function addWakeups(
  model: AppModel,
  { conversationId: named, notify, wakeups }: Extract<WorkEvent, { kind: 'session_wakeups_sync' }>,
  at: number,
): AppStep {
  // A blank name stands for the shown conversation.
  const conversationId = named.trim() || model.conversationId
  if (conversationId !== model.conversationId) {
    // A list that is read again comes once more when its conversation is opened.
    const news = notify ? wakeups.filter((wakeup) => !isQuietWakeup(wakeup)) : []
    if (news.length === 0) return [model]
    const conversations = touchedByWakeups(model.conversations, conversationId, news, at)
    // Each wakeup gets its own save, while the messages on the page stay untouched.
    return [set(model, { conversations }), ...news.map((wakeup) => saveWakeup(model, conversationId, wakeup))]
  }
  const { loadingConversationId, messages, streaming, submitting } = model
  if (wakeups.length === 0) return [model]
  // Without the transcript there is nothing to add to yet, so the list is kept with its
  // conversation's id.
  if (loadingConversationId || (conversationId && messages.length === 0)) {
    return [set(model, { pendingWakeups: { conversationId, wakeups } })]
  }
  // During a turn or while a prompt is being sent, the list changes nothing.
  return streaming || submitting ? [model] : applySessionWakeups(model, conversationId, wakeups, at)
}
