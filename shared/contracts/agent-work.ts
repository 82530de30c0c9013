import { type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '../json/fields.ts'
import { count, flag, list, number, oneOf, type Reader, recordReader, text, trimmed } from '../json/readers.ts'
import { type ActivityItem, decodeActivityItem } from './chat-session.ts'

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
  /** What follows is known only of outside coding agents. */
  runtime?: string
  costUsd?: number
  turns?: number
  worktreePath?: string
  /** It waits for a limit of its provider and goes on by itself then. 0: nothing is planned. */
  resumesAtMs?: number
}

export interface SubagentState extends SubagentRecord {
  activity: readonly ActivityItem[]
}

/** One step of a subagent's work. */
export type SubagentActivityDelta =
  | { kind: 'thought'; text: string }
  | { kind: 'reply'; text: string }
  /** Somebody has said more to it. */
  | { kind: 'told'; text: string }
  /** The model is asked once more: of its last attempt nothing stays, and this is how far the work was before. */
  | { kind: 'retried'; activity: readonly ActivityItem[]; reply: string }
  | { kind: 'ask'; id: string; command: string; filePath: string }
  /** The end of what a running command has printed so far. */
  | { kind: 'output'; id: string; output: string }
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

/** A job as the page holds it. Its output is empty until it has been fetched. */
export interface BackgroundJobState extends BackgroundJobDetail {
  detailLoaded: boolean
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

/** Outside agents have words of their own. */
const foreignStatuses: Readonly<Record<string, WorkStatus>> = {
  error: 'failed',
  cancelled: 'stopped',
  interrupted: 'stopped',
}

export const workStatus: Reader<WorkStatus> = (value) =>
  foreignStatuses[textOf(value) ?? ''] ?? oneOf(['running', 'completed', 'failed', 'stopped'], 'running')(value)

/** Null while it hasn't come. */
const endTime: Reader<number | null> = (value) => {
  const time = numberOf(value) ?? 0
  return time > 0 ? time : null
}

const wholeOrNull: Reader<number | null> = (value) => {
  const whole = numberOf(value)
  return whole === undefined ? null : Math.trunc(whole)
}

const readSubagent = recordReader<SubagentRecord>({
  id: trimmed(),
  parentSessionId: trimmed(),
  agent: trimmed('general'),
  title: trimmed(),
  description: trimmed(),
  prompt: text(),
  directory: text(),
  status: workStatus,
  startedAtMs: number(),
  endedAtMs: endTime,
  toolCount: count,
  currentAction: text(),
  waitingPermission: flag(),
  reply: text(),
  errorText: text(),
  runtime: trimmedTextOf,
  costUsd: numberOf,
  turns: (value) => (numberOf(value) === undefined ? undefined : count(value)),
  worktreePath: trimmedTextOf,
  resumesAtMs: numberOf,
})

export function decodeSubagentRecord(value: unknown): SubagentRecord | null {
  const subagent = readSubagent(value)
  if (!subagent.id) return null
  const description = subagent.description || subagent.title || 'Subagent'
  return { ...subagent, description, title: subagent.title || description }
}

export function decodeSubagentState(value: unknown): SubagentState | null {
  const subagent = decodeSubagentRecord(value)
  return subagent && { ...subagent, activity: readActivity(value, subagent.id) }
}

const readJob = recordReader<BackgroundJobRecord>({
  id: trimmed(),
  sessionId: trimmed(),
  conversationId: trimmed(),
  kind: oneOf(['shell', 'image', 'video', 'codemode'], 'shell'),
  status: (value) => (value === 'killed' ? 'stopped' : workStatus(value)),
  title: trimmed(),
  command: text(),
  shellId: trimmed(),
  cwd: text(),
  outputPath: text(),
  pid: wholeOrNull,
  exitCode: wholeOrNull,
  signal: text(),
  path: text(),
  model: text(),
  startedAtMs: number(),
  endedAtMs: endTime,
  outputPreview: text(),
})

const jobTitles: Readonly<Record<BackgroundJobRecord['kind'], string>> = {
  shell: 'Background shell',
  image: 'Image generation',
  video: 'Video generation',
  codemode: 'Code task',
}

export function decodeBackgroundJob(value: unknown): BackgroundJobRecord | null {
  const job = readJob(value)
  if (!job.id) return null
  return { ...job, title: job.title || job.command.trim() || job.path.trim() || jobTitles[job.kind] }
}

const readJobOutput = recordReader<Pick<BackgroundJobState, 'output' | 'outputBytes' | 'outputTruncated'>>({
  output: text(),
  outputBytes: count,
  outputTruncated: flag(),
})

export function decodeBackgroundJobDetail(value: unknown): BackgroundJobState | null {
  const job = decodeBackgroundJob(value)
  return job && { ...job, ...readJobOutput(value), detailLoaded: true }
}

/** Some hosts write the name of this field in another way. */
export const hasTimedOut = ({ timed_out, timedOut }: JsonRecord): boolean => (timed_out ?? timedOut) === true

export function decodeSubagentActivityDelta(value: unknown): SubagentActivityDelta | null {
  const told = recordOf(value) ?? {}
  const kind = textOf(told.kind)
  const field = (name: string) => textOf(told[name]) ?? ''
  switch (kind) {
    case 'thought':
    case 'reply':
    case 'told':
      return { kind, text: field('text') }
    case 'retried':
      return { kind, activity: readActivity(told, 'retried'), reply: field('reply') }
    case 'ask':
      return { kind, id: field('id'), command: field('command'), filePath: field('filePath') }
    case 'output':
      return { kind, id: field('id'), output: field('output') }
    case 'command': {
      const call = { id: field('id'), command: field('command'), output: field('output') }
      return { kind, ...call, exit: numberOf(told.exit) ?? 0, timed_out: hasTimedOut(told) }
    }
    case 'view':
      return { kind, id: field('id'), path: field('path'), found: told.found === true }
    case 'moved':
      return { kind, directory: field('directory') }
    case 'status':
      return { kind, status: workStatus(told.status), ...(field('errorText') && { errorText: field('errorText') }) }
    default:
      return null
  }
}

const readWakeup = recordReader<Omit<SessionWakeup, 'activity'>>({
  id: trimmed(),
  text: text(),
  errorText: text(),
  ending: text('finished'),
  acknowledgedQuietly: (value) => value === true || undefined,
  createdMs: number(),
  durationMs: (value) => {
    const duration = numberOf(value) ?? -1
    return duration >= 0 ? duration : null
  },
})

export function decodeSessionWakeup(value: unknown): SessionWakeup | null {
  const wakeup = readWakeup(value)
  if (!wakeup.id) return null
  const quiet = wakeup.ending === 'acknowledged' && { acknowledgedQuietly: true }
  return { ...wakeup, ...quiet, activity: readActivity(value, `wakeup-${wakeup.id}`) }
}

/** Items without an id are named after their place. */
function readActivity(value: unknown, owner: string): readonly ActivityItem[] {
  let place = 0
  return list((item) => decodeActivityItem(item, `${owner}-act-${++place}`))(recordOf(value)?.activity)
}
