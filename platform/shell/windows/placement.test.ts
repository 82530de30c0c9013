/*
 * Checks how often a `Placement` asks for a size that the desktop won't give. `openTile` plays the
 * browser's end of a real `Pipe`, notes each size asked for and answers with its own. The tests
 * share the `size` object with it, so changing a field there resizes the tile.
 */
import { PassThrough, Writable } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Pipe } from '../browser/pipe.ts'
import { Placement } from './placement.ts'

// `setImmediate` stays real, because `rest` needs it to let the streams deliver.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** A desktop that sets windows as tiles: whatever a window asks for, it gets its old size back. */
function openTile(size: { width: number; height: number }, isOnWayland = false) {
  const asked: string[] = []
  const answers = new PassThrough()
  const commands = new Writable({
    write(chunk, _, done) {
      // Each message ends in a zero byte, so the piece after the last one is empty and dropped.
      for (const text of String(chunk).split('\0').slice(0, -1)) {
        const { id, method, params } = JSON.parse(text)
        if (method === 'Browser.setWindowBounds') {
          asked.push(`${params.bounds.width} ${params.bounds.height}`)
          void placement.look() // its page hears of both sizes
        }
        const result = { windowId: 1, bounds: { left: 0, top: 0, ...size, windowState: 'normal' } }
        answers.write(`${JSON.stringify({ id, result })}\0`)
      }
      done()
    },
  })
  const placement = new Placement({ x: 0, y: 0, width: 1100, height: 780 }, { width: 680, height: 500 }, () => true)
  const { browser } = new Pipe(commands, answers)
  const rest = async () => {
    for (let turn = 0; turn < 100; turn++) {
      await vi.advanceTimersByTimeAsync(100)
      await new Promise(setImmediate)
    }
  }
  return { asked, placement, rest, opened: placement.attach(browser, isOnWayland) }
}

test('a tile that is too small comes to rest, and each new size is doubted once', async () => {
  const size = { width: 450, height: 860 }
  const { asked, opened, placement, rest } = openTile(size)
  await opened
  await rest()
  // Once from `attach`, once from `#settle`, which then finds 450 × 860 among the outgrown sizes
  // and gives in.
  expect(asked).toEqual(['1100 780', '1100 780'])
  expect(placement.bounds).toMatchObject(size)

  size.width = 300
  for (const _ of ['at first', 'again']) {
    void placement.look()
    await rest()
  }
  // The width 300 is raised to the minimum of 680, the height 860 stays. The second look finds 300
  // × 860 already known.
  expect(asked.slice(2)).toEqual(['680 860'])
  expect(placement.bounds).toMatchObject(size)
})

test('on Wayland the size of the desktop counts', async () => {
  const size = { width: 450, height: 860 }
  const { asked, opened, placement, rest } = openTile(size, true)
  await opened
  await rest()
  // `attach` sends no size there, and the goal counts as reached once the state matches.
  expect(asked).toEqual([])
  expect(placement.bounds).toMatchObject(size)
})
