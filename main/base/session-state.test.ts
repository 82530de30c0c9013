/*
 * Checks that two states made by `sessionState` are kept apart by session, and that
 * `forgetSessionState` empties one session in both.
 */
import { expect, test } from 'vitest'
import { forgetSessionState, sessionState } from './session-state.ts'

test('each session has a state of its own until it leaves memory', () => {
  const steps = sessionState((sessionId) => ({ sessionId, count: 0 }))
  const marks = sessionState(() => new Set<string>())
  steps.of('a').count = 2
  marks.of('a').add('seen')
  // `peek` makes nothing; only `of` does.
  expect(steps.peek('b')).toBeUndefined()
  expect(steps.of('b')).toEqual({ sessionId: 'b', count: 0 })
  forgetSessionState('a')
  expect([steps.peek('a'), marks.peek('a'), steps.peek('b')]).toEqual([
    undefined,
    undefined,
    { sessionId: 'b', count: 0 },
  ])
})
