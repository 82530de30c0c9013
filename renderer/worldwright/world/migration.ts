import { Schema } from 'effect'
import { type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { vanillaMars } from './content-pack.ts'
import { decodeNewerState } from './known-records.ts'
import { WorldSnapshot, type WorldState } from './model.ts'
import { terrainDigest } from './terrain.ts'

/** The version of the records in `model.ts`. */
export const WORLD_SCHEMA_VERSION = 2

/** Brings a stored world from one version to the next. It gives a new record and leaves its own as it is. */
export interface SchemaMigration {
  readonly fromVersion: number
  readonly toVersion: number
  readonly description: string
  readonly upcast: (snapshot: JsonRecord) => JsonRecord
}

export const worldSchemaMigrations: readonly SchemaMigration[] = [
  {
    fromVersion: 1,
    toVersion: 2,
    description: 'Pin generatorVersion, compute terrainDigest, and normalize legacy defaults',
    upcast: upcastFromFirst,
  },
]

export interface MigrationReport {
  readonly sourceSchemaVersion: number
  readonly targetSchemaVersion: number
  /** What each step led to, in order. */
  readonly appliedVersions: readonly number[]
  readonly migrated: boolean
  /** The world is from a newer program. What isn't known here is lost. */
  readonly futureVersionClamped: boolean
}

export interface MigratedWorld {
  readonly snapshot: WorldSnapshot
  readonly report: MigrationReport
}

const decodeSnapshot = Schema.decodeUnknownSync(WorldSnapshot)

interface MigrationOptions {
  readonly steps?: readonly SchemaMigration[]
  readonly targetVersion?: number
  /** The world as it was last. With it, only what has changed since is checked. */
  readonly known?: WorldState
}

/** The way for every world that comes from outside. Throws what is wrong with it. */
export function migrateWorldSnapshot(
  input: unknown,
  { steps = worldSchemaMigrations, targetVersion = WORLD_SCHEMA_VERSION, known }: MigrationOptions = {},
): MigratedWorld {
  let snapshot = recordOf(input)
  const declared = recordOf(snapshot?.manifest)
  if (!snapshot || !declared) throw new Error('Invalid world snapshot: expected an object with a manifest')

  const source = schemaVersionOf(declared)
  const appliedVersions: number[] = []
  for (let version = source; version < targetVersion; version++) {
    const next = version + 1
    const step = steps.find(({ fromVersion, toVersion }) => fromVersion === version && toVersion === next)
    if (!step) throw new Error(`Missing world schema migration step from v${version} to v${next}`)
    snapshot = step.upcast(snapshot)
    appliedVersions.push(next)
  }
  const manifest = recordOf(snapshot.manifest)
  const complete = manifest ? { ...snapshot, manifest: withTerrain(manifest) } : snapshot
  const decoded = known ? decodeNewerState(complete, known, decodeSnapshot) : decodeSnapshot(complete)
  return {
    snapshot: decoded,
    report: {
      sourceSchemaVersion: source,
      targetSchemaVersion: decoded.manifest.schemaVersion,
      appliedVersions,
      migrated: appliedVersions.length > 0,
      futureVersionClamped: source > targetVersion,
    },
  }
}

/** The number after the highest one in a history that may hold anything. */
export function nextAuditSeqOf(auditLog: unknown): number {
  if (!Array.isArray(auditLog)) return 1
  return 1 + auditLog.reduce<number>((highest, entry) => Math.max(highest, numberOf(recordOf(entry)?.seq) ?? 0), 0)
}

function schemaVersionOf({ schemaVersion = 1 }: JsonRecord): number {
  const version = numberOf(schemaVersion)
  if (version !== undefined && isVersion(version)) return version
  throw new Error(`Unsupported world schemaVersion ${schemaVersion} (minimum supported: v1)`)
}

const isVersion = (value: number) => Number.isInteger(value) && value >= 1

/** Which ground the world has, now and for ever. */
function withTerrain(manifest: JsonRecord): JsonRecord {
  const told = numberOf(manifest.generatorVersion) ?? 1
  const generatorVersion = isVersion(told) ? told : 1
  const seed = textOf(manifest.seed)
  const isMissing = manifest.terrainDigest === undefined && seed !== undefined
  return {
    ...manifest,
    generatorVersion,
    ...(isMissing && { terrainDigest: terrainDigest(seed, generatorVersion) }),
  }
}

function upcastFromFirst(snapshot: JsonRecord): JsonRecord {
  const manifest = recordOf(snapshot.manifest) ?? {}
  const lists = ['pieces', 'chests', 'members', 'bans', 'claims', 'auditLog', 'players', 'streamChat']
  return {
    tick: 0,
    nextAuditSeq: nextAuditSeqOf(snapshot.auditLog),
    ...snapshot,
    ...Object.fromEntries(lists.map((name) => [name, Array.isArray(snapshot[name]) ? snapshot[name] : []])),
    manifest: {
      migratedFromSchemaVersion: 1,
      worldRev: 1,
      modPackId: vanillaMars.id,
      accessState: 'open',
      nightMode: false,
      autoOwnership: true,
      triggersPaused: false,
      updatedAtMs: numberOf(manifest.createdAtMs) ?? 0,
      ...withTerrain(manifest),
      schemaVersion: 2,
    },
  }
}
