/*
 * Packs a world into a zip of JSON files and reads it back. Both ways pass through
 * migrateWorldSnapshot, so a world is brought up to date before it is written and again after it
 * is read. For reading, snapshot.json is enough; the other parts repeat what it holds and are used
 * only where it is missing.
 */
import { recordOf } from '#shared/json/fields.ts'
import { type MigratedWorld, migrateWorldSnapshot, nextAuditSeqOf } from '../world/migration.ts'
import { readStoredZip, writeStoredZip } from './stored-zip.ts'

/** A world as one file, `.gxworld.zip`, that can be given to a friend. */

/** Throws when it is no world. */
export function buildWorldArchive(world: unknown): Uint8Array<ArrayBuffer> {
  const { snapshot } = migrateWorldSnapshot(world)
  const { manifest, pieces, members, bans, auditLog } = snapshot
  // The order of the keys is the order of the entries in the archive.
  const parts = {
    'manifest.json': manifest,
    'snapshot.json': snapshot,
    'chunks.json': { seed: manifest.seed, pieces },
    'chests.json': snapshot.chests,
    'claims.json': snapshot.claims,
    'members.json': { members, bans },
    'audit.json': auditLog,
  }
  const readme = [
    `Vantrel Worldwright Portable World Backup (gx3d.world.v${manifest.schemaVersion})`,
    `World: ${manifest.name}`,
    `Seed: ${manifest.seed}`,
    `Schema: v${manifest.schemaVersion}`,
    `Generator: v${manifest.generatorVersion}`,
    `Pieces: ${pieces.length}`,
    `Audit Entries: ${auditLog.length}`,
    'Drop this .gxworld.zip into any Gx3D Worldwright client to play offline immediately.',
  ]
  const texts: [string, string][] = Object.entries(parts).map(([name, value]) => [name, JSON.stringify(value, null, 2)])
  return writeStoredZip(
    [...texts, ['README.txt', readme.join('\n')] as const].map(([name, text]) => ({
      name,
      data: new TextEncoder().encode(`${text}\n`),
    })),
  )
}

/** Throws when it is damaged, or holds no world. */
export function readWorldArchive(bytes: Uint8Array): MigratedWorld {
  const entries = readStoredZip(bytes)
  // Damaged JSON in snapshot.json throws and doesn't lead to the old parts; a missing entry, or
  // one that holds null, does.
  return migrateWorldSnapshot(jsonOf(entries, 'snapshot.json') ?? snapshotFromLegacyArchiveEntries(entries))
}

/** Old archives hold a world only in parts. */
export function snapshotFromLegacyArchiveEntries(entries: ReadonlyMap<string, Uint8Array>): object {
  const manifest = recordOf(jsonOf(entries, 'manifest.json'))
  if (!manifest) throw new Error('Missing snapshot.json and manifest.json inside .gxworld.zip')
  const members = recordOf(jsonOf(entries, 'members.json'))
  const auditLog = listIn(jsonOf(entries, 'audit.json'))
  // Only the manifest has to be there; a missing list becomes an empty one. Tick, players and chat
  // start afresh because the parts don't hold them, and the next audit number is worked out from
  // the log.
  return {
    manifest,
    tick: 0,
    nextAuditSeq: nextAuditSeqOf(auditLog),
    pieces: listIn(recordOf(jsonOf(entries, 'chunks.json'))?.pieces),
    chests: listIn(jsonOf(entries, 'chests.json')),
    claims: listIn(jsonOf(entries, 'claims.json')),
    members: listIn(members?.members),
    bans: listIn(members?.bans),
    auditLog,
    players: [],
    streamChat: [],
  }
}

function jsonOf(entries: ReadonlyMap<string, Uint8Array>, name: string): unknown {
  // A missing entry gives undefined, so callers can go on to something else. An entry without
  // bytes is still an object, so it reaches JSON.parse, which throws.
  const data = entries.get(name)
  return data && JSON.parse(new TextDecoder().decode(data))
}

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
