/*
 * Takes a new world through its stored form and back, and through the migration that reads worlds
 * of other versions. One farm, made when the module loads, is the starting point of each test, so
 * a function that changed its input here would spoil the tests after it. The variants are
 * therefore spread copies.
 */
import { expect, it } from 'vitest'
import { createWorldState, enterWorld } from './create-world.ts'
import { migrateWorldSnapshot } from './migration.ts'
import { worldSnapshotToState, worldStateToSnapshot } from './snapshot.ts'

/**
 * The name and the seed are blank, not missing: the expected ones then come from the template.
 */
const request = { worldId: 'w', name: ' ', seed: ' ', ownerActorId: 'ada', ownerName: 'Ada', inviteCode: 'CODE' }
const farm = createWorldState({ ...request, starterTemplateId: 'mars-solar-farm' })

it('makes worlds of a seed or a starter', () => {
  const { manifest, pieces, chests } = farm
  expect(manifest).toMatchObject({
    name: 'Mars Solar Farm Starter',
    seed: 'MARS-SOLAR-1',
    remixedFrom: 'mars-solar-farm',
  })
  expect([pieces.size, chests.get('starter-chest-public')?.ownerName]).toEqual([9, 'Ada'])
  const plain = createWorldState({ ...request, starterTemplateId: 'unknown' })
  // An unknown template gives a plain world. Its digest is the one that terrain.test.ts expects of
  // MARS-42 in version 1.
  expect(plain.manifest).toMatchObject({
    name: 'Mars Outpost (MARS-42)',
    terrainDigest: 'F33C1D3D',
    modPackId: 'vanilla-mars',
  })
  expect(plain.pieces.size).toBe(0)
})

it('stores a world and reads it again', () => {
  // Going through JSON text shows that no Map or other live object is left in the snapshot.
  const stored = JSON.parse(JSON.stringify({ ...worldStateToSnapshot(farm), extra: 1 }))
  expect(worldSnapshotToState(stored)).toEqual(farm)
  expect(migrateWorldSnapshot(stored).snapshot).not.toHaveProperty('extra')
  expect(migrateWorldSnapshot(stored).report).toMatchObject({ migrated: false, futureVersionClamped: false })
})

it('takes over what it knows of a world, and checks the rest', () => {
  const snapshot = worldStateToSnapshot(farm)
  const [first, second, ...others] = snapshot.pieces
  const known = { ...farm, pieces: new Map(farm.pieces).set('tinted', { ...first!, id: 'tinted', colorHex: '#fff' }) }
  // Among the sent pieces are one with a new id, unchanged ones, a moved one, and one whose known
  // namesake has another colour. Matching by id alone would bring back the old place or colour.
  const sent = {
    ...snapshot,
    pieces: structuredClone([{ ...first, id: 'new' }, ...others, { ...second, x: 9 }, { ...first, id: 'tinted' }]),
  }
  const read = migrateWorldSnapshot(sent, { known }).snapshot
  expect(read).toEqual(sent)
  // The clone shares no objects with the farm, so being identical means that the known piece was
  // used.
  expect(read.pieces[1]).toBe(others[0])
  // Its id is known, but the changed content still has to be checked.
  const broken = { ...sent, pieces: [...sent.pieces, { ...second, x: 'far' }] }
  expect(() => migrateWorldSnapshot(broken, { known })).toThrow('pieces')
})

it('brings old worlds up to date and leaves their text alone', () => {
  const { worldId, name, seed, ownerActorId, ownerName, inviteCode, createdAtMs } = farm.manifest
  // Without a schemaVersion, a manifest counts as version 1.
  const manifest = { worldId, name, seed, ownerActorId, ownerName, inviteCode, createdAtMs, nightMode: true }
  const entry = { seq: 3, wallTimeMs: 1, tick: 0, actorId: 'a', actorName: 'A', action: 'PlacePiece', targetId: 'p' }
  const line = { ...entry, x: 0, y: 0, z: 0, summary: '', beforeJson: 'null', afterJson: 'null', undone: false }
  const old = { manifest, auditLog: [line, { ...line, seq: 9 }] }
  const before = structuredClone(old)
  const { snapshot, report } = migrateWorldSnapshot(old)
  expect(old).toEqual(before)
  expect(report).toEqual({
    sourceSchemaVersion: 1,
    targetSchemaVersion: 2,
    appliedVersions: [2],
    migrated: true,
    futureVersionClamped: false,
  })
  // The next number follows the highest one in the log, 9 + 1 = 10, not the count of its lines.
  // Lists that an old world lacks become empty.
  expect(snapshot).toMatchObject({ nextAuditSeq: 10, tick: 0, pieces: [] })
  expect(snapshot.manifest).toMatchObject({
    migratedFromSchemaVersion: 1,
    worldRev: 1,
    nightMode: true,
    autoOwnership: true,
    terrainDigest: '296355F0',
    updatedAtMs: createdAtMs,
  })
})

it('keeps the version of newer worlds and refuses what it cannot read', () => {
  const snapshot = worldStateToSnapshot(farm)
  const withManifest = (more: object) => ({ ...snapshot, manifest: { ...snapshot.manifest, ...more } })
  expect(migrateWorldSnapshot(withManifest({ schemaVersion: 3 })).report).toMatchObject({
    targetSchemaVersion: 3,
    futureVersionClamped: true,
  })
  // A fraction isn't cut to 2, as `terrainGenerator` would do, but replaced by 1.
  expect(migrateWorldSnapshot(withManifest({ generatorVersion: 2.5 })).snapshot.manifest.generatorVersion).toBe(1)
  expect(() => migrateWorldSnapshot([])).toThrow('expected an object with a manifest')
  expect(() => migrateWorldSnapshot(withManifest({ schemaVersion: '2' }))).toThrow('Unsupported world schemaVersion 2')
  // In a world of the current version, a list that isn't there is an error and isn't filled in.
  expect(() => migrateWorldSnapshot({ ...snapshot, players: undefined })).toThrow('players')
  expect(() => migrateWorldSnapshot(snapshot, { targetVersion: 3 })).toThrow('step from v2 to v3')
})

it('lets whoever opens a world stand in it, alone', () => {
  const bob = { actorId: 'bob', displayName: 'Bob' }
  const visited = enterWorld(farm, bob)
  expect(visited.players.get('bob')).toMatchObject({ connected: true, role: 'builder', inventory: [], z: 3.2 })
  expect(visited.players.get('ada')).toMatchObject({ connected: false })
  const back = enterWorld(visited, { actorId: 'ada', displayName: 'Ada L.' }).players.get('ada')
  // Bob's visit had disconnected Ada. Entering again restores her record, with only the name taken
  // from the new request.
  expect(back).toEqual({ ...farm.players.get('ada'), displayName: 'Ada L.' })
})
