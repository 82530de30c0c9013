import { Effect } from 'effect'
import type { EngineParts } from '../parts.ts'
import { readEnd } from '../shell/output.ts'
import type { EngineStore } from '../store/store.ts'
import { type BackgroundResult, backgroundResult } from './background-result.ts'
import { jobOfChild, jobOfShell } from './job-info.ts'
import { lastAnswer } from './last-answer.ts'

/** In characters. */
const shownOutput = 4000

type Needs = Pick<EngineParts, 'events' | 'sessions' | 'shells'> & { store: EngineStore }

/**
 * Tells sessions of the end of what they left running. `cutOff` are the sessions that were running when the engine was
 * last cut off.
 */
export function reportJobEnds(needs: Needs, cutOff: readonly string[]): void {
  const { events, sessions, shells, store } = needs

  /**
   * Whoever stopped a job knows, and a session that was stopped must not begin again by itself. It reads of the end in its
   * next turn.
   */
  const wakes = (sessionID: string, { status }: BackgroundResult) =>
    status !== 'stopped' && !sessions.isStopped(sessionID)

  const report = (sessionID: string, result: BackgroundResult) =>
    sessions
      .report({
        sessionID,
        text: backgroundResult(result),
        resume: wakes(sessionID, result),
        metadata: { source: result.kind, job: result.id },
      })
      .pipe(Effect.catchCause((cause) => Effect.logError('The end of a background job could not be reported.', cause)))

  shells.onBackground(
    Effect.fnUntraced(function* (shell) {
      const { id, command, exit, file, sessionID } = shell.info
      const job = jobOfShell(shell)
      events.publish('experimental.job.updated', { info: job })
      if (job.status === 'running') return
      const text = yield* Effect.promise(() => readEnd(file, shownOutput).catch(() => ''))
      yield* report(sessionID, { kind: 'shell', id, status: results[job.status], description: command, exit, text })
    }),
  )

  /** Cut off, and not yet told of. */
  const untold = new Set(cutOff)
  const isAtWork = (id: string) => sessions.isRunning(id) || untold.has(id)
  /** Sessions at rest until their own subagents wake them up: that isn't their end. */
  const waiting = new Set(cutOff.map((id) => store.sessions.get(id)?.parentID))

  /** With `isAbandoned`, somebody has stopped what it was waiting for. */
  const childRests = (id: string, isAbandoned = false) => {
    const child = store.sessions.get(id)
    // One that was given something else to do meanwhile goes on at once.
    if (child?.parentID === undefined || store.inbox.wantsAnswer(id)) return
    const job = jobOfChild(needs, child)
    events.publish('experimental.job.updated', { info: job })
    if (job.status === 'running') return
    if (store.sessions.children(id).some((below) => isAtWork(below.id))) {
      waiting.add(id)
      return
    }
    waiting.delete(id)
    const status = isAbandoned ? 'stopped' : results[job.status]
    const text = lastAnswer(store.transcript.read(id))
    const result = { kind: 'subagent', id, status, description: child.title, text } as const
    const goesOn = wakes(child.parentID, result)
    // At once: the engine may be about to close. A long answer needs a file of its own, and goes on by itself.
    Effect.runSyncExit(report(child.parentID, result))
    if (!goesOn && waiting.has(child.parentID) && !isAtWork(child.parentID)) childRests(child.parentID, true)
  }
  sessions.onIdle((id) => childRests(id))
  for (const id of cutOff) {
    untold.delete(id)
    childRests(id)
  }
}

/** How a job's end is called in the message about it. */
const results = { completed: 'completed', error: 'failed', cancelled: 'stopped' } as const
