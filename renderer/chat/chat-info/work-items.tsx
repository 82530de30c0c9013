/*
 * Turns the state of subagents and background jobs into items for the sidebar's list, subagents
 * first. Nothing is kept here: which item is open, being stopped or loading follows from comparing
 * its id with those in the work state, and clicks are sent as messages. Only an open item gets a
 * pane in its detailSlot.
 */
import type { BackgroundJobState, SubagentState } from '#shared/contracts/agent-work.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { WorkFields } from '../../app/model/work.ts'
import { goesOnLater, jobStatusLabel, subagentStatusLabel, workElapsedLabel } from '../activity/labels.ts'
import type { ChatInfoWorkItem } from './active-work-section.tsx'
import { InlineJobPane } from './inline-job-pane.tsx'
import { InlineSubagentPane } from './inline-subagent-pane.tsx'

type Send = (message: AppMsg) => void
/**
 * Leaves out the fields that the list doesn't read, so callers needn't supply them.
 */
type ShownWork = Omit<WorkFields, 'subagentsStripExpanded' | 'jobsStripExpanded' | 'pendingWakeups'>

/** All subagents of a conversation, and the background jobs that run or are open. */
export function workItems(work: ShownWork, send: Send): readonly ChatInfoWorkItem[] {
  // A job that has ended stays listed while its pane is open, and drops out when that closes.
  const jobs = work.jobs.filter(({ id, status }) => status === 'running' || id === work.activeJobId)
  return [
    ...work.subagents.map((subagent) => subagentItem(subagent, work, send)),
    ...jobs.map((job) => jobItem(job, work, send)),
  ]
}

function subagentItem(subagent: SubagentState, work: ShownWork, send: Send): ChatInfoWorkItem {
  const { id, currentAction, description, status, title, waitingPermission } = subagent
  const expanded = id === work.activeSubagentId
  // A subagent that waits for permission can still have the status "running". It then shows as
  // "waiting", with its status label in place of the current action, and can be stopped only if
  // goesOnLater holds.
  const isAtWork = status === 'running' && !waitingPermission
  return {
    id,
    expanded,
    kind: 'subchat',
    title: description || title,
    status: waitingPermission ? 'waiting' : goesOnLater(subagent) ? 'stopped' : status,
    detail: isAtWork ? currentAction || 'Working' : subagentStatusLabel(subagent),
    elapsed: workElapsedLabel(subagent, work.subagentClockMs) || null,
    detailSlot: expanded && (
      <InlineSubagentPane
        subagent={subagent}
        draft={work.subagentDraft}
        submitting={work.subagentSubmitting}
        onMessage={send}
      />
    ),
    stopping: id === work.subagentStoppingId,
    // A click on the open item closes it again.
    onSelect: () => send(expanded ? AppMsg.ClosedSubagentPane() : AppMsg.OpenedSubagent({ id })),
    ...((isAtWork || goesOnLater(subagent)) && { onStop: () => send(AppMsg.RequestedStopSubagent({ id })) }),
  }
}

/**
 * The title falls back to the command and then to fixed words, and blank output to the status
 * label. Only a running job gets onStop.
 */
function jobItem(job: BackgroundJobState, work: ShownWork, send: Send): ChatInfoWorkItem {
  const { id, command, outputPreview, status, title } = job
  const expanded = id === work.activeJobId
  return {
    id,
    status,
    expanded,
    kind: 'job',
    title: title || command || 'Background job',
    detail: outputPreview.trim() || jobStatusLabel(job),
    elapsed: workElapsedLabel(job, work.subagentClockMs) || null,
    detailSlot: expanded && <InlineJobPane job={job} loading={id === work.jobLoadingId} onMessage={send} />,
    stopping: id === work.jobStoppingId,
    onSelect: () => send(expanded ? AppMsg.ClosedJobPane() : AppMsg.OpenedJob({ id })),
    ...(status === 'running' && { onStop: () => send(AppMsg.RequestedStopJob({ id })) }),
  }
}
