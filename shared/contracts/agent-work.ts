import type { ActivityItem } from './chat-session.ts'

/** What works beside a turn: subagents, background jobs, and the turns that begin when one of them reports back. */

export type WorkStatus = 'running' | 'completed' | 'failed' | 'stopped'

/** A session that works on a part of a task, or a run of an outside coding agent. */
export interface SubagentRecord {
  id: string
  parentSessionId: string
  agent: string
  title: string
  description: string
  prompt: string
  directory: string
  status: WorkStatus
  startedAtMs: number
  /** Null while it runs. */
  endedAtMs: number | null
  toolCount: number
  /** What it does now; empty once it has ended. */
  currentAction: string
  waitingPermission: boolean
  /** Answer text since the last thought or tool call. */
  reply: string
  errorText: string
  /** The last four are known only of outside coding agents. */
  runtime?: string
  costUsd?: number
  turns?: number
  worktreePath?: string
}

export interface SubagentDetail extends SubagentRecord {
  activity: readonly ActivityItem[]
}

/** One step of a subagent's work. */
export type SubagentActivityDelta =
  | { kind: 'thought'; text: string }
  | { kind: 'reply'; text: string }
  /** The model is asked once more: of its last attempt nothing stays, and this is how far the work was before. */
  | { kind: 'retried'; activity: readonly ActivityItem[]; reply: string }
  | { kind: 'ask'; id: string; command: string; filePath: string }
  | { kind: 'command'; id: string; command: string; exit: number; timed_out: boolean; output: string }
  | { kind: 'view'; id: string; path: string; found: boolean }
  | { kind: 'moved'; directory: string }
  | { kind: 'status'; status: WorkStatus; errorText?: string }

export type BackgroundJobKind = 'shell' | 'image' | 'video' | 'codemode'

/** Work that outlives the tool call that began it. Texts are empty when unknown. */
export interface BackgroundJobRecord {
  id: string
  sessionId: string
  conversationId: string
  kind: BackgroundJobKind
  status: WorkStatus
  title: string
  command: string
  shellId: string
  cwd: string
  /** The file that a shell's output streams to. */
  outputPath: string
  pid: number | null
  exitCode: number | null
  signal: string
  path: string
  model: string
  startedAtMs: number
  endedAtMs: number | null
  /** The last line of output that says something. */
  outputPreview: string
}

/** A job with the end of its output. */
export interface BackgroundJobDetail extends BackgroundJobRecord {
  output: string
  /** Size of the whole output. */
  outputBytes: number
  outputTruncated: boolean
}

/** A turn that the agent began by itself, woken by a subagent or a job that reported back. */
export interface SessionWakeup {
  id: string
  text: string
  activity: readonly ActivityItem[]
  errorText: string
  /** `finished`, `error`, `interrupted` or `acknowledged`. */
  ending: string
  /** The agent took note and had nothing to say. */
  acknowledgedQuietly?: boolean
  createdMs: number
  durationMs: number | null
}
