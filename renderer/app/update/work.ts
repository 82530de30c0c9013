/*
 * Keeps the lists of subagents and background jobs up to date and decides which one is shown,
 * either in the chat info panel or in the right pane. Opening one selects it and asks for its
 * details, and the answer is merged into the list when it comes. A stop is marked under its id
 * while it is under way, and the mark is cleared when that id settles. Changes to subagents from
 * answers and clock ticks pass through withSubagents, so that the transcript follows the list.
 */
import { set } from '#platform/page/index.ts'
import type { SubagentRecord } from '#shared/contracts/agent-work.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import {
  FetchAppJobDetail,
  FetchAppSubagentDetail,
  SendAppSubagentMessage,
  StopAppJob,
  StopAppSubagent,
} from '../model/commands/work.ts'
import { upsertJob } from '../model/jobs.ts'
import type { WorkMessages } from '../model/messages/work.ts'
import { applySubagentStatusToActivity, upsertSubagent, upsertSubagentDetail } from '../model/subagents.ts'

/** Subagents and background jobs, and the pane that shows them. */
export const workHandlers: AppHandlers<WorkMessages> = {
  OpenedSubagent: (model, { id: given }, _, { now }) => {
    const id = given.trim()
    if (!id) return model
    const isKnown = model.subagents.some((subagent) => subagent.id === id)
    // Only an unknown id gets the placeholder; a known record would lose its title and status to
    // it.
    const subagents = isKnown ? model.subagents : upsertSubagent(model.subagents, loadingSubagent(id, model.cwd, now))
    return [set(selectSubagent(showChatInfo(model), id), { subagents }), FetchAppSubagentDetail({ subagentId: id })]
  },
  ClosedSubagentPane: closeSubagent,
  // Closes only what can be seen as a subagent pane with a selection. When the pane shows
  // something else, the same message switches it to subagents.
  ToggledSubagentPane: (model) =>
    model.rightPaneMode === 'subagent' && model.activeSubagentId ? closeSubagent(model) : showSubagentPane(model),
  ToggledSubagentsStrip: (model) => {
    const { subagents, subagentsStripExpanded } = model
    // Until somebody toggles the strip, it counts as expanded while anything runs. With one
    // running and nothing chosen yet, the first toggle therefore gives false.
    return set(model, { subagentsStripExpanded: !(subagentsStripExpanded ?? subagents.some(isRunning)) })
  },
  SubagentDetailLoaded: (model, { subagent }, _, { now }) => {
    if (!subagent) return model
    return withSubagents(model, upsertSubagentDetail(model.subagents, subagent), now)
  },
  RequestedStopSubagent: (model, { id: given }) => {
    const id = given.trim()
    // A second request for the same id is ignored while the first is under way, so the command is
    // sent once.
    if (!id || id === model.subagentStoppingId) return model
    return [set(model, { subagentStoppingId: id }), StopAppSubagent({ subagentId: id })]
  },
  StopSubagentSettled: (model, { id, ok }, _, { now }) => {
    // The mark may belong to another subagent by now, and then it stays. A failed stop clears its
    // own mark but leaves the record as it was.
    const settled = model.subagentStoppingId === id ? set(model, { subagentStoppingId: null }) : model
    const stopped = { status: 'stopped', endedAtMs: now, currentAction: '', waitingPermission: false } as const
    const subagents = model.subagents.map((subagent) => (subagent.id === id ? { ...subagent, ...stopped } : subagent))
    return ok ? withSubagents(settled, subagents, now) : settled
  },
  SubagentDraftChanged: (model, { value }) => set(model, { subagentDraft: value }),
  SubmittedSubagentMessage: (model) => {
    const { activeSubagentId: subagentId, subagentDraft, subagentSubmitting } = model
    const text = subagentDraft.trim()
    // Nothing is sent without a selection, for blank text, or while an earlier message is
    // unsettled. The draft is left in the field here, and SubagentMessageSettled decides whether
    // to empty it.
    if (!subagentId || !text || subagentSubmitting) return model
    return [set(model, { subagentSubmitting: true }), SendAppSubagentMessage({ subagentId, text })]
  },
  SubagentMessageSettled: (model, { id, text, ok }) => {
    // What wasn't taken stays in the field, and so does what was typed meanwhile.
    const isTaken = ok && id === model.activeSubagentId && text === model.subagentDraft.trim()
    // Sending is possible again whatever the outcome. The draft is compared trimmed because it was
    // sent trimmed: ' Stop there ' still matches 'Stop there' and is cleared.
    return set(model, { subagentSubmitting: false, subagentDraft: isTaken ? '' : model.subagentDraft })
  },
  // The list stays the same, but the rows in the transcript are worked out again for the new time.
  SubagentClockTick: (model, { now }) => set(withSubagents(model, model.subagents, now), { subagentClockMs: now }),

  OpenedJob: (model, { id: given }) => {
    const id = given.trim()
    // This shows the job in the chat info panel, which closes the right pane; ToggledJobPane uses
    // the pane instead.
    return id ? fetchJob(set(showChatInfo(model), { activeJobId: id }), id) : model
  },
  ClosedJobPane: closeJob,
  ToggledJobPane: (model) =>
    model.rightPaneMode === 'jobs' && model.activeJobId ? closeJob(model) : showJobPane(model),
  ToggledJobsStrip: (model) =>
    set(model, { jobsStripExpanded: !(model.jobsStripExpanded ?? model.jobs.some(isRunning)) }),
  RefreshedJobDetail: (model, { id: given }) => {
    const id = given.trim()
    return id ? fetchJob(model, id) : model
  },
  JobDetailLoaded: (model, { job, requestedId }) => {
    // Only the answer to the latest marked fetch ends the loading. If a was asked for and then b,
    // the answer for a updates its job but leaves b marked.
    const loaded = model.jobLoadingId === requestedId ? set(model, { jobLoadingId: null }) : model
    if (!job) return loaded
    // Details that show the job no longer running end the stopping mark too, even before
    // StopJobSettled arrives.
    const hasStopped = job.id === model.jobStoppingId && !isRunning(job)
    return set(loaded, {
      jobs: upsertJob(model.jobs, job),
      jobStoppingId: hasStopped ? null : model.jobStoppingId,
    })
  },
  RequestedStopJob: (model, { id: given }) => {
    const id = given.trim()
    if (!id || id === model.jobStoppingId) return model
    return [set(model, { jobStoppingId: id }), StopAppJob({ jobId: id })]
  },
  StopJobSettled: (model, { id, ok }, _, { now }) => {
    const settled = model.jobStoppingId === id ? set(model, { jobStoppingId: null }) : model
    if (!ok) return settled
    // An end time that is already known is kept; `now` only fills a missing one.
    const jobs = model.jobs.map((job) =>
      job.id === id ? { ...job, status: 'stopped' as const, endedAtMs: job.endedAtMs ?? now } : job,
    )
    // One more fetch brings the last output, because JobPollTick asks for nothing once the job
    // isn't running.
    const isShown = model.chatInfoOpen && model.activeJobId === id
    return [set(settled, { jobs }), isShown && FetchAppJobDetail({ jobId: id })]
  },
  JobPollTick: (model, { jobId }) => {
    const isShown = model.chatInfoOpen && model.activeJobId === jobId
    const isAtWork = model.jobs.some((job) => job.id === jobId && isRunning(job))
    return isShown && isAtWork ? [model, FetchAppJobDetail({ jobId })] : model
  },

  // Every mode other than 'jobs' leads to the subagents.
  SwitchedRightPaneMode: (model, { mode }) => (mode === 'jobs' ? showJobPane(model) : showSubagentPane(model)),
  ToggledRightPaneExpanded: (model) => set(model, { rightPaneExpanded: !model.rightPaneExpanded }),
  // A width set by dragging takes the place of the expanded state.
  RightPaneResized: (model, { widthPx }) => set(model, { rightPaneWidthPx: widthPx, rightPaneExpanded: false }),
}

/**
 * Serves subagents and jobs alike; any other status counts as not running.
 */
const isRunning = ({ status }: { status: string }) => status === 'running'

const showChat = (model: AppModel) => set(model, { activeView: 'chat', settingsOpen: false })

/** The panel can't be seen while another one covers it. */
const showChatInfo = (model: AppModel) => set(showChat(model), { chatInfoOpen: true, rightPaneMode: 'closed' })

/** What was written to another one isn't meant for this one. */
const selectSubagent = (model: AppModel, id: string) =>
  id === model.activeSubagentId ? model : set(model, { activeSubagentId: id, subagentDraft: '' })

/**
 * Prefers the selected subagent, then the first that runs, then the last in the list. With none
 * selected and s1 done, s2 running and s3 done, it shows s2; once s2 is done as well, it would be
 * s3. An empty list changes nothing and asks for nothing.
 */
function showSubagentPane(model: AppModel): AppStep {
  const { activeSubagentId, subagents } = model
  const subagent = subagents.find(({ id }) => id === activeSubagentId) ?? subagents.find(isRunning) ?? subagents.at(-1)
  if (!subagent) return [model]
  return [
    set(selectSubagent(showChat(model), subagent.id), { rightPaneMode: 'subagent' }),
    FetchAppSubagentDetail({ subagentId: subagent.id }),
  ]
}

/**
 * The same order of preference as for subagents, except that the last resort is the first job in
 * the list.
 */
function showJobPane(model: AppModel): AppStep {
  const { activeJobId, jobs } = model
  const job = jobs.find(({ id }) => id === activeJobId) ?? jobs.find(isRunning) ?? jobs[0]
  return job ? fetchJob(set(showChat(model), { activeJobId: job.id, rightPaneMode: 'jobs' }), job.id) : [model]
}

function closeSubagent(model: AppModel): AppModel {
  return set(model, {
    activeSubagentId: null,
    rightPaneMode: model.rightPaneMode === 'subagent' ? 'closed' : model.rightPaneMode,
  })
}

/**
 * The strip goes back to following whether a job runs. A right pane that shows something else
 * stays open.
 */
function closeJob(model: AppModel): AppModel {
  return set(model, {
    activeJobId: null,
    jobsStripExpanded: null,
    rightPaneMode: model.rightPaneMode === 'jobs' ? 'closed' : model.rightPaneMode,
  })
}

/**
 * Marks the loading together with the request, so JobDetailLoaded can clear it by the same id.
 * Polling and the fetch after a stop ask without the mark, so they don't show as loading.
 */
const fetchJob = (model: AppModel, jobId: string): AppStep => [
  set(model, { jobLoadingId: jobId }),
  FetchAppJobDetail({ jobId }),
]

/** The transcript has rows that tell how subagents are doing. */
const withSubagents = (model: AppModel, subagents: AppModel['subagents'], now: number) =>
  set(model, { subagents, messages: applySubagentStatusToActivity(model.messages, subagents, now) })

/** Stands in the list until the subagent has been fetched. */
const loadingSubagent = (id: string, directory: string, now: number): SubagentRecord => ({
  id,
  parentSessionId: '',
  agent: 'general',
  title: 'Subagent',
  description: 'Loading subagent',
  prompt: '',
  directory,
  status: 'running',
  startedAtMs: now,
  endedAtMs: null,
  toolCount: 0,
  currentAction: 'Loading',
  waitingPermission: false,
  reply: '',
  errorText: '',
})
