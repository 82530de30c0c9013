import type { BackgroundJobRecord, SubagentRecord } from '#shared/contracts/agent-work.ts'

/** What lists say of subagents and background jobs: how they are, and for how long. */

export function subagentStatusLabel({ status, waitingPermission }: SubagentRecord): string {
  if (waitingPermission) return 'Waiting for approval'
  return { running: 'Running', completed: 'Done', failed: 'Failed', stopped: 'Stopped' }[status]
}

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
