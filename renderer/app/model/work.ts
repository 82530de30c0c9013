import type { BackgroundJobState, SessionWakeup, SubagentState } from '#shared/contracts/agent-work.ts'

/** What works beside the turn of the shown conversation. */
export interface WorkFields {
  /** Oldest first. */
  subagents: readonly SubagentState[]
  activeSubagentId: string | null
  /** Null follows the work: open while a subagent runs. */
  subagentsStripExpanded: boolean | null
  subagentDraft: string
  subagentSubmitting: boolean
  subagentStoppingId: string | null
  /** Running ones first, then newest first. */
  jobs: readonly BackgroundJobState[]
  activeJobId: string | null
  jobsStripExpanded: boolean | null
  jobStoppingId: string | null
  jobLoadingId: string | null
  /** Ticks each second while anything runs. */
  subagentClockMs: number
  /** Turns that the agent began by itself and that wait for their transcript. Without an id they fit any. */
  pendingWakeups: { conversationId: string; wakeups: readonly SessionWakeup[] } | null
}

export const noWork: Readonly<WorkFields> = {
  subagents: [],
  activeSubagentId: null,
  subagentsStripExpanded: null,
  subagentDraft: '',
  subagentSubmitting: false,
  subagentStoppingId: null,
  jobs: [],
  activeJobId: null,
  jobsStripExpanded: null,
  jobStoppingId: null,
  jobLoadingId: null,
  subagentClockMs: 0,
  pendingWakeups: null,
}
