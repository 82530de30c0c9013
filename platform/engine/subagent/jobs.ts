/*
 * Lists, stops and starts the jobs of sessions, which are their subagents and background shells.
 * No list of jobs is kept: each call asks the shells and the session store, and turns what it
 * finds into job records. Stopping goes down the tree, from a subagent to its shells and children.
 */
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { Op } from '../contract/engine.ts'
import type { EngineParts, Jobs } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import type { EngineStore } from '../store/store.ts'
import { jobOfChild, jobOfShell } from './job-info.ts'

type Needs = Pick<EngineParts, 'events' | 'sessions' | 'shells'> & { store: EngineStore }

export function makeJobs(needs: Needs): Jobs {
  const { events, sessions, shells, store } = needs

  /** With what it has left running: that would wake it up again. */
  const stopSubagent = (sessionID: string): Op<void> =>
    Effect.gen(function* () {
      // Its own run goes first. A shell or child that it started after the lists below were read
      // would be missed.
      yield* sessions.interrupt({ sessionID, resume: false })
      const shellIDs = shells.background(sessionID).map(({ info }) => info.id)
      const children = yield* storeOp(() => store.sessions.children(sessionID))
      yield* Effect.all([...shellIDs.map(shells.kill), ...children.map(({ id }) => stopSubagent(id))], {
        concurrency: 'unbounded',
        discard: true,
      })
    })

  return {
    list: ({ sessionID, kind, descendants } = {}) =>
      storeOp(() => {
        const roots = sessionID === undefined ? store.sessions.list().map(({ id }) => id) : [sessionID]
        // Without a `sessionID`, families are searched even if `descendants` is false. With one,
        // only its direct jobs are listed unless `descendants` is set.
        const owners = sessionID === undefined || descendants ? roots.flatMap(store.sessions.family) : roots
        return owners
          .flatMap((id) => [
            ...shells.background(id).map(jobOfShell),
            ...store.sessions.children(id).map((child) => jobOfChild(needs, child)),
          ])
          .filter((job) => kind === undefined || job.kind === kind)
      }),
    cancel: ({ id }) =>
      Effect.gen(function* () {
        if (id.startsWith('sh_')) return yield* shells.kill(id)
        const session = yield* storeOp(() => store.sessions.get(id))
        // A session without a parent is nobody's job and can't be stopped this way.
        if (session?.parentID !== undefined) return yield* stopSubagent(id)
        return yield* new EngineError({ code: 'not_found', message: `There is no job ${id}.` })
      }),
    start: (childID, prompt) =>
      Effect.gen(function* () {
        // Prompted before the event is published, so that the job in it shows the state after the
        // prompt.
        yield* sessions.prompt({ sessionID: childID, text: prompt })
        const child = yield* sessions.get({ sessionID: childID })
        events.publish('experimental.job.updated', { info: jobOfChild(needs, child) })
      }),
  }
}
