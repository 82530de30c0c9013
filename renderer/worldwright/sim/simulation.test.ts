/*
 * Checks the random numbers, the step clock and the movement against fixed results. The movement
 * tests feed each body into the next step over flat ground at height 0, so a result depends only
 * on the starting body, the input and the boxes.
 */
import { expect, it } from 'vitest'
import { FixedStepClock } from './fixed-step-clock.ts'
import { type BodyState, type Box, capsuleVsAabb, makeAabb, stepCharacter } from './movement.ts'
import { fnv1a64Hex, SeededRng } from './seed.ts'

const step = 1 / 30
const still = { moveX: 0, moveZ: 0, jump: false, yaw: 0 }
const standing: BodyState = { x: 0, y: 0, z: 0, vx: 0, vy: 0, vz: 0, yaw: 0, grounded: true }
const walk = (from: BodyState, steps: number, input: typeof still, boxes: readonly Box[] = []) =>
  Array.from({ length: steps }).reduce<BodyState>((body) => stepCharacter(body, input, step, () => 0, boxes), from)

it('gives every device the same random numbers', () => {
  expect([fnv1a64Hex('a'), fnv1a64Hex('foobar')]).toEqual(['af63dc4c8601ec8c', '85944171f73967e8'])
  const random = new SeededRng(1_234_567)
  expect([random.nextU64(), random.nextU64()]).toEqual([6457827717110365317n, 3203168211198807973n])

  const before = random.getState()
  expect(random.fork('rocks').nextU64()).toBe(random.fork('rocks').nextU64())
  // `int(3.2, 3.9)` rounds inward to low 4 and high 3, so it returns 4 without drawing; the
  // unchanged state also proves that the forks above took nothing.
  expect([random.int(3.2, 3.9), random.int(5, 5), random.getState()]).toEqual([4, 5, before])
  expect(new SeededRng(-1).nextU64()).toBe(new SeededRng(2n ** 64n - 1n).nextU64())
  expect(new SeededRng('7').nextU64()).not.toBe(new SeededRng(7).nextU64())
})

it('makes even steps of uneven time, and never more than it can catch up with', () => {
  const clock = new FixedStepClock({ hz: 30 })
  // One second would be 30 steps but gives 8, and the rest isn't carried over. The two 0.02 add up
  // to 0.04, enough for one step of 0.033.
  expect([0.1, 1, 0, Number.NaN, 0.02, 0.02].map((seconds) => clock.advance(seconds).ticks)).toEqual([3, 8, 0, 0, 0, 1])
  expect(clock.tick).toBe(12)
})

it('lets people stand, jump, step onto low edges and run into walls', () => {
  expect(walk(standing, 5, still)).toEqual(standing)

  let highest = 0
  let body = walk(standing, 1, { ...still, jump: true })
  for (; !body.grounded; body = walk(body, 1, still)) highest = Math.max(highest, body.y)
  expect(highest).toBeCloseTo(1.56, 5)

  // The box reaches from z -4 to -2 with its top at `height`. Twelve steps of 0.25 m end at -3, on
  // top of it, unless its face stops the body one radius (0.42) earlier.
  const edge = (height: number) => [makeAabb(0, height / 2, -3, 1, height / 2, 1, 'edge')]
  const forward = { ...still, moveZ: -1 }
  expect(walk(standing, 12, forward, edge(0.5))).toMatchObject({ y: 0.5, z: -3 })
  expect(walk(standing, 12, forward, edge(0.6))).toMatchObject({ y: 0, z: -2 + 0.42 })
  const diagonal = walk(standing, 1, { ...still, moveX: 1, moveZ: 1 })
  expect(Math.hypot(diagonal.vx, diagonal.vz)).toBeCloseTo(7.5, 4)
  expect(walk({ ...standing, y: 5, grounded: false }, 1, { ...still, moveX: 1 }).vx).toBeCloseTo(7.5 * 0.65, 5)
})

it('pushes a body out of a box by the first of the shortest ways', () => {
  const tower = makeAabb(0, 5, 0, 1, 5, 1, 'tower')
  const body = { x: 0, y: 2, z: 0, radius: 0.42, height: 1.75 }
  // All four sideways pushes measure 1 + 0.42, shorter than 3.75 down or 8 up; the tie goes to
  // negative x.
  expect(capsuleVsAabb(body, tower)).toMatchObject({ hit: true, pushX: -1.42, pushY: 0, pushZ: 0 })
})
