/*
 * Translates child sessions and background shells into one common job record, so that lists and
 * events can treat both alike. Nothing is stored: the status is worked out anew at each call.
 */
import type { JobInfo, SessionInfo, ShellInfo } from '../contract/records.ts'
import type { EngineParts, StoredShell } from '../parts.ts'
import type { EngineStore } from '../store/store.ts'

/** Child sessions and background shells, seen as jobs. */

export function jobOfChild(
  { sessions, store }: Pick<EngineParts, 'sessions'> & { store: EngineStore },
  { id, parentID, agent, title, time }: SessionInfo,
): JobInfo {
  // Running counts before any earlier outcome, as a child can be set to work again. One that rests
  // without an outcome counts as interrupted, and so as cancelled.
  const status = sessions.isRunning(id) ? 'running' : outcomes[store.transcript.lastOutcome(id) ?? 'interrupted']
  return {
    id,
    kind: 'subagent',
    sessionID: parentID!,
    childSessionID: id,
    status,
    agent,
    title,
    description: title,
    time: { started: time.created, ...(status !== 'running' && { completed: time.updated }) },
  }
}

const outcomes = { succeeded: 'completed', failed: 'error', interrupted: 'cancelled' } as const

export function jobOfShell({ info }: StoredShell): JobInfo {
  const { id, sessionID, command, time } = info
  return { id, kind: 'shell', sessionID, shellID: id, status: statusOf(info), command, time }
}

function statusOf({ status, exit }: ShellInfo): JobInfo['status'] {
  if (status === 'running') return 'running'
  if (status === 'killed') return 'cancelled'
  // Exit code 0 gives "completed" and 1 gives "error". So does a status other than these three,
  // whatever its exit code.
  return status === 'exited' && exit === 0 ? 'completed' : 'error'
}
