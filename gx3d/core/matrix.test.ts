/*
 * Checks the matrix functions by the points they move or project, and the camera where its
 * direction is vertical or has no length.
 */
import { expect, test } from 'vitest'
import {
  mat4FromTrs,
  mat4Identity,
  mat4LookAt,
  mat4MultiplyInto,
  mat4Perspective,
  mat4TransformPoint,
  projectToScreen,
} from './matrix.ts'

test('turns about X first, then Y, then Z, after scaling and before moving', () => {
  const m = mat4Identity()
  const out = new Float32Array(3)
  const quarter = Math.PI / 2
  mat4FromTrs(m, 0, 10, 0, 0, quarter, quarter, 0, 1, 2, 1)
  mat4TransformPoint(out, 0, m, 0, 0, 1, 0)
  // Scaled to (0, 2, 0), turned about X to (0, 0, 2) and about Y to (2, 0, 0).
  expect([...out].map((value) => Math.round(value * 1e5) / 1e5)).toEqual([12, 0, 0])
})

test('a camera shows its target in the middle, and nothing that lies behind it', () => {
  const view = mat4LookAt(mat4Identity(), [3, 2, 5], [0, 1, 0])
  const viewProj = mat4Perspective(mat4Identity(), 1, 2, 0.1, 100)
  // `viewProj` is both factor and result, which works because the function reads the whole first
  // factor before it writes.
  mat4MultiplyInto(viewProj, 0, viewProj, 0, view, 0)

  const target = projectToScreen([0, 1, 0], viewProj, 400, 200)
  expect(target).toMatchObject({ x: expect.closeTo(200, 2), y: expect.closeTo(100, 2), visible: true })
  // Screen y grows downwards, so the higher point has the smaller y.
  expect(projectToScreen([0, 1.5, 0], viewProj, 400, 200).y).toBeLessThan(100)
  const behind = { x: 0, y: 0, ndcZ: -1, inFront: false, visible: false }
  // The eye itself has a clip w of about 0; the next point, as far behind the eye as the target is
  // in front, has a negative one.
  expect(projectToScreen([3, 2, 5], viewProj, 400, 200)).toMatchObject(behind)
  expect(projectToScreen([6, 3, 10], viewProj, 400, 200)).toMatchObject(behind)
})

test('a camera that looks straight down still has a right', () => {
  // The view is parallel to "up" here, so the world's X is taken as right and the picture's top
  // points to −Z.
  expect([...mat4LookAt(mat4Identity(), [0, 5, 0], [0, 0, 0])].slice(0, 12)).toEqual([
    1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0,
  ])
  expect(mat4LookAt(new Float32Array(16), [1, 1, 1], [1, 1, 1])).toEqual(mat4Identity())
})
