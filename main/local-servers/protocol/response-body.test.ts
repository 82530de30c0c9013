/*
 * Checks that text runs through the filters in the order they were added and that each filter's
 * `stop` comes exactly once, however reading ends. The responses are built from streams made here,
 * so each test decides where bytes are cut and whether more ever come.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { filterText } from './response-body.ts'

/**
 * Five bytes for three characters: ü and ß take two each, so pieces of one byte cut both.
 */
const bytes = new TextEncoder().encode('süß')
const inPieces = () =>
  new Response(ReadableStream.from(Array.from(bytes, (_, index) => bytes.subarray(index, index + 1))))

test('a text goes through one filter after the other, in whole characters', async () => {
  const seen: string[] = []
  const louder = filterText(inPieces(), { take: (text) => text.toUpperCase(), end: () => '!' })
  const watched = filterText(louder, {
    take(text) {
      seen.push(text)
      return text
    },
  })
  expect(await watched.text()).toBe('SÜSS!')
  expect(seen.join('')).toBe('SÜSS!')
})

async function leaveWhileReading({ body }: Response) {
  const reader = body!.getReader()
  const next = reader.read()
  // Lets the filtered body ask its source first, so the cancel meets a read that is still pending.
  await settled()
  await reader.cancel()
  await next
}

test.each([
  ['read', inPieces(), (response: Response) => response.text()],
  ['left', inPieces(), (response: Response) => response.body!.cancel()],
  ['left while more is awaited', new Response(new ReadableStream()), leaveWhileReading],
])('every filter hears once that its text is %s', async (_, response, leave) => {
  const [first, second] = [vi.fn(), vi.fn()]
  await leave(filterText(filterText(response, { stop: first }), { stop: second }))
  await settled()
  expect(first).toHaveBeenCalledOnce()
  expect(second).toHaveBeenCalledOnce()
})

test('a stream without a line end is given up before it fills the memory', async () => {
  let pieces = 0
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      pieces += 1
      controller.enqueue(new Uint8Array(100_000).fill(120))
    },
  })
  const response = new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  await expect(filterText(response, { take: () => '' }).text()).rejects.toThrow('a line without an end')
  // Twenty pieces make exactly the 2,000,000 characters allowed, and the next one goes over. The
  // rest is leeway for what the stream fetches ahead.
  expect(pieces).toBeLessThan(30)
})
