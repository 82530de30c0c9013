/*
 * Holds one subscriber back while thousands of text pieces are published, then checks that the
 * text is whole and the number of events is small.
 */
import { Effect, Fiber, Stream } from 'effect'
import { expect, test } from 'vitest'
import { makeEvents } from './bus.ts'

test('a slow subscriber misses nothing, but gets pieces of a text joined', async () => {
  const events = makeEvents()
  const started = Promise.withResolvers<void>()
  const released = Promise.withResolvers<void>()
  const seen: string[] = []
  let text = ''
  const slow = Effect.runFork(
    Stream.runForEach(events.subscribe(), ({ type, data }) =>
      Effect.promise(async () => {
        if (type === 'server.connected') started.resolve()
        await released.promise
        seen.push(type)
        if (type === 'session.text.delta') text += data.delta
      }),
    ),
  )
  // Until the first event has been taken, it would sit in the queue and count towards the pieces
  // that wait.
  await started.promise
  for (let number = 0; number < 5000; number++) {
    events.publish('session.text.delta', { sessionID: 's', messageID: number < 4000 ? 'a' : 'b', delta: `${number} ` })
  }
  events.publish('session.execution.succeeded', { sessionID: 's' })
  released.resolve()
  events.close()
  await Effect.runPromise(Fiber.join(slow))

  expect(text).toBe(Array.from({ length: 5000 }, (_, number) => `${number} `).join(''))
  // The connected event, 1000 pieces of message a whose last has taken in pieces 1000 to 3999, one
  // joined piece of b, and the end.
  expect(seen).toHaveLength(1 + 1000 + 1 + 1)
  expect(seen.at(-1)).toBe('session.execution.succeeded')
})
