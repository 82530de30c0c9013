import { Cause, Effect, Exit, Fiber } from 'effect'
import type { EngineParts, Outcome } from '../parts.ts'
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
  readonly admit: (sessionID: string, waiting: WaitingMessage) => void
  /** Runs work that is no turn, such as a compaction, in an idle session. A prompt that comes meanwhile waits for its end. */
  readonly upkeep: <A, E>(sessionID: string, work: Effect.Effect<A, E>) => Fiber.Fiber<A, E>
  readonly isIdle: (sessionID: string) => boolean
  readonly wait: (sessionID: string) => Effect.Effect<void>
  readonly interrupt: (sessionID: string) => Effect.Effect<void>
  readonly onIdle: (listener: (sessionID: string, outcome: Outcome) => void) => void
  /** Interrupts everything. Nothing starts any more. */
  readonly stop: Effect.Effect<void>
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
    let outcome: Outcome = Exit.isSuccess(exit) ? 'succeeded' : Exit.hasInterrupts(exit) ? 'interrupted' : 'failed'
    let error = Exit.isFailure(exit) ? errorOf(exit.cause) : { message: '' }
    let goesOn = false
    try {
      goesOn = !stopped && store.inbox.wantsAnswer(sessionID)
      store.write(() => {
        if (turn.answer) closeAnswer(turn.answer, outcome, error.message)
        if (!goesOn) joinWaiting(store, sessionID)
        endExecution(store, sessionID, outcome)
        if (goesOn) store.sessions.setRunning(sessionID, true)
      })
    } catch (cause) {
      // The next start of the engine repairs what is on disk. Here the session must not stay busy for ever.
      goesOn = false
      outcome = 'failed'
      error = { message: `The end of the turn could not be stored: ${errorOf(Cause.die(cause)).message}` }
    }
    executions.delete(sessionID)
    if (outcome === 'failed') events.publish('session.execution.failed', { sessionID, error })
    else events.publish(`session.execution.${outcome}`, { sessionID })
    for (const listener of listeners) listener(sessionID, outcome)
    if (goesOn) start(sessionID)
  }

  const closeAnswer = ({ record, writer }: NonNullable<Turn['answer']>, outcome: Outcome, message: string) => {
    writer.flush()
    if (outcome === 'interrupted') endAnswer(store, record, { finish: 'interrupted', reason: 'Interrupted.' })
    else endAnswer(store, record, { finish: 'error', error: { message }, reason: message })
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
    admit(sessionID, waiting) {
      const starts = waiting.resume && !executions.has(sessionID)
      store.write(() => {
        store.inbox.add(sessionID, waiting)
        if (starts) store.sessions.setRunning(sessionID, true)
        else if (isIdle(sessionID)) joinWaiting(store, sessionID)
      })
      if (starts) start(sessionID)
    },
    upkeep(sessionID, work) {
      const fiber = fork(stopped ? Effect.interrupt : Effect.andThen(Effect.yieldNow, work))
      upkeeps.set(sessionID, fiber)
      fiber.addObserver(() => {
        upkeeps.delete(sessionID)
        if (isIdle(sessionID)) joinWaiting(store, sessionID)
      })
      return fiber
    },
    interrupt: (sessionID) =>
      Effect.suspend(() => {
        store.inbox.expectNoAnswer(sessionID)
        const fibers = [executions.get(sessionID)?.fiber, upkeeps.get(sessionID)]
        return Fiber.interruptAll(fibers.filter((fiber) => fiber !== undefined))
      }),
    onIdle: (listener) => void listeners.push(listener),
    stop: Effect.suspend(() => {
      stopped = true
      const fibers = [...[...executions.values()].map(({ fiber }) => fiber), ...upkeeps.values()]
      return Effect.asVoid(Effect.timeoutOption(Fiber.interruptAll(fibers), longestStopMs))
    }),
  }
}

/** For people: every failure of a turn has a message, and a failed request its status. */
function errorOf(cause: Cause.Cause<unknown>): { message: string; status?: number } {
  const { message, status } = Cause.squash(cause) as { message?: string; status?: number }
  return { message: message || 'The turn failed.', ...(status !== undefined && { status }) }
}
