/*
 * Checks the two ways to hear events: listeners, which are called within `emit`, and streams,
 * which take events from a buffer of limited size.
 */
import { setImmediate } from 'node:timers/promises'
import { Effect, Stream } from 'effect'
import { expect, test } from 'vitest'
import { TypedEventEmitter } from './typed-emitter.ts'

class Download extends TypedEventEmitter<{ progress: [bytes: number]; moved: [from: string, to: string] }> {}

test('calls the listeners that were there when the event came', () => {
  const download = new Download()
  const heard: string[] = []
  const last = (bytes: number) => heard.push(`last ${bytes}`)
  download.once('progress', (bytes) => heard.push(`once ${bytes}`))
  // Removes `last` while the first event is going round; `last` still hears that event, but not
  // the second.
  download.on('progress', () => download.off('progress', last))
  // Added twice but held once, hence a single 'last 1' below.
  download.on('progress', last).on('progress', last)

  expect(download.emit('progress', 1)).toBe(true)
  download.emit('progress', 2)
  expect(heard).toEqual(['once 1', 'last 1'])
  expect(download.emit('moved', 'a', 'b')).toBe(false)
})

test('a stream that falls behind goes on with the newest events', async () => {
  const download = new Download(2)
  const slow = download.allEventsStream.pipe(
    Stream.tap(() => Effect.sleep(20)),
    Stream.take(3),
    Stream.runCollect,
  )
  const seen = Effect.runPromise(slow)
  // Lets the stream subscribe first, since it gets no events from before.
  await setImmediate()
  download.emit('progress', 0)
  // Lets the stream take event 0 out of the buffer before the burst. The next four events then
  // meet two places, so 1 and 2 are dropped.
  await setImmediate()
  for (const bytes of [1, 2, 3]) download.emit('progress', bytes)
  download.emit('moved', 'a', 'b')
  expect(await seen).toEqual([
    { event: 'progress', payload: 0 },
    { event: 'progress', payload: 3 },
    { event: 'moved', payload: ['a', 'b'] },
  ])
})
