/*
 * Checks that the event reader keeps its state across pieces and gives up on an endless line.
 */
import { expect, test } from 'vitest'
import { eventReader } from './sse.ts'

test('events are read the same wherever the stream is cut', () => {
  const stream =
    ': ready\r\n\r\nevent: message\ndata: {"a":1}\r\n\r\ndata:first\ndata:  second\nid: 7\n\ndata\n\n\ndata: cut off\n'
  for (let cut = 0; cut <= stream.length; cut++) {
    const events: string[] = []
    const read = eventReader((data) => events.push(data))
    read(stream.slice(0, cut))
    read(stream.slice(cut))
    expect(events).toEqual(['{"a":1}', 'first\n second'])
  }
})

test('a line without an end is no event', () => {
  const read = eventReader(() => {})
  // Each piece has 1,000,006 characters, so the second one passes the limit of 2,000,000 and ends
  // the loop.
  const piece = `data: ${'x'.repeat(1_000_000)}`
  const readOn = () => {
    for (;;) read(piece)
  }
  expect(readOn).toThrow("can't be read")
})
