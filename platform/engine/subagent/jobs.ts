import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { JobInfo, SessionInfo, ShellInfo } from '../contract/records.ts'
import type { EngineParts, Jobs, StoredShell } from '../parts.ts'
import { readEnd } from '../shell/output.ts'
import { storeOp } from '../store/database.ts'
import type { EngineStore } from '../store/store.ts'
import { type BackgroundResult, backgroundResult } from './background-result.ts'
import { lastAnswer } from './last-answer.ts'

/** In characters. */
const shownOutput = 4000

type Needs = Pick<EngineParts, 'events' | 'sessions' | 'shells'> & { store: EngineStore }

/**
 * Tells sessions of the end of what they left running. `cutOff` are the sessions that were running when the engine was
 * last cut off.
 */
export function makeJobs({ events, sessions, shells, store }: Needs, cutOff: readonly string[]): Jobs {
  const publish = (info: JobInfo) => events.publish('experimental.job.updated', { info })

  const jobOfChild = (child: SessionInfo): JobInfo => {
    const { id, parentID, agent, title, time } = child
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

  /** Whoever stopped a job knows, so the session needn't be woken; it reads of it in its next turn. */
  const report = (sessionID: string, result: BackgroundResult) =>
    sessions
      .synthetic({
        sessionID,
        text: backgroundResult(result),
        resume: result.status !== 'stopped',
        metadata: { source: result.kind },
      })
      .pipe(Effect.catch((error) => Effect.logError('The end of a background job could not be reported.', error)))

  shells.onBackground(
    Effect.fnUntraced(function* (shell) {
      const { id, command, exit, file, sessionID } = shell.info
      const job = jobOfShell(shell)
      publish(job)
      if (job.status === 'running') return
      const text = yield* Effect.promise(() => readEnd(file, shownOutput).catch(() => ''))
      yield* report(sessionID, { kind: 'shell', id, status: results[job.status], description: command, exit, text })
    }),
  )

  const childEnded = (id: string) => {
    const child = store.sessions.get(id)
    // One that was given something else to do meanwhile goes on at once.
    if (child?.parentID === undefined || store.inbox.wantsAnswer(id)) return
    const job = jobOfChild(child)
    publish(job)
    if (job.status === 'running') return
    const text = lastAnswer(store.transcript.read(id))
    const result = { kind: 'subagent', id, status: results[job.status], description: child.title, text } as const
    // At once: the engine may be about to close.
    Effect.runSync(report(child.parentID, result))
  }
  sessions.onIdle(childEnded)
  cutOff.forEach(childEnded)

  const familyOf = (id: string): readonly string[] => [
    id,
    ...store.sessions.children(id).flatMap((child) => familyOf(child.id)),
  ]

  return {
    list: ({ sessionID, kind, descendants } = {}) =>
      storeOp(() => {
        const sessions = sessionID === undefined ? store.sessions.list().map(({ id }) => id) : [sessionID]
        const owners = sessionID === undefined || descendants ? sessions.flatMap(familyOf) : sessions
        return owners
          .flatMap((id) => [...shells.background(id).map(jobOfShell), ...store.sessions.children(id).map(jobOfChild)])
          .filter((job) => kind === undefined || job.kind === kind)
      }),
    cancel: ({ id }) =>
      Effect.gen(function* () {
        if (id.startsWith('sh_')) return yield* shells.kill(id)
        const session = yield* storeOp(() => store.sessions.get(id))
        if (session?.parentID !== undefined) return yield* sessions.interrupt({ sessionID: id, resume: false })
        return yield* new EngineError({ code: 'not_found', message: `There is no job ${id}.` })
      }),
    start: (childID, prompt) =>
      Effect.gen(function* () {
        yield* sessions.prompt({ sessionID: childID, text: prompt })
        publish(jobOfChild(yield* sessions.get({ sessionID: childID })))
      }),
  }
}

function jobOfShell({ info }: StoredShell): JobInfo {
  const { id, sessionID, command, time } = info
  return { id, kind: 'shell', sessionID, shellID: id, status: statusOf(info), command, time }
}

function statusOf({ status, exit }: ShellInfo): JobInfo['status'] {
  if (status === 'running') return 'running'
  if (status === 'killed') return 'cancelled'
  return status === 'exited' && exit === 0 ? 'completed' : 'error'
}

/** How the outcome of a child session is called in its job, and how a job's end in the message about it. */
const outcomes = { succeeded: 'completed', failed: 'error', interrupted: 'cancelled' } as const
const results = { completed: 'completed', error: 'failed', cancelled: 'stopped' } as const
