import { Cause, Effect, Exit, Fiber } from 'effect'
import type { EngineError } from '../contract/common.ts'
import type { EngineParts, Outcome } from '../parts.ts'
import { commitRevert } from '../revert/revert.ts'
import { storeOp } from '../store/database.ts'
import { endAnswer } from '../store/end-answer.ts'
import type { WaitingMessage } from '../store/inbox.ts'
import { endExecution, joinWaiting } from '../store/recovery.ts'
import type { EngineStore } from '../store/store.ts'
import type { Restore, Turn } from './turn.ts'

/** Sees to it that a session does one thing at a time. */
export interface Runner {
  /** Executions by session, with the time of their start. */
  readonly active: () => ReadonlyMap<string, { readonly since: number; readonly turn: Turn }>
  /** Stores the message. One that wants an answer starts an execution, or is taken up by the one that runs. */
  readonly admit: (sessionID: string, waiting: WaitingMessage, insteadOf?: Replaced) => void
  /** Starts an execution in an idle session if something waits there for an answer. */
  readonly goOn: (sessionID: string) => void
  /** Runs work that is no turn, such as a compaction, in an idle session. A prompt that comes meanwhile waits for its end. */
  readonly upkeep: <A, E>(sessionID: string, work: Effect.Effect<A, E>) => Fiber.Fiber<A, E | EngineError>
  readonly isIdle: (sessionID: string) => boolean
  readonly wait: (sessionID: string) => Effect.Effect<void>
  readonly interrupt: (sessionID: string) => Effect.Effect<void>
  readonly onIdle: (listener: (sessionID: string, outcome: Outcome) => void) => void
  /** Interrupts everything. Nothing starts any more. */
  readonly stop: Effect.Effect<void>
}

/** What goes when a message is stored. */
export interface Replaced {
  /** Id of the accepted prompt that it came from. */
  readonly accepted?: string
  /** Of a session at rest, this message and all later ones. */
  readonly replaces?: string
}

/** A hook or a tool that doesn't let go can't keep the program from quitting. */
const longestStopMs = 3000

export function makeRunner({
  events,
  store,
  execute,
  fork,
}: Pick<EngineParts, 'events'> & {
  store: EngineStore
  execute: (turn: Turn, restore: Restore) => Effect.Effect<void, unknown>
  fork: <A, E>(work: Effect.Effect<A, E>) => Fiber.Fiber<A, E>
}): Runner {
  const executions = new Map<string, { since: number; turn: Turn; fiber: Fiber.Fiber<void, unknown> }>()
  const upkeeps = new Map<string, Fiber.Fiber<unknown, unknown>>()
  /** Ends of turns that a full disk didn't take. The session does nothing else before they are stored. */
  const unstoredEnds = new Map<string, () => void>()
  const listeners: ((sessionID: string, outcome: Outcome) => void)[] = []
  let stopped = false

  const start = (sessionID: string) => {
    const turn: Turn = { sessionID }
    const before = upkeeps.get(sessionID)
    const fiber = fork(
      Effect.uninterruptibleMask(
        Effect.fnUntraced(function* (restore: Restore) {
          // Whoever started this goes on first.
          yield* Effect.yieldNow
          if (before) yield* Effect.exit(restore(Fiber.await(before)))
          yield* execute(turn, restore)
        }),
      ),
    )
    executions.set(sessionID, { since: Date.now(), turn, fiber })
    // Not within the fiber: a plugin that returns something else than an effect ends it without any finalizer.
    fiber.addObserver((exit) => end(turn, exit))
    events.publish('session.execution.started', { sessionID })
  }

  /** One synchronous stretch: nothing can come between the last look at the inbox and the session's rest. */
  const end = (turn: Turn, exit: Exit.Exit<void, unknown>) => {
    const { sessionID } = turn
    if (Exit.isFailure(exit) && Cause.hasDies(exit.cause)) fork(Effect.logError('A turn crashed.', exit.cause))
    let ending = endingOf(exit)
    let goesOn = false
    const storeEnd = () =>
      store.write(() => {
        if (turn.answer) closeAnswer(turn.answer, ending)
        if (!goesOn) joinWaiting(store, sessionID)
        endExecution(store, sessionID, ending)
        if (goesOn) store.sessions.setRunning(sessionID, true)
      })
    try {
      // Only a person makes a stopped agent go on.
      const { hasPrompt, wantsAnswer } = store.inbox
      goesOn = !stopped && (ending.outcome === 'interrupted' ? hasPrompt(sessionID) : wantsAnswer(sessionID))
      storeEnd()
    } catch (cause) {
      goesOn = false
      ending = failure({ message: `The end of the turn could not be stored: ${errorOf(cause).message}` })
      unstoredEnds.set(sessionID, () =>
        store.write(() => {
          if (turn.answer) store.transcript.saveWholeAnswer(turn.answer.record)
          storeEnd()
        }),
      )
    }
    executions.delete(sessionID)
    if (ending.outcome === 'failed') events.publish('session.execution.failed', { sessionID, error: ending.error })
    else events.publish(`session.execution.${ending.outcome}`, { sessionID })
    for (const listener of listeners) listener(sessionID, ending.outcome)
    if (goesOn) start(sessionID)
  }

  const closeAnswer = ({ record, writer }: NonNullable<Turn['answer']>, { error }: RunEnding) => {
    writer.flush()
    if (error) endAnswer(store, record, { finish: 'error', error, reason: error.message })
    else endAnswer(store, record, { finish: 'interrupted', reason: 'Interrupted.' })
  }

  const storeLastEnd = (sessionID: string) => {
    unstoredEnds.get(sessionID)?.()
    store.afterCommit(() => unstoredEnds.delete(sessionID))
  }

  const isIdle = (sessionID: string) => !executions.has(sessionID) && !upkeeps.has(sessionID)

  const wait = (sessionID: string): Effect.Effect<void> =>
    Effect.suspend(() => {
      const fiber = executions.get(sessionID)?.fiber ?? upkeeps.get(sessionID)
      return fiber ? Effect.andThen(Fiber.await(fiber), wait(sessionID)) : Effect.void
    })

  return {
    isIdle,
    wait,
    active: () => executions,
    admit(sessionID, waiting, { accepted, replaces } = {}) {
      storeLastEnd(sessionID)
      const starts = waiting.resume && !stopped && !executions.has(sessionID)
      store.write(() => {
        commitRevert(store, sessionID)
        if (accepted) store.accepted.take(accepted)
        if (replaces && isIdle(sessionID)) store.transcript.deleteFrom(sessionID, replaces)
        store.inbox.add(sessionID, waiting)
        if (starts) store.sessions.setRunning(sessionID, true)
        else if (isIdle(sessionID)) joinWaiting(store, sessionID)
      })
      if (starts) start(sessionID)
    },
    goOn(sessionID) {
      if (stopped || !isIdle(sessionID) || !store.inbox.wantsAnswer(sessionID)) return
      store.sessions.setRunning(sessionID, true)
      start(sessionID)
    },
    upkeep(sessionID, work) {
      const prepared = Effect.andThen(
        Effect.yieldNow,
        storeOp(() => storeLastEnd(sessionID)),
      )
      const fiber = fork(stopped ? Effect.interrupt : Effect.andThen(prepared, work))
      upkeeps.set(sessionID, fiber)
      fiber.addObserver(() => {
        upkeeps.delete(sessionID)
        // What can't join the transcript now does so in the next turn.
        if (isIdle(sessionID)) Effect.runSync(Effect.ignore(storeOp(() => joinWaiting(store, sessionID))))
      })
      return fiber
    },
    interrupt: Effect.fnUntraced(function* (sessionID) {
      // A full disk is no reason to go on.
      yield* Effect.ignore(storeOp(() => store.inbox.expectNoAnswer(sessionID)))
      const fibers = [executions.get(sessionID)?.fiber, upkeeps.get(sessionID)]
      yield* Fiber.interruptAll(fibers.filter((fiber) => fiber !== undefined))
    }),
    onIdle: (listener) => void listeners.push(listener),
    stop: Effect.gen(function* () {
      stopped = true
      const fibers = [...[...executions.values()].map(({ fiber }) => fiber), ...upkeeps.values()]
      yield* Effect.timeoutOption(Fiber.interruptAll(fibers), longestStopMs)
      for (const sessionID of unstoredEnds.keys()) yield* Effect.ignore(storeOp(() => storeLastEnd(sessionID)))
    }),
  }
}

type RunEnding =
  { readonly outcome: 'succeeded' | 'interrupted'; readonly error?: undefined } | ReturnType<typeof failure>

function endingOf(exit: Exit.Exit<void, unknown>): RunEnding {
  if (Exit.isSuccess(exit)) return { outcome: 'succeeded' }
  return Exit.hasInterrupts(exit) ? { outcome: 'interrupted' } : failure(errorOf(Cause.squash(exit.cause)))
}

const failure = (error: { message: string; status?: number }) => ({ outcome: 'failed' as const, error })

/** For people: every failure of a turn has a message, and a failed request its status. */
function errorOf(cause: unknown): { message: string; status?: number } {
  const { message, status } = cause as { message?: string; status?: number }
  return { message: message || 'The turn failed.', ...(status !== undefined && { status }) }
}
