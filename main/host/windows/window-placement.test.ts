/*
 * Checks that a window which closes while minimised or in full screen is saved with the maximised
 * state it had before, using an emitter and a few methods in place of a real window.
 */
import { expect, test } from 'vitest'
import { Events } from '#platform/shell/emitter.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { trackWindowState } from './window-placement.ts'

test.for([
  ['maximized', 'closed', true],
  ['maximized', 'minimized', true],
  ['maximized', 'full screen', true],
  ['normal', 'full screen', false],
] as const)('a window that was %s and then %s opens maximised: %s', ([before, after, expected]) => {
  const events = new Events<{ moved: []; resized: []; closed: [] }>()
  let state: string = before
  const window = {
    on: events.on.bind(events),
    normalBounds: () => ({ x: 1, y: 2, width: 800, height: 600 }),
    isMinimized: () => state === 'minimized',
    isMaximized: () => state === 'maximized',
    isFullScreen: () => state === 'full screen',
  } as unknown as ShellWindow
  let saved: unknown
  // Tracking looks at the window right away, which is how it learns the state before.
  trackWindowState(window, (placement) => {
    saved = placement
  })
  if (after !== 'closed') {
    state = after
    events.emit('resized')
  }
  // Closing saves at once, so the test needn't wait for the 250 ms timer.
  events.emit('closed')
  expect(saved).toEqual({ x: 1, y: 2, width: 800, height: 600, isMaximized: expected })
})
