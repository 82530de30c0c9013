import { defaultContentPack, resolveStarterTemplate, starterInventory } from './content-pack.ts'
import { WORLD_SCHEMA_VERSION } from './migration.ts'
import type { ContentPack, ItemStack, PlayerState, WorldState } from './model.ts'
import { roleOfActor } from './roles.ts'
import { sampleTerrainHeight, terrainDigest } from './terrain.ts'

export interface NewWorld {
  readonly worldId: string
  readonly name: string
  /** That of the template goes before it. */
  readonly seed: string
  readonly ownerActorId: string
  readonly ownerName: string
  readonly ownerPubKey?: string
  readonly inviteCode: string
  readonly starterTemplateId?: string
  readonly contentPack?: ContentPack
  readonly nowMs?: number
  readonly generatorVersion?: number
}

export function createWorldState(request: NewWorld): WorldState {
  const { worldId, ownerActorId, ownerName, ownerPubKey = `pub:${ownerActorId}`, inviteCode } = request
  const { contentPack = defaultContentPack, nowMs = 1_700_000_000_000, generatorVersion = 1 } = request
  const template = request.starterTemplateId
    ? resolveStarterTemplate(request.starterTemplateId, contentPack)
    : undefined
  const seed = template?.seed ?? (request.seed.trim() || contentPack.defaultSeed)
  const owner = { ownerActorId, ownerName }
  const ground = (x: number, z: number) => sampleTerrainHeight(seed, x, z, generatorVersion)

  const world: WorldState = {
    manifest: {
      worldId,
      name: request.name.trim() || template?.name || `Mars Outpost (${seed})`,
      seed,
      generatorVersion,
      schemaVersion: WORLD_SCHEMA_VERSION,
      terrainDigest: terrainDigest(seed, generatorVersion),
      worldRev: 1,
      modPackId: template?.modPackId ?? contentPack.defaultModPackId,
      accessState: 'open',
      nightMode: false,
      autoOwnership: true,
      triggersPaused: false,
      ...(template && { remixedFrom: template.id }),
      ...owner,
      inviteCode,
      createdAtMs: nowMs,
      updatedAtMs: nowMs,
    },
    tick: 0,
    nextAuditSeq: 1,
    pieces: new Map(
      template?.pieces.map((piece) => [
        piece.id,
        { ...piece, y: piece.y === 0 ? ground(piece.x, piece.z) : piece.y, ...owner, createdAtMs: nowMs },
      ]),
    ),
    chests: new Map(template?.chests.map((chest) => [chest.pieceId, { ...chest, ...owner }])),
    members: new Map([
      [
        ownerActorId,
        { actorId: ownerActorId, displayName: ownerName, pubKey: ownerPubKey, role: 'owner', joinedAtMs: nowMs },
      ],
    ]),
    bans: new Map(),
    claims: new Map(),
    players: new Map(),
    auditLog: [],
    streamChat: [],
    lastTriggerByKindMs: new Map(),
    lastTriggerBySenderMs: new Map(),
  }
  const player = playerAtSpawn(world, { actorId: ownerActorId, displayName: ownerName }, starterInventory)
  return { ...world, players: new Map([[ownerActorId, player]]) }
}

export interface Visitor {
  readonly actorId: string
  readonly displayName: string
}

/**
 * A world as the one who has taken hold of it plays it: they stand in it, where they were last or else where everybody
 * arrives, and nobody else is there.
 */
export function enterWorld(world: WorldState, visitor: Visitor): WorldState {
  const players = new Map(world.players)
  for (const player of players.values()) {
    players.set(player.actorId, { ...player, connected: false, inReconnectHold: false })
  }
  return { ...world, players: players.set(visitor.actorId, seatedPlayer(world, visitor)) }
}

/** The player of somebody who comes in: the one they had, else a new one that carries nothing. */
export function seatedPlayer(world: WorldState, visitor: Visitor): PlayerState {
  const known = world.players.get(visitor.actorId) ?? playerAtSpawn(world, visitor, [])
  const { displayName } = visitor
  return { ...known, displayName, role: roleOfActor(world, visitor.actorId), connected: true, inReconnectHold: false }
}

function playerAtSpawn(
  world: WorldState,
  { actorId, displayName }: Visitor,
  inventory: readonly ItemStack[],
): PlayerState {
  const { seed, generatorVersion } = world.manifest
  const place = { x: 0, y: sampleTerrainHeight(seed, 0, 3.2, generatorVersion), z: 3.2 }
  const still = { vx: 0, vy: 0, vz: 0, yaw: 0, grounded: true }
  const seat = { connected: true, inReconnectHold: false }
  return { actorId, displayName, role: roleOfActor(world, actorId), ...place, ...still, ...seat, inventory }
}
