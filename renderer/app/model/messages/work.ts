import type { BackgroundJobState, SubagentState } from '#shared/contracts/agent-work.ts'

/** Subagents and background jobs, and the pane that shows them. */
export interface WorkMessages {
  OpenedSubagent: { id: string }
  ClosedSubagentPane: {}
  ToggledSubagentPane: {}
  ToggledSubagentsStrip: {}
  SubagentDetailLoaded: { subagent: SubagentState | null }
  RequestedStopSubagent: { id: string }
  StopSubagentSettled: { id: string; ok: boolean }
  SubagentDraftChanged: { value: string }
  SubmittedSubagentMessage: {}
  SubagentMessageSettled: { id: string; text: string; ok: boolean }
  SubagentClockTick: { now: number }

  OpenedJob: { id: string }
  ClosedJobPane: {}
  ToggledJobPane: {}
  ToggledJobsStrip: {}
  RefreshedJobDetail: { id: string }
  /** `requestedId` also says which job is unknown when `job` is null. */
  JobDetailLoaded: { job: BackgroundJobState | null; requestedId: string }
  RequestedStopJob: { id: string }
  StopJobSettled: { id: string; ok: boolean }
  JobPollTick: { jobId: string }

  SwitchedRightPaneMode: { mode: 'subagent' | 'jobs' }
  ToggledRightPaneExpanded: {}
  /** `commit` is false while the edge is still being dragged. */
  RightPaneResized: { widthPx: number; commit: boolean }
}
