/*
 * Checks conduits at three levels: the length and midpoint of different kinds of path, a conduit's
 * pulse and packet rate as the world is stepped, and a stream's slots when packets end, loop or
 * are replaced. Conduits and streams are spawned on the stage from the fixture, and the expected
 * numbers follow from the speeds, sizes and defaults in use.
 */
import { expect, test } from 'vitest'
import { INSTANCE } from '../../core/instanced-batch.ts'
import { rounded, stage } from '../stage.fixture.ts'
import { spawnConduit } from './conduit.ts'
import { spawnDataPacketStream } from './packet-stream.ts'
import { buildConduitPath, sampleConduitPath } from './path.ts'

// Each row ends with the corner count, the length, and the middle as a position followed by a
// direction. The route back to its start goes up 0.35 and down again, which makes 0.7.
test.each([
  ['a straight route', { kind: 'manhattan', to: [2, 0, 0], elevationY: 0 }, 2, 2, [1, 0, 0, 1, 0, 0]],
  ['one that rises first', { kind: 'manhattan', to: [2, 0, 0], elevationY: 1 }, 4, 4, [1, 1, 0, 1, 0, 0]],
  ['one back to its start', { kind: 'manhattan', to: [0, 0, 0] }, 3, 0.7, [0, 0.35, 0, 0, 1, 0]],
  ['no way at all', { kind: 'ground', to: [0, 0, 0], groundY: 0 }, 2, 0.00001, [0, 0, 0, 0, 0, 1]],
  ['an arc', { kind: 'bezier', to: [2, 0, 0] }, 0, 2.2, [1, 0.4125, 0, 1, 0, 0]],
] as const)('%s', (_, options, corners, length, middle) => {
  const path = buildConduitPath({ from: [0, 0, 0], ...options })
  expect([path.waypointCount, path.totalLength]).toEqual([corners, expect.closeTo(length, 1)])
  const sample = new Float32Array(6)
  sampleConduitPath(path, 0.5, sample)
  expect(rounded(sample)).toEqual(middle)
})

test('a conduit pulses and sends packets while something flows', () => {
  const { spawn, world } = stage()
  const ends = { from: [0, 0, 0], to: [4, 0, 0] } as const
  const conduit = spawn(spawnConduit({ ...ends, segments: 100, packetRate: 10, pulseSpeed: 1 }))
  const stream = conduit.packetStream!
  expect(conduit.strokeBatch.count).toBe(64)
  world.stepFrame(0.5)
  expect([stream.totalEmitted, stream.activeCount]).toEqual([5, 5])
  const brightest = () => {
    const { data, count } = conduit.strokeBatch
    const lights = Array.from({ length: count }, (_, i) => data[i * 20 + 12]!)
    return lights.indexOf(Math.max(...lights)) / count
  }
  expect(brightest()).toBeCloseTo(0.5, 1)
  conduit.setPulsePhase(-0.75)
  expect(brightest()).toBeCloseTo(0.25, 1)
  conduit.setState('error')
  world.stepFrame(0.5)
  expect(stream.totalEmitted).toBe(5)
  expect(spawn(spawnConduit(ends)).emitPacket()).toBe(-1)
})

test('packets follow their path to its end, or begin again', () => {
  const { spawn } = stage()
  const stream = spawn(spawnDataPacketStream({ capacity: 3, autoAnimate: false }))
  const pathIndex = stream.registerPath(
    buildConduitPath({ from: [0, 0, 0], to: [0, 0, 9], kind: 'manhattan', elevationY: 0 }),
  )
  const slots = [
    stream.emit({ pathIndex, initialT: 0.9 }),
    stream.emit({ pathIndex, initialT: 0.9, loop: true, shape: 'chevron', size: 1 }),
    stream.emit({ pathIndex: 7, speed: 0 }),
  ]
  // After a second at the default speed of 0.7, 0.9 becomes 1.6: the first packet ends and the
  // second wraps to 0.6. The third stays active but has no registered path, so it isn't drawn.
  expect(stream.step(1)).toBe(1)
  expect(slots.map((slot) => stream.isSlotActive(slot))).toEqual([false, true, true])
  expect(stream.getPacketProgress(1)).toBeCloseTo(0.6)
  const { data } = stream.instancedBatch
  expect(rounded([data[14]!, data[0]!, data[10]!, data[INSTANCE.entityId]!], 3)).toEqual([5.4, 0.72, 1.85, -1])
  stream.emit({ pathIndex })
  stream.emit({ pathIndex })
  // The two new packets took slots 0 and 1, so the chevron in slot 1 is gone. Slot −1 reads as
  // code 0, the diamond.
  expect([stream.writeHead, stream.totalEmitted, stream.getPacketShape(1), stream.getPacketShape(-1)]).toEqual([
    ...[2, 5, 'diamond', 'diamond'],
  ])
})
