/*
 * Builds one archive from a small world and shares it among the tests, which read it back whole,
 * cut down to the parts of an old archive, and damaged in single bytes. The shared bytes stay as
 * they are, because damage is done to copies. File names are tested at the end with worlds that
 * differ in name alone.
 */
import { expect, it } from 'vitest'
import { createWorldState } from '../world/create-world.ts'
import { worldStateToSnapshot } from '../world/snapshot.ts'
import { worldArchiveFileName } from './export-archive.ts'
import { readStoredZip, writeStoredZip } from './stored-zip.ts'
import { buildWorldArchive, readWorldArchive } from './world-archive.ts'

const world = worldStateToSnapshot(
  createWorldState({
    worldId: 'w',
    name: 'Ådas Farm',
    seed: '',
    ownerActorId: 'ada',
    ownerName: 'Ada',
    inviteCode: 'CODE',
    starterTemplateId: 'mars-solar-farm',
  }),
)
const archive = buildWorldArchive(world)
/**
 * The entries keep the archive's order, not that of the names asked for.
 */
const entriesOf = (names: readonly string[]) =>
  [...readStoredZip(archive)].filter(([name]) => names.includes(name)).map(([name, data]) => ({ name, data }))

it('hands a world on as one file', () => {
  expect(readWorldArchive(archive).snapshot).toEqual(world)
  const entries = readStoredZip(archive)
  expect([...entries.keys()]).toEqual([
    ...['manifest.json', 'snapshot.json', 'chunks.json', 'chests.json', 'claims.json', 'members.json', 'audit.json'],
    'README.txt',
  ])
  expect(new TextDecoder().decode(entries.get('README.txt'))).toContain('\nPieces: 9\nAudit Entries: 0\n')
  // The end record still gives its comment a length of 0; reading goes by the signature alone.
  const commented = new Uint8Array([...archive, ...new TextEncoder().encode('a comment')])
  expect(readWorldArchive(commented).snapshot).toEqual(world)
})

it('reads old archives, which hold a world in parts', () => {
  // claims.json and audit.json are left out on purpose: missing lists are read as empty. Players
  // aren't in any of the old parts, so they are expected to be gone.
  const parts = ['manifest.json', 'chunks.json', 'chests.json', 'members.json']
  const old = readWorldArchive(writeStoredZip(entriesOf(parts))).snapshot
  expect(old).toEqual({ ...world, players: [] })
  expect(() => readWorldArchive(writeStoredZip(entriesOf(['chunks.json'])))).toThrow(
    'Missing snapshot.json and manifest.json inside .gxworld.zip',
  )
})

it('refuses what is damaged', () => {
  const changed = (at: number, value: number) => archive.with(at, value)
  // The first local header is 30 bytes long, so the name starts here and the JSON at 30 + 13 = 43.
  const nameAt = 30
  // The end record is 22 bytes long and holds the directory's offset at 16, which is 6 bytes
  // before the end of the archive.
  const directory = new DataView(archive.buffer).getUint32(archive.length - 6, true)
  expect(() => readStoredZip(changed(nameAt + 'manifest.json'.length + 5, 0))).toThrow(
    'CRC-32 mismatch for manifest.json',
  )
  // The method stands at 10 in a directory entry. The local header still says 0, so this shows
  // that the directory's value counts.
  expect(() => readStoredZip(changed(directory + 10, 8))).toThrow(
    'Unsupported zip compression method 8 for manifest.json',
  )
  expect(() => readStoredZip(changed(0, 0))).toThrow('Invalid local header for manifest.json')
  expect(() => readStoredZip(changed(directory, 0))).toThrow('Corrupt central directory entry')
  expect(() => readStoredZip(archive.subarray(0, 500))).toThrow('missing End-of-Central-Directory record')
})

it('names the file after the world', () => {
  const named = (name: string) => worldArchiveFileName({ ...world, manifest: { ...world.manifest, name } })
  expect(['Ådas  Farm!', 'x'.repeat(50), '火星'].map(named)).toEqual([
    'das-Farm.gxworld.zip',
    `${'x'.repeat(40)}.gxworld.zip`,
    'MARS-SOLAR-1.gxworld.zip',
  ])
})
