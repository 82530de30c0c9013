/*
 * Turns JSON frames into messages and checks both outcomes, a typed message or undefined, with the
 * snapshot of one freshly made world as sample data.
 */
import { expect, it } from 'vitest'
import { createWorldState } from '../world/create-world.ts'
import { worldStateToSnapshot } from '../world/snapshot.ts'
import { decodeClientMessage, decodeServerMessage } from './protocol.ts'

const owner = { ownerActorId: 'ada', ownerName: 'Ada', inviteCode: 'CODE' }
const snapshot = worldStateToSnapshot(createWorldState({ worldId: 'w', name: 'Test', seed: '', ...owner }))
/**
 * The one parameter keeps the index that `map` passes from reaching `known` of
 * `decodeServerMessage`.
 */
const server = (message: object) => decodeServerMessage(JSON.stringify(message))

it('reads the messages of a server, with worlds of any version', () => {
  expect(server({ type: 'SnapshotSync', snapshot, notice: 'Hi', more: 1 })).toEqual({
    type: 'SnapshotSync',
    snapshot,
    notice: 'Hi',
  })
  // A manifest without its schema version, in a snapshot that holds nothing else, must still be
  // read: it counts as version 1 and comes out as version 2.
  const { schemaVersion: _, ...manifest } = snapshot.manifest
  expect(server({ type: 'SnapshotSync', snapshot: { manifest } })).toMatchObject({
    snapshot: { manifest: { schemaVersion: 2, migratedFromSchemaVersion: 1 } },
  })
})

it('drops frames that are no messages', () => {
  // One coordinate of the wrong type is enough to drop the entire frame.
  const player = { ...snapshot.players[0], x: 'far' }
  const frames = [
    { type: 'SnapshotSync', snapshot: {} },
    { type: 'PlayerStates', tick: 1, players: [player] },
    { type: 'Dance' },
  ]
  expect(frames.map(server)).toEqual([undefined, undefined, undefined])
  expect(['no JSON', '[]', '{"type":"Command","command":{"kind":"Fly"}}'].map(decodeClientMessage)).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  // Numbers that JSON can't write again would spoil the world for good.
  expect(decodeClientMessage('{"type":"Ping","sentAtMs":1e999}')).toBeUndefined()
})
