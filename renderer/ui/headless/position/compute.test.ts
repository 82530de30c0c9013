/*
 * Checks the placement arithmetic on made-up rectangles, so no page or browser is needed. `place`
 * turns a caller's props into settled options with the real builder, adds the surroundings and
 * returns the computed position; the tests vary one of these inputs and compare a part of the
 * result.
 */
import { expect, test } from 'vitest'
import { computeAnchoredPosition, type Surroundings } from './compute.ts'
import { type AnchoredPositionProps, buildPositionerArgs } from './placement.ts'

const window = { x: 0, y: 0, width: 1000, height: 600 }

/** A popup of 200 by 100 beside a button of 80 by 30, as a menu places it. */
function place(at: { x: number; y: number }, props: AnchoredPositionProps = {}, around: Partial<Surroundings> = {}) {
  // A `collisionAvoidance` in the props replaces this `avoid` as a whole: a case that passes one
  // without `fallbackAxisSide` gets the builder's `end`, not `none`.
  const defaults = { side: 'bottom', avoid: { fallbackAxisSide: 'none' }, triggerId: '', arrowId: '' } as const
  const surroundings: Surroundings = {
    anchor: { ...at, width: 80, height: 30 },
    popup: { width: 200, height: 100 },
    arrow: null,
    boundary: window,
    anchorClip: window,
    rtl: false,
    ...around,
  }
  return computeAnchoredPosition(surroundings, buildPositionerArgs(props, defaults).options)
}

const start = { align: 'start', sideOffset: 4 } as const
const anySide = { collisionAvoidance: { fallbackAxisSide: 'end' } } as const
/**
 * A button at y 45 has 45 pixels free above and below it here, too few for a popup 100 high.
 */
const low = { height: 120, y: 0, x: 0, width: 1000 }

// Expected are side, align, x and y. Centred on a button at x 920, the popup would span 860 to
// 1060; with the default padding of 5 it moves back to 1000 - 5 - 200 = 795.
test.each([
  ['below the button, in the middle', { x: 500, y: 100 }, {}, {}, 'bottom center 440 130'],
  ['lined up at its start', { x: 500, y: 100 }, start, {}, 'bottom start 500 134'],
  ['lined up where texts run from the right', { x: 500, y: 100 }, start, { rtl: true }, 'bottom start 380 134'],
  ['above, without room below', { x: 500, y: 550 }, start, {}, 'top start 500 446'],
  ['lined up at the other end, without room beside', { x: 900, y: 100 }, start, {}, 'bottom end 780 134'],
  ['moved along the edge when centred', { x: 920, y: 100 }, {}, {}, 'bottom center 795 130'],
  ['on the right, without room above and below', { x: 500, y: 45 }, anySide, { boundary: low }, 'right center 580 10'],
  ['on the left, when there is none at the right', { x: 900, y: 45 }, anySide, { boundary: low }, 'left center 700 10'],
  [
    'over the button, when it may not change sides',
    { x: 500, y: 550 },
    { ...start, sticky: true, collisionAvoidance: { side: 'shift' } },
    {},
    'bottom start 500 495',
  ],
  [
    'after the button, in the words of the caller',
    { x: 500, y: 100 },
    { side: 'inline-end' },
    { rtl: true },
    'inline-end center 300 65',
  ],
])('a popup appears %s', (_, at, props, around, expected) => {
  const { side, align, x, y } = place(at, props as AnchoredPositionProps, around)
  expect(`${side} ${align} ${x} ${y}`).toBe(expected)
})

test('the style sheet learns how much room there is and where the popup grows from', () => {
  const room = (found: ReturnType<typeof place>) => [found.availableWidth, found.availableHeight, found.transformOrigin]
  // From y 134 the popup can grow down to 595, which gives 461. Across, it may move, so the whole
  // width counts, less 5 at either side.
  expect(room(place({ x: 500, y: 100 }, start))).toEqual([990, 461, '0% -4px'])
  expect(room(place({ x: 900, y: 550 }, start))).toEqual([990, 541, '100% calc(100% + 4px)'])
  expect(room(place({ x: 500, y: 100 }, { side: 'right' }))).toEqual([415, 590, '0px 50px'])
})

test('an arrow keeps away from the corners, beside a tiny anchor by moving the popup', () => {
  const arrow = { arrow: { width: 10, height: 10 } }
  expect(place({ x: 500, y: 100 }, start, arrow).arrow).toEqual({ axis: 'x', position: 35, uncentered: false })
  // The anchor's centre at 503 asks for an arrow at -2, but 5 is the least, so the popup moves 7
  // to the left.
  const tiny = place({ x: 500, y: 100 }, start, { ...arrow, anchor: { x: 500, y: 100, width: 6, height: 6 } })
  expect([tiny.x, tiny.arrow]).toEqual([493, { axis: 'x', position: 5, uncentered: false }])
})

test('an anchor is hidden once nothing of it can be seen', () => {
  const anchorClip = { x: 0, y: 100, width: 1000, height: 100 }
  // The anchor is 30 high: at y 70 it ends where the clip begins, at 71 one pixel shows.
  expect([70, 71, 199, 200].map((y) => place({ x: 500, y }, {}, { anchorClip }).anchorHidden)).toEqual([
    true,
    false,
    false,
    true,
  ])
})
