import type { BackgroundJobRecord, SubagentRecord } from '#shared/contracts/agent-work.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'

/** What lists say of subagents and background jobs: how they are, and for how long. */

export function subagentStatusLabel(subagent: SubagentRecord): string {
  const { endedAtMs, status, waitingPermission } = subagent
  if (waitingPermission) return 'Waiting for approval'
  if (goesOnLater(subagent)) return goesOnLabel(subagent, endedAtMs)
  return { running: 'Running', completed: 'Done', failed: 'Failed', stopped: 'Stopped' }[status]
}

/** A limit has ended its work, and it begins again by itself. */
export const goesOnLater = ({ resumesAtMs = 0, status }: Pick<ActivityItem, 'resumesAtMs' | 'status'>): boolean =>
  status === 'failed' && resumesAtMs > 0

export const goesOnLabel = ({ resumesAtMs = 0 }: Pick<ActivityItem, 'resumesAtMs'>, since: number | null): string =>
  `Goes on ${timeLabel(resumesAtMs, since ?? resumesAtMs)}`

export function jobStatusLabel({ status, exitCode, signal }: BackgroundJobRecord): string {
  switch (status) {
    case 'running':
      return 'Running'
    case 'completed':
      return exitCode ? `Exit ${exitCode}` : 'Done'
    case 'failed':
      return exitCode === null ? 'Failed' : `Failed (exit ${exitCode})`
    case 'stopped':
      return signal ? `Stopped (${signal})` : 'Stopped'
  }
}

type TimedWork = Pick<SubagentRecord & BackgroundJobRecord, 'status' | 'startedAtMs' | 'endedAtMs'>

/** Empty when the time isn't known, or too short to tell. */
export function workElapsedLabel({ status, startedAtMs, endedAtMs }: TimedWork, now: number): string {
  if (startedAtMs <= 0) return ''
  const isRunning = status === 'running'
  const end = isRunning ? now : (endedAtMs ?? startedAtMs)
  const seconds = Math.floor((end - startedAtMs) / 1000)
  return isRunning || seconds > 0 ? formatElapsedShort(seconds) : ''
}

/** A time by its two largest units: `59s`, `1m 5s`, `2h 10m`, `1d 4h`. */
export function formatElapsedShort(seconds: number): string {
  const s = Math.max(0, Math.floor(seconds))
  const [m, h, d] = [Math.floor(s / 60), Math.floor(s / 3600), Math.floor(s / 86_400)]
  if (d > 0) return `${d}d ${h % 24}h`
  if (h > 0) return `${h}h ${m % 60}m`
  return m > 0 ? `${m}m ${s % 60}s` : `${s}s`
}

const DAY_MS = 86_400_000

/** The hour alone, where that can only be the next one after `since`: "at 14:05", "Jan 3, 14:05". */
function timeLabel(time: number, since: number): string {
  const hour = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  if (time - since < DAY_MS) return `at ${new Date(time).toLocaleTimeString('en-US', hour)}`
  return new Date(time).toLocaleString('en-US', { month: 'short', day: 'numeric', ...hour })
}
