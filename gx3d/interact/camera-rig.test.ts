/*
 * Checks the spring and the camera rig by numbers that can be worked out by hand. Input changes
 * the rig's goal at once, so many tests read the `target…` values without a step; the flight test
 * steps until the rig has settled. Only one test binds a real camera entity.
 */
import { Effect, Scope } from 'effect'
import { expect, test } from 'vitest'
import { World } from '../core/world.ts'
import { type CameraBookmark, makeCameraRig, wrapAngle } from './camera-rig.ts'
import { springStep } from './spring.ts'

const bookmark = (id: string, theta: number): CameraBookmark => ({
  id,
  label: id,
  theta,
  phi: 1,
  radius: 10,
  target: [0, 0, 0],
})

test('a spring is as exact in one long step as in many short ones', () => {
  // The defaults act like stiffness 144 and damping 24: with w = 12 and w·t = 0.2, the value is
  // 1.2·e^−0.2 = 0.98248.
  expect(springStep(1, 0, 0, 1 / 60)).toEqual({
    value: expect.closeTo(0.98248, 5),
    velocity: expect.closeTo(-1.96495, 5),
  })
  // At stiffness 144 the critical damping is 24, so these springs swing past, just don't, and
  // creep.
  for (const damping of [4, 24, 60]) {
    let state = { value: 1, velocity: 3 }
    for (let i = 0; i < 10; i++) state = springStep(state.value, state.velocity, 0.5, 0.02, 144, damping)
    const { value, velocity } = springStep(1, 3, 0.5, 0.2, 144, damping)
    expect([state.value, state.velocity]).toEqual([expect.closeTo(value, 9), expect.closeTo(velocity, 9)])
  }
  expect(springStep(1, 2, 0, Number.NaN)).toEqual({ value: 1, velocity: 2 })
  expect(springStep(1, 0, 1, 1)).toEqual({ value: 1, velocity: 0 })
})

test('flies to a bookmark the short way round, and settles there', () => {
  const rig = makeCameraRig({ bookmarks: [bookmark('home', 0.1), bookmark('side', 6.2)] })
  expect(rig.flyTo('side', { durationMs: 400 })?.id).toBe('side')
  // 6.2 lies 6.1 ahead of 0.1, so the short way is 0.18 back, to about −0.08.
  expect(rig.getState()).toMatchObject({ isSettled: false, targetTheta: expect.closeTo(6.2 - 2 * Math.PI) })
  for (let i = 0; i < 90; i++) rig.step(1 / 60)
  expect(rig.getState()).toMatchObject({ isSettled: true, theta: expect.closeTo(6.2 - 2 * Math.PI, 3) })
  expect([rig.flyTo('nowhere'), rig.flyToIndex(2)]).toEqual([null, null])
  expect([wrapAngle(Math.PI * 1.5), wrapAngle(Math.PI)]).toEqual([expect.closeTo(-Math.PI / 2), -Math.PI])
})

test('who prefers less motion gets there at once, and so does the camera', () => {
  const world = World.make()
  const camera = Effect.runSync(Scope.provide(world.spawnScoped({ camera: {} }), Scope.makeUnsafe()))
  // Without `maxPhi`, π/2 would be cut to 0.49π and the eye would stand above the target's height.
  const rig = makeCameraRig({ prefersReducedMotion: true, theta: 0, phi: Math.PI / 2, maxPhi: 3, radius: 10 })
  rig.bindCamera(world, camera.id)
  // No `step` follows: the jump itself has to reach the bound camera. NaN counts as no turn.
  rig.orbitBy(Math.PI / 2, Number.NaN)
  expect(camera.getPosition()).toEqual([expect.closeTo(10), expect.closeTo(0.8), expect.closeTo(0)])
})

test('circles until somebody takes over, and again after a reset', () => {
  const rig = makeCameraRig({ idleOrbitRadPerSec: 1 })
  const turned = () => {
    const before = rig.getState().targetTheta
    // Compares goals, since the angle itself lags behind on its spring.
    return rig.step(0.5).targetTheta - before
  }
  expect(turned()).toBeCloseTo(0.5)
  rig.pauseIdleOrbit()
  expect(turned()).toBe(0)
  rig.reset({ instant: true })
  expect(turned()).toBeCloseTo(0.5)
})

test('a pan by the picture’s height moves the view by all that it shows', () => {
  const rig = makeCameraRig({ theta: 0, phi: Math.PI / 2, maxPhi: 3, radius: 10, target: [0, 0, 0], fovYDegrees: 90 })
  // At 90° and a distance of 10 the view is 20 units high, so 300 of 300 pixels are 20 units and
  // 30 pixels are 2.
  rig.panByScreenDelta(0, 300, 400, 300)
  expect(rig.getState().targetFocus).toEqual([0, expect.closeTo(20), expect.closeTo(0)])
  rig.panByScreenDelta(-30, -300, 400, 300)
  expect(rig.getState().targetFocus).toEqual([expect.closeTo(2), expect.closeTo(0), expect.closeTo(0)])
})

test('zooming draws what is under the pointer nearer', () => {
  const rig = makeCameraRig({ theta: 0, radius: 10, target: [0, 0, 0] })
  rig.zoomByFactor(0.5)
  expect(rig.getState()).toMatchObject({ targetRadius: 5, targetFocus: [0, 0, 0] })
  rig.zoomByFactor(0.5, 1, 0, 2)
  expect(rig.getState().targetFocus[0]).toBeGreaterThan(0)
  // The factor is cut to 5, so 2.5 becomes 12.5 and not 25.
  rig.zoomByFactor(10)
  expect(rig.getState().targetRadius).toBe(12.5)
})

test('limits that contradict each other are mended', () => {
  expect(makeCameraRig({ phi: 3.2 }).getState().phi).toBe(0.49 * Math.PI)
  // `minPhi` is cut to 0.49π, and `maxPhi` is raised to stay 0.01 above it.
  expect(makeCameraRig({ minPhi: 2, phi: 9 }).getState().phi).toBeCloseTo(0.49 * Math.PI + 0.01)
})
