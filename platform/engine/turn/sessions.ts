/*
 * Builds the operations on sessions out of the store, the runner, the compaction and the tool
 * calls. Most of them look the session up and do their work in one store operation. Prompts,
 * synthetic messages and reports share `admit`, which deals with a staged revert before the runner
 * takes the message and perhaps starts a turn. When a turn ends, the runner's idle listener starts
 * a compaction that was asked for meanwhile. One semaphore, shared by all sessions, keeps reverts
 * and incoming messages apart.
 */
import { isAbsolute } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { Effect, Fiber, type Scope, Semaphore } from 'effect'
import { makeCompaction } from '../compaction/compaction.ts'
import { EngineError } from '../contract/common.ts'
import type { EngineDefinition, Op } from '../contract/engine.ts'
import type { EngineSessionMessage, SessionInfo } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { EngineParts, Sessions } from '../parts.ts'
import { forkSession } from '../revert/fork.ts'
import { commitRevert, revertUnclear, saveFormers, stageRevert, undoRevert } from '../revert/revert.ts'
import { storeOp, storePromise } from '../store/database.ts'
import type { WaitingMessage } from '../store/inbox.ts'
import { joinWaiting } from '../store/recovery.ts'
import type { EngineStore } from '../store/store.ts'
import { transcriptView } from '../store/transcript-view.ts'
import { resolveModel } from './chosen-model.ts'
import { execute } from './execution.ts'
import { makeRunner, type Replaced } from './runner.ts'
import { nameSession, untitled } from './title.ts'
import { makeToolCalls } from './tool-calls.ts'

const defaultAgent = 'build'

type Needs = Pick<
  EngineParts,
  'agents' | 'catalogue' | 'config' | 'events' | 'files' | 'hooks' | 'models' | 'permission' | 'shells' | 'tools'
> &
  Pick<EngineDefinition, 'committedFiles' | 'ignoreAlike'> & { store: EngineStore }

/** When the scope closes, everything that runs is interrupted. */
export const makeSessions = Effect.fnUntraced(function* (needs: Needs): Effect.fn.Return<Sessions, never, Scope.Scope> {
  const { events, hooks, shells, store } = needs
  const scope = yield* Effect.scope
  const runFork = Effect.runForkWith(yield* Effect.context<never>())
  // Nobody awaits this work, so a failure is only logged. The fiber belongs to the scope and ends
  // with it, not with the turn that began it.
  const background = (work: Effect.Effect<void, unknown>) =>
    void Fiber.runIn(
      runFork(Effect.catchCause(work, (cause) => Effect.logWarning('Work beside a turn failed.', cause))),
      scope,
    )

  const compaction = makeCompaction(needs)
  const toolCalls = makeToolCalls(needs, background)
  const named = new Set<string>()
  const turnNeeds = {
    ...needs,
    compaction,
    toolCalls,
    // Adds the running shells to the direct children that have an execution: two shells and one
    // active child out of three make 3. `runner` is declared further down, which works because
    // this is called only once a turn runs.
    jobs: (sessionID: string) =>
      shells.running(sessionID) + store.sessions.children(sessionID).filter(({ id }) => runner.active().has(id)).length,
    answered: (session: SessionInfo) => {
      if (session.title !== untitled || named.has(session.id)) return
      // Marked before the work begins, so that a second answer doesn't ask for another title while
      // the first request is under way, nor after it has failed.
      named.add(session.id)
      background(nameSession(needs, session))
    },
  }
  const runner = makeRunner({ events, store, fork: runFork, execute: (turn, open) => execute(turnNeeds, turn, open) })
  yield* Effect.addFinalizer(() => runner.stop)

  const compactNow = (session: SessionInfo) =>
    runner.upkeep(
      session.id,
      Effect.gen(function* () {
        // The refresh comes first, since `resolveModel` reads the catalogue. As every failure is
        // caught and logged below, a prompt that waits for this upkeep still gets its turn.
        yield* needs.catalogue.refresh()
        yield* compaction.run(session, yield* resolveModel(needs, session, 'primary'), 'at rest')
      }).pipe(Effect.catchCause((cause) => Effect.logWarning('A session could not be compacted.', cause))),
    )
  // The runner calls this before it starts a following turn. A compaction begun here is therefore
  // already registered as upkeep, and that turn waits for its end.
  runner.onIdle((sessionID, outcome) => {
    if (outcome === 'interrupted') compaction.asked.delete(sessionID)
    else if (compaction.asked.has(sessionID)) compactNow(known(sessionID))
    // Few subagents are spoken to again.
    if (store.sessions.get(sessionID)?.parentID !== undefined) store.transcript.releaseContext(sessionID)
  })

  const known = (sessionID: string): SessionInfo => {
    const session = store.sessions.get(sessionID)
    if (session) return session
    throw new EngineError({ code: 'not_found', message: `There is no session ${sessionID}.` })
  }

  const knownAgent = (id: string): string => {
    if (needs.agents.get(id)) return id
    throw new EngineError({ code: 'not_found', message: `Unknown agent ${id}.` })
  }

  /** Sessions that were stopped at rest: what they wait for doesn't begin them again. */
  const stopped = new Set<string>()

  // An interrupt at rest leaves no outcome in the transcript, so `stopped` remembers it; the last
  // outcome covers a turn that was interrupted. A session with a running execution never counts as
  // stopped.
  const isStopped = (sessionID: string) =>
    !runner.active().has(sessionID) &&
    (stopped.has(sessionID) || store.transcript.lastOutcome(sessionID) === 'interrupted')

  /** What a job has told meanwhile couldn't know how a turn had ended that was hidden then. */
  const goOnAfterPutBack = (sessionID: string) => {
    // As long as part of the revert is still staged, nothing moves. Afterwards a stopped session
    // only takes what waits into its transcript, while another one may start a turn for it.
    if (store.sessions.stagedRevert(sessionID)) return
    if (isStopped(sessionID)) joinWaiting(store, sessionID)
    else runner.goOn(sessionID)
  }

  /** Whoever reads a transcript sees the answer that is just arriving as far as the events have told of it. */
  const storeArrived = (sessionID: string) => runner.active().get(sessionID)?.turn.answer?.writer.flush()

  /** An operation on a session that must exist. */
  const on = <I extends { sessionID: string }, A>(run: (session: SessionInfo, i: I) => A) => {
    // The lookup is part of the effect, so it happens at each run and not when the operation is
    // built.
    return (i: I): Op<A> => storeOp(() => run(known(i.sessionID), i))
  }

  /** Files are led back in many steps. What is said meanwhile waits, or it would be hidden with what is taken back. */
  const reverting = Semaphore.makeUnsafe(1)

  /** On a session at rest: whoever works would go on changing files, and report to somebody who knows nothing of it. */
  const atRest = <I extends { sessionID: string }, A>(run: (i: I) => Promise<A>) => {
    // Only the work within is uninterruptible: a caller can give up while it waits for the permit,
    // but a revert that has begun runs to its end.
    return (i: I): Op<A> =>
      storePromise(async () => {
        const { id } = known(i.sessionID)
        const isAtWork = !runner.isIdle(id)
        // For the session itself an upkeep such as a compaction counts as work too; for the rest
        // of its family only executions do.
        if (isAtWork || store.sessions.family(id).some((member) => runner.active().has(member))) {
          const who = isAtWork ? 'The session' : 'A subagent'
          throw new EngineError({ code: 'unavailable', message: `${who} is running. Stop it to revert.` })
        }
        return run(i)
      }).pipe(Effect.uninterruptible, reverting.withPermit)
  }

  const create = (session: Pick<SessionInfo, 'location'> & Partial<SessionInfo>): SessionInfo => {
    const { directory } = session.location
    if (!isAbsolute(directory)) {
      throw new EngineError({ code: 'invalid', message: `A session needs an absolute folder, not "${directory}".` })
    }
    const now = Date.now()
    // The spread stands first so that the fields after it win: a title passed on as undefined
    // becomes `untitled`. An unknown agent throws here, before anything is stored.
    const created: SessionInfo = {
      ...session,
      id: newID('ses'),
      title: session.title ?? untitled,
      agent: knownAgent(session.agent ?? defaultAgent),
      metadata: session.metadata ?? {},
      time: { created: now, updated: now },
    }
    // Stored before the event goes out, so that a listener who looks the session up finds it.
    store.sessions.add(created)
    const { id: sessionID, parentID, title, agent, location } = created
    events.publish('session.created', { sessionID, parentID, title, agent, directory, location })
    return created
  }

  /** Does what makes final what was taken back. Nobody waits where there is nothing: the engine may be about to close. */
  const afterRevert = (sessionID: string, commit: Op<void>): Op<void> =>
    Effect.gen(function* () {
      // Looked up under the permit, so no other revert can change the answer before `commit` runs.
      // Files that couldn't be saved are logged and don't hold the commit up.
      if (store.sessions.stagedRevert(sessionID)) {
        const lost = yield* storePromise(() => saveFormers(needs, sessionID))
        if (lost.length > 0) yield* Effect.logError('What these files have held could not be kept.', lost)
      }
      yield* commit
    }).pipe(reverting.withPermit)

  // `makesFinal` is false for reports: a job that finishes must not settle a revert the user may
  // still undo. An unknown session fails at the first step, before a long message is prepared for
  // it.
  const admit = Effect.fnUntraced(function* (
    sessionID: string,
    waiting: WaitingMessage,
    insteadOf?: Replaced,
    makesFinal = true,
  ) {
    yield* storeOp(() => known(sessionID))
    yield* store.longMessages.prepare(waiting.message)
    const take = storeOp(() => {
      // `runner.admit` would commit the staged revert, so the report goes straight to the inbox
      // and starts nothing. It is looked at again after an undo or with the next prompt.
      if (!makesFinal && store.sessions.stagedRevert(sessionID)) return store.inbox.add(sessionID, waiting)
      // Somebody may have stopped it, or put its end back, since the report was written.
      const resume = waiting.resume && (makesFinal || !isStopped(sessionID))
      // For example, a report with `resume` true for a session whose last turn was interrupted is
      // stored with `resume` false and begins no turn. A prompt keeps its own value.
      runner.admit(sessionID, { ...waiting, resume }, insteadOf)
      // Comes after the runner has taken the message: if storing throws, the session stays
      // stopped.
      if (resume) stopped.delete(sessionID)
    })
    // `afterRevert` takes the permit itself. Taking it around both branches would make the first
    // wait forever for the one permit it already holds.
    yield* makesFinal ? afterRevert(sessionID, take) : reverting.withPermit(take)
    return { id: waiting.message.id }
  })

  const synthetic = (makesFinal: boolean): Sessions['synthetic'] => {
    return ({ sessionID, accepted, text, resume, metadata }) =>
      Effect.suspend(() => {
        // Made within the suspended effect, so each run gets a new id and time.
        const message = { type: 'synthetic', id: newID('msg'), text, metadata, time: { created: Date.now() } } as const
        return admit(sessionID, { message, resume }, { accepted }, makesFinal)
      })
  }

  return {
    list: (filter) => storeOp(() => ({ data: store.sessions.list(filter) })),
    get: on((session) => session),
    // Hands out only the start times; the runner's own entries also hold the turn and its fiber.
    active: () => Effect.sync(() => Object.fromEntries([...runner.active()].map(([id, { since }]) => [id, { since }]))),
    create: ({ location, title, metadata, agent, model }) =>
      storeOp(() => create({ location, title, metadata, agent, model })),
    createChild: ({ parentID, title, agent, model }) =>
      storeOp(() => create({ parentID, title, agent, model, location: known(parentID).location })),
    note: on(({ id, metadata: known }, { metadata }) => store.sessions.setMetadata(id, { ...known, ...metadata })),
    switchAgent: on(({ id }, { agent }) => store.sessions.setAgent(id, knownAgent(agent))),
    switchModel: on((session, { model }) => {
      if (!isDeepStrictEqual(session.model, model)) store.sessions.setModel(session.id, model)
    }),
    move: on((session, { location: { directory } }) => {
      if (directory === session.location.directory) return
      // Waits in the inbox without asking for an answer, and reaches the transcript with the next
      // turn or whenever waiting messages are joined to it. Moving to the same folder writes and
      // publishes nothing.
      const message = { type: 'location-switched', id: newID('msg'), directory, time: { created: Date.now() } } as const
      store.write(() => {
        store.sessions.setDirectory(session.id, directory)
        // Nothing is said by it: what was taken back can still be put back.
        store.inbox.add(session.id, { message, resume: false })
      })
      events.publish('session.moved', { sessionID: session.id, directory })
    }),
    context: Effect.fnUntraced(function* ({ sessionID, ...part }) {
      // Flushes the answer that is being written, so that the portions read below include it.
      yield* storeOp(() => storeArrived(known(sessionID).id))
      const portions = store.transcript.readInPortions(sessionID, part)
      const messages: EngineSessionMessage[] = []
      for (;;) {
        const { done, value } = yield* storeOp(() => portions.next())
        if (done) return messages
        // Lets other work in between two portions of a long transcript. One that fits in a single
        // portion returns without this pause, as the second `next` is already done.
        if (messages.length > 0) yield* Effect.yieldNow
        messages.push(...transcriptView(value))
      }
    }),
    prompt: ({ sessionID, accepted, replaces, text, files, resume = true }) =>
      Effect.suspend(() => {
        const message = { type: 'user', id: newID('msg'), text, files, time: { created: Date.now() } } as const
        return admit(sessionID, { message, resume }, { accepted, replaces })
      }),
    synthetic: synthetic(true),
    report: synthetic(false),
    // The empty operation is there for its lookup: an unknown session fails, where the runner
    // alone would take it for idle and return at once.
    wait: (i) => Effect.andThen(on(() => {})(i), runner.wait(i.sessionID)),
    // The mark is decided before the runner interrupts. Afterwards the turn would be gone, and its
    // session would pass for one that was stopped at rest.
    interrupt: (i) =>
      Effect.andThen(
        on(({ id }) => {
          // A turn that is stopped says so itself, and a prompt that waits behind it goes on.
          if (!runner.active().has(id)) stopped.add(id)
        })(i),
        runner.interrupt(i.sessionID),
      ),
    compact: (i) =>
      afterRevert(
        i.sessionID,
        on((session) => {
          commitRevert(store, session.id)
          // Noted even if the session is busy: the idle listener then compacts at the end of the
          // turn, unless that was interrupted, which drops the request.
          compaction.asked.add(session.id)
          if (runner.isIdle(session.id)) compactNow(session)
        })(i),
      ),
    fork: (i) =>
      Effect.gen(function* () {
        // Given metadata replaces the original's as a whole, whereas `note` merges. The flush lets
        // the fork include what a running answer has said so far.
        const session = yield* on((original, { metadata, before }: typeof i) => {
          storeArrived(original.id)
          return forkSession(store, metadata ? { ...original, metadata } : original, before)
        })(i)
        const { id: sessionID, title, agent, location } = session
        events.publish('session.created', { sessionID, title, agent, directory: location.directory, location })
        yield* hooks.run('fork', { sessionID, originalID: i.sessionID }, session.model?.providerID)
        return session
      }),
    revert: {
      stage: atRest(({ sessionID, ...revert }) => stageRevert(needs, sessionID, revert)),
      unclear: atRest(({ sessionID, except }) => revertUnclear({ events, store }, sessionID, except)),
      // The follow-up runs only after a successful undo and once the permit is free again. Its own
      // failure doesn't turn the undo into one.
      undo: (i) =>
        Effect.tap(atRest(({ sessionID }: typeof i) => undoRevert({ events, store }, sessionID))(i), () =>
          // Where a full disk doesn't take that, it waits for the next prompt.
          Effect.ignore(storeOp(() => goOnAfterPutBack(i.sessionID))),
        ),
    },
    isRunning: (sessionID) => runner.active().has(sessionID),
    isStopped,
    afterCall: toolCalls.afterCall,
    onIdle: runner.onIdle,
  }
})
