/*
 * Checks how the batch rounds its sizes, counts its instances and reports changed floats, where
 * reading a range also clears it.
 */
import { expect, test } from 'vitest'
import { InstancedBatch } from './instanced-batch.ts'

test('tells which floats have changed, whole instances when they are new', () => {
  const batch = new InstancedBatch(1, { label: 'boxes', geometryHandleId: 1, capacity: 10.7, strideFloats: 16 })
  expect([batch.capacity, batch.strideFloats, batch.count]).toEqual([10, 24, 0])
  // Instance 4 is new, so all its 24 floats are reported, from 4 × 24 = 96, and the count becomes
  // 5.
  batch.setInstanceColor(4, 1, 0, 0)
  expect([batch.count, batch.consumeDirty()]).toEqual([5, { offsetFloats: 96, floatCount: 24 }])
  expect(batch.consumeDirty()).toBeNull()

  // Instance 1 begins at 24, which puts its colour at 40 and its intensity at 44.
  const changes: [() => void, number, number][] = [
    [() => batch.setInstanceColor(1, 1, 0, 0), 40, 4],
    [() => batch.setInstanceColor(1, 1, 0, 0, 1, 2), 40, 5],
    [() => batch.setInstanceState(1, 1, 4, -1), 44, 4],
    [() => batch.setInstanceTransform(1, 1, 2, 3), 24, 16],
  ]
  for (const [change, offsetFloats, floatCount] of changes) {
    change()
    expect(batch.consumeDirty()).toEqual({ offsetFloats, floatCount })
  }
  // With a capacity of 10 the last index is 9, so this call is ignored.
  batch.setInstanceColor(10, 1, 0, 0)
  expect([batch.count, batch.consumeDirty()]).toEqual([5, null])
})

test('a range of floats counts as the instances that it touches', () => {
  const batch = new InstancedBatch(1, { label: 'boxes', geometryHandleId: 1, capacity: 3 })
  batch.writeRange(new Float32Array(30).fill(7))
  expect(batch.count).toBe(2)
  // Only two of the 30 floats fit between 70 and the end at 72, yet they bring the third instance
  // into the count.
  batch.writeRange(new Float32Array(30).fill(8), 70)
  expect([batch.count, batch.data[69], batch.data[70], batch.data.length]).toEqual([3, 0, 8, 72])
})
