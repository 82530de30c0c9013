import type { BackgroundJobDetail, BackgroundJobRecord, SubagentState } from '../../contracts/agent-work.ts'

/** What works beside the turn of a conversation: subagents and jobs. */
export interface AgentWorkCalls {
  setModel(said: { model: string }): { selectedModel: string }
  /** `knownChildIds`: further ones that the page shows. */
  getSubagents(said: { conversationId: string; knownChildIds?: readonly string[] }): {
    subagents: readonly SubagentState[]
  }
  getSubagentDetail(said: { subagentId: string }): { subagent: SubagentState | null }
  stopSubagent(said: { subagentId: string }): void
  sendSubagentMessage(said: { subagentId: string; text: string }): void
  getJobs(said: { conversationId?: string }): { jobs: readonly BackgroundJobRecord[] }
  getJobDetail(said: { jobId: string }): { job: BackgroundJobDetail | null }
  stopJob(said: { jobId: string }): void
}
