/*
 * Checks when queries read, what they share and what their watchers hear, on a clock that moves
 * only when a test advances it. One query waits for answers that the test gives by hand, the other
 * streams from a queue. Each test opens its own page, so no results carry over, and `follow`
 * collects the states that a watcher is told.
 */
import { Deferred, Effect, Layer, Queue, Stream } from 'effect'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openPage } from './page.ts'
import { type QueryState, type QueryUse, query, queryTag, watch } from './query.ts'

const Teams = queryTag('teams')
const TeamsQuery = query<{ refresh: number }, string, string>('vantrel/TeamsQuery', { staleMs: 1000, tags: [Teams] })
/**
 * Without `staleMs` a result is old at once, so a new watcher is spared a read only while the
 * stream still runs.
 */
const LogQuery = query<{}, string>('vantrel/LogQuery', { idleMs: 1000 })

/**
 * One for each read of the teams, so its length counts the reads.
 */
let answers: Array<Deferred.Deferred<string, string>> = []
const log = Effect.runSync(Queue.unbounded<string>())
/**
 * Streams running now: up at the start, down at the end, also when interrupted.
 */
let logRuns = 0

const open = () =>
  openPage(
    Layer.merge(
      TeamsQuery.layer(() => {
        const answer = Deferred.makeUnsafe<string, string>()
        answers.push(answer)
        return Deferred.await(answer)
      }),
      LogQuery.layer(() =>
        Stream.fromQueue(log).pipe(
          Stream.onStart(Effect.sync(() => logRuns++)),
          Stream.ensuring(Effect.sync(() => logRuns--)),
        ),
      ),
    ),
  )
let opened: ReturnType<typeof open>

beforeEach(() => {
  vi.useFakeTimers()
  answers = []
  opened = open()
})
afterEach(async () => {
  // Comes first, because under the fake clock a timer that closing might wait for would not fire.
  vi.useRealTimers()
  await opened.close()
})

/** What a component would hear, the newest last; `stop` is what happens when it goes. */
function follow<Value, Failure>(use: QueryUse<Value, Failure>) {
  const heard: Array<QueryState<Value, Failure>> = []
  const started = watch(use).start((state) => heard.push(state as QueryState<Value, Failure>))
  if (!Effect.isEffect(started)) throw new Error('A query is watched by an effect.')
  const fiber = opened.page.run('The watcher', started)
  return { heard, stop: () => fiber.interruptUnsafe() }
}
/**
 * Lets waiting promises and timers that are due run, without moving the clock.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)
const answer = async (effect: (deferred: Deferred.Deferred<string, string>) => Effect.Effect<boolean>) => {
  // Only the newest read is answered; an older one has to be kept by the test.
  Effect.runSync(effect(answers.at(-1)!))
  await settle()
}

test('watchers with equal arguments share one read, and its result as long as it is fresh', async () => {
  const first = follow(TeamsQuery({ refresh: 0 }))
  const second = follow(TeamsQuery({ refresh: 0 }))
  await answer(Deferred.succeed('a'))
  const loading = { value: undefined, failure: null, loading: true }
  const read = { value: 'a', failure: null, loading: false }
  expect([first.heard, second.heard]).toEqual([
    [loading, read],
    [loading, read],
  ])
  expect(follow(TeamsQuery({ refresh: 0 })).heard).toEqual([read])
  expect(answers).toHaveLength(1)
  // A result is fresh for less than `staleMs`, so at exactly 1000 the next watcher reads again,
  // and sees the old value meanwhile.
  await vi.advanceTimersByTimeAsync(1000)
  expect(follow(TeamsQuery({ refresh: 0 })).heard).toEqual([{ ...read, loading: true }])
  // Other arguments have an entry of their own, which has no value yet.
  expect(follow(TeamsQuery({ refresh: 1 })).heard).toEqual([loading])
})

test('a failed read keeps the last value, and the next watcher reads again', async () => {
  const { heard } = follow(TeamsQuery({ refresh: 0 }))
  await answer(Deferred.succeed('a'))
  opened.page.invalidate([Teams])
  await answer(Deferred.fail('offline'))
  expect(heard.at(-1)).toEqual({ value: 'a', failure: 'offline', loading: false })
  // The failure ended the freshness, so this starts a read, whose `b` the first watcher hears too.
  follow(TeamsQuery({ refresh: 0 }))
  await answer(Deferred.succeed('b'))
  expect(heard.at(-1)).toEqual({ value: 'b', failure: null, loading: false })
})

test('invalidating replaces a read that is going on, and what nobody watches is read when it is next watched', async () => {
  const { heard, stop } = follow(TeamsQuery({ refresh: 0 }))
  const [outdated] = answers
  opened.page.invalidate([queryTag('other')])
  expect(answers).toHaveLength(1)
  opened.page.invalidate([Teams])
  Effect.runSync(Deferred.succeed(outdated!, 'old'))
  await answer(Deferred.succeed('new'))
  // The invalidation itself adds no state, as `loading` was already true, and `old` goes unheard.
  expect(heard.map(({ value }) => value)).toEqual([undefined, 'new'])
  stop()
  opened.page.invalidate([Teams])
  // Nobody watches, so the result is only marked as old. The next watcher starts the third read,
  // though 1000 ms haven't passed.
  expect(answers).toHaveLength(2)
  expect(follow(TeamsQuery({ refresh: 0 })).heard).toEqual([{ value: 'new', failure: null, loading: true }])
})

test('a stream runs while it is watched and for a while afterwards', async () => {
  const first = follow(LogQuery())
  Effect.runSync(Queue.offerAll(log, ['one', 'two']))
  await settle()
  expect(first.heard.map(({ value }) => value)).toEqual([undefined, 'one', 'two'])
  first.stop()
  // Less than the 1000 of `idleMs`, so the second watcher stops the countdown and joins the
  // running stream. A new read would have shown `loading` first.
  await vi.advanceTimersByTimeAsync(900)
  const second = follow(LogQuery())
  await vi.advanceTimersByTimeAsync(2000)
  expect([second.heard, logRuns]).toEqual([[{ value: 'two', failure: null, loading: false }], 1])
  second.stop()
  await vi.advanceTimersByTimeAsync(1000)
  expect(logRuns).toBe(0)
})
