/*
 * Tests the parts that keep a shared world smooth over a network: the tick that moves players, the
 * prediction of one's own player, the drawing of others and pieces shown ahead of the server's
 * answer. The tests share one world and its player `ada`, and make changed copies instead of
 * writing to them. Movement is driven by frames that push fully along x, so results can be checked
 * by hand.
 */
import { expect, it } from 'vitest'
import { createWorldState, seatedPlayer } from '../world/create-world.ts'
import type { PlayerState, WorldState } from '../world/model.ts'
import type { SimInputFrame } from './movement.ts'
import { OptimisticPieceTracker } from './optimistic-pieces.ts'
import { PlayerPredictor } from './player-predictor.ts'
import { RemoteInterpolator } from './remote-interpolator.ts'
import { stepWorldTick } from './world-tick.ts'

/**
 * At the usual 7.5 metres a second, one such step on the ground is 0.25 metres.
 */
const dt = 1 / 30
const world = createWorldState({
  worldId: 'w',
  name: 'Test',
  seed: 'MARS-42',
  ownerActorId: 'ada',
  ownerName: 'Ada',
  inviteCode: 'CODE',
})
const ada = world.players.get('ada')!
const frame = (seq: number, actorId = 'ada'): SimInputFrame => ({
  tick: seq,
  actorId,
  seq,
  moveX: 1,
  moveZ: 0,
  jump: false,
  yaw: 0,
  pitch: 0,
})

it('moves everybody by their frames, in the order in which they were made', () => {
  // Bob is away and hangs at height 5. Were he moved at all, he would fall, so he must come out
  // unchanged.
  const gone = { ...seatedPlayer(world, { actorId: 'bob', displayName: 'Bob' }), connected: false, y: 5 }
  const both: WorldState = { ...world, players: new Map([...world.players, ['bob', gone]]) }
  // Ada's frames arrive in reverse, and both count: two steps of 0.25 make 0.5, and the last
  // number is 7. The frame of an unknown actor must not add a player.
  const next = stepWorldTick(both, 7, dt, [frame(7), frame(6), frame(1, 'nobody')])
  expect(next.players.get('ada')).toMatchObject({ x: 0.5, lastProcessedSeq: 7 })
  expect([next.tick, next.players.get('bob'), next.players.size]).toEqual([7, gone, 2])

  const lowGravity = { ...both, manifest: { ...both.manifest, modPackId: 'low-grav-mars' } }
  // This pack makes players faster too: 0.34 metres in a step instead of 0.25.
  expect(stepWorldTick(lowGravity, 1, dt, [frame(1)]).players.get('ada')?.x).toBeCloseTo(0.34, 5)
})

it('predicts steps, plays unanswered ones again and lets a correction fade', () => {
  const predictor = new PlayerPredictor()
  predictor.reset(ada)
  let server = ada
  for (let seq = 1; seq <= 10; seq++) {
    predictor.predictInput(world, ada, frame(seq), dt)
    // Stands in for a server that has handled frames 1 to 6, which leaves 7 to 10 to be played
    // again.
    if (seq === 6) server = predictor.getPredictedState() ?? ada
  }
  const predicted = predictor.getPredictedState()
  expect(predictor.reconcile(world, server)).toMatchObject({ state: predicted, correctionDistance: 0, ackedSeq: 6 })

  // The server now disagrees by 0.3 metres. The state takes that over at once, while the visible
  // place stays where it was, held by an offset of -0.3. After a quarter of a second about 3% of
  // it is left, some 9 millimetres. A far larger gap is not faded: the player snaps and the offset
  // is zero.
  const pushed = { ...server, x: server.x + 0.3 }
  expect(predictor.reconcile(world, pushed, 3)).toMatchObject({ replayedInputs: 4, ackedSeq: 6, snapped: false })
  expect(predictor.getVisualState()?.x).toBeCloseTo(predicted?.x ?? 0, 5)
  predictor.decayError(0.25)
  expect(predictor.getErrorOffset().x).toBeCloseTo(-0.3 * 0.03, 3)
  expect(predictor.reconcile(world, { ...server, x: 9 })).toMatchObject({ snapped: true })
  expect(predictor.getErrorOffset().x).toBe(0)

  // Two hundred more frames without an answer: the waiting list stops at 128.
  for (let seq = 11; seq < 211; seq++) predictor.predictInput(world, ada, frame(seq), dt)
  expect(predictor.getPendingCount()).toBe(128)
})

it('draws others between their last states, and a little beyond', () => {
  const at = (x: number, more: Partial<PlayerState> = {}): PlayerState => ({ ...ada, x, ...more })
  const sampled = (states: [number, PlayerState][], now: number) => {
    const remote = new RemoteInterpolator()
    for (const [time, player] of states) remote.pushSnapshot(player, time, 0)
    return remote.sample('ada', now)
  }
  const walking: [number, PlayerState][] = [
    [0, at(0, { vx: 10, yaw: 3.1 })],
    [100, at(1, { vx: 10, yaw: -3.1 })],
  ]
  // Others are drawn 100 ms late, so at 150 the moment shown is 50, halfway between the states.
  // The yaw has to pass through half a turn; a plain average of 3.1 and -3.1 would be 0.
  expect(sampled(walking, 150)?.x).toBeCloseTo(0.5)
  expect(Math.abs(sampled(walking, 150)?.yaw ?? 0)).toBeCloseTo(Math.PI)
  // The moment shown is 400, which is 300 ms past the last state, but the walk is continued for
  // 200 ms at most.
  expect(sampled(walking, 500)?.x).toBeCloseTo(1 + 10 * 0.2)
  // A second state for time 100 replaces the first, and one older than the rest changes nothing.
  expect(sampled([...walking, [100, at(7)], [-5, at(99)]], 200)?.x).toBe(7)
  // Without speeds, the way between the last two states tells; when they lie too far apart, nothing does.
  const silent = (gap: number) => sampled([[0, at(0)], [gap, at(0.5)]], gap + 200)?.x // biome-ignore format: one case
  expect(silent(50)).toBeCloseTo(0.5 + 10 * 0.1)
  expect(silent(600)).toBe(0.5)
  // Twenty metres in 100 ms is no walk, so the player appears at the new place instead of gliding
  // there.
  expect(sampled([[0, at(0)], [100, at(20)]], 150)?.x).toBe(20) // biome-ignore format: one case
})

it('draws a steady walk of others, though one message holds a single step and the next one two', () => {
  const remote = new RemoteInterpolator()
  const drawn: number[] = []
  for (let now = 0; now < 1000; now += 10) {
    // A message every 50 ms holds whole steps of a 30 Hz walk: x is 0, 1, 3, 4, 6, growing by one
    // and two in turn.
    if (now % 50 === 0) remote.pushSnapshot({ ...ada, x: Math.floor((now * 3) / 100), vx: 30 }, now, now)
    drawn.push(remote.sampleAll(now).get('ada')?.x ?? Number.NaN)
  }
  // Differences between neighbouring pictures, without the first 300 ms. At 30 metres a second, 10
  // ms are 0.3 metres, and each picture must stay near that.
  const ways = drawn.slice(31).map((x, at) => x - (drawn[at + 30] ?? 0))
  expect(Math.min(...ways)).toBeGreaterThan(0.25)
  expect(Math.max(...ways)).toBeLessThan(0.35)
})

it('shows placed and broken pieces until the server has decided', () => {
  const tracker = new OptimisticPieceTracker()
  const by = { actorId: 'ada', actorName: 'Ada', wallTimeMs: 1 }
  const place = (commandId: string, pieceId: string) =>
    tracker.trackPlace(world, { kind: 'PlacePiece', ...by, commandId, pieceId, pieceKind: 'chest', x: 1, z: 1 })
  const shown = () => [...tracker.applyToWorld(world).pieces.keys()]

  // With nothing waiting, the very same object comes back, not a copy.
  expect(tracker.applyToWorld(world)).toBe(world)
  const first = place('c1', 'p1')
  place('c2', 'p2')
  expect([shown(), [...tracker.getPendingPieceIds()]]).toEqual([['p1', 'p2'], ['p1', 'p2']]) // biome-ignore format: one case
  expect(tracker.resolveCommand('c2', false)).toMatchObject({ resolved: true, rolledBack: true })
  // An accepted piece stays on show until the server's own pieces contain it; otherwise it would
  // vanish in between.
  tracker.resolveCommand('c1', true)
  expect(shown()).toEqual(['p1'])
  tracker.reconcileWithAuthoritative(new Map([['p1', first]]))
  expect(shown()).toEqual([])

  const withPiece = { ...world, pieces: new Map([['p1', first]]) }
  const breaks = (pieceId: string) =>
    tracker.trackBreak(withPiece, { kind: 'BreakPiece', ...by, commandId: 'c3', pieceId })
  // The entries are evaluated from left to right, so the world is read after `p1` was broken.
  // Breaking a piece that the world doesn't have is refused.
  expect([breaks('p9'), breaks('p1'), tracker.applyToWorld(withPiece).pieces.size]).toEqual([false, true, 0])
})
