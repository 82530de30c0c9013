import { Schema } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { migrateWorldSnapshot } from '../world/migration.ts'
import type { WorldSnapshot } from '../world/model.ts'
import { askServer, withoutSlash, worldPath } from './http.ts'
import { parseJoinInput } from './join-input.ts'
import { pageOrigin } from './own-server.ts'

/** Worlds that a game server on the local network plays. */
const LanWorldInfo = Schema.Struct({
  worldId: Schema.String,
  worldName: Schema.String,
  hostName: Schema.String,
  inviteCode: Schema.String,
  lanUrl: Schema.String,
  wsUrl: Schema.String,
  playerCount: Schema.Finite,
  seed: Schema.String,
  protocolVersion: Schema.Finite,
  lastSeenMs: Schema.optional(Schema.Finite),
})
export interface LanWorldInfo extends Schema.Schema.Type<typeof LanWorldInfo> {}

/** A world that this page has given to a server nearby. */
const LanHost = Schema.Struct({
  worldId: Schema.String,
  wsUrl: Schema.String,
  lanUrl: Schema.String,
  /** Somebody else's picture: it is shown as an image, never as markup. */
  qrSvg: Schema.String,
})
export interface LanHost extends Schema.Schema.Type<typeof LanHost> {}

export interface WorldOwner {
  readonly ownerActorId: string
  readonly ownerName: string
  readonly ownerPubKey: string
}

const decodeInfo = Schema.decodeUnknownOption(LanWorldInfo)
const infoOf = (told: unknown) => {
  const decoded = decodeInfo(told)
  return decoded._tag === 'Some' ? decoded.value : undefined
}

/** What the server has found around it. Older ones know only the second path. */
export async function listLanWorlds(origin = '', timeoutMs = 2500): Promise<readonly LanWorldInfo[]> {
  for (const [path, first, second] of [
    ['/api/lan/worlds', 'worlds', 'peers'],
    ['/api/lan/peers', 'peers', 'worlds'],
  ] as const) {
    const body = await answerOf(path, { origin, timeoutMs })
    if (body) return listOf(Array.isArray(body[first]) ? body[first] : body[second], infoOf)
  }
  return []
}

/** Asks the server to play a world for everybody nearby. Rejected with its reason. */
export async function startLanHost(snapshot: WorldSnapshot, owner: WorldOwner): Promise<LanHost> {
  const { ok, status, body } = await askServer('/api/lan/host', { json: { snapshot, ...owner }, timeoutMs: 8000 })
  if (!ok) throw new Error(textOf(body?.error) ?? `LAN host failed (HTTP ${status})`)
  return Schema.decodeUnknownSync(LanHost)(body)
}

export async function stopLanHost(worldId: string): Promise<void> {
  await answerOf('/api/lan/host', { json: { stop: true, worldId }, timeoutMs: 4000 })
}

export interface LanJoinTarget {
  readonly origin: string
  readonly worldId: string
  readonly worldName: string
  readonly hostName: string
  readonly inviteCode: string
  readonly lanUrl: string
  readonly wsUrl: string
  readonly seed: string
  readonly protocolVersion: number
}

/** Which world a typed address leads to; null when nobody is there. */
export async function resolveLanJoin(typed: string, timeoutMs = 4000): Promise<LanJoinTarget | null> {
  const parsed = parseJoinInput(typed)
  if (parsed?.kind !== 'lan-url') return null
  const { origin, inviteCode, wsUrl, worldId } = parsed
  const target = (told: JsonRecord): LanJoinTarget => ({
    origin,
    worldId: textOf(told.worldId) ?? '',
    worldName: textOf(told.worldName) ?? '',
    hostName: textOf(told.hostName) ?? '',
    inviteCode: textOf(told.inviteCode) ?? '',
    lanUrl: textOf(told.lanUrl) ?? origin,
    wsUrl: textOf(told.wsUrl) ?? '',
    seed: textOf(told.seed) ?? '',
    protocolVersion: numberOf(told.protocolVersion) ?? 1,
  })

  const info = await answerOf('/api/lan/info', { origin, timeoutMs })
  if (info?.worldId && info.wsUrl) return target(info)

  if (inviteCode) {
    const invite = await answerOf(`/api/invites/${encodeURIComponent(inviteCode)}`, { origin, timeoutMs })
    const world = recordOf(invite?.world)
    const id = textOf(world?.worldId)
    if (!invite || !world || !id) return null
    const code = textOf(world.inviteCode) ?? inviteCode
    return target({
      worldId: id,
      worldName: world.name,
      hostName: world.ownerName,
      inviteCode: code,
      seed: world.seed,
      lanUrl: invite.lanUrl ?? `${origin}/j/${code}`,
      wsUrl: invite.wsUrl ?? worldSocketUrl(origin, id),
    })
  }
  return wsUrl && worldId ? target({ worldId, worldName: 'LAN World', hostName: 'LAN Host', wsUrl }) : null
}

/** Where a server plays a world. */
export const worldSocketUrl = (origin: string, worldId: string) =>
  `${withoutSlash(origin).replace(/^http/i, 'ws')}/ws/${encodeURIComponent(worldId)}`

export interface CloudWorld {
  readonly worldId: string
  /** Invites others to it. */
  readonly inviteUrl: string
  readonly snapshot: WorldSnapshot
}

/** Gives a world to the game server that the page came from. Rejected with the reason. */
export async function createCloudWorld(snapshot: WorldSnapshot, owner: WorldOwner): Promise<CloudWorld> {
  const { ok, status, body } = await askServer('/api/worlds', { json: { snapshot, ...owner }, timeoutMs: 8000 })
  if (!ok) throw new Error(textOf(body?.error) ?? `Cloud promotion failed (HTTP ${status})`)
  const [worldId, inviteCode] = [textOf(body?.worldId), textOf(body?.inviteCode)]
  if (!worldId || !inviteCode) throw new Error('The server has not said where the world is.')
  const inviteUrl = textOf(body?.inviteUrl) || inviteLink(inviteCode)
  return { worldId, inviteUrl, snapshot: migrateWorldSnapshot(body?.snapshot).snapshot }
}

/** Moves a world from a server nearby to the one that the page came from. Without its state, it is fetched there. */
export async function promoteLanWorldToCloud(
  { snapshot, lanOrigin, worldId }: { snapshot?: WorldSnapshot; lanOrigin?: string; worldId?: string },
  owner: WorldOwner,
): Promise<CloudWorld> {
  if (snapshot) return createCloudWorld(snapshot, owner)
  if (!lanOrigin || !worldId) {
    throw new Error('Either snapshot or lanOrigin + worldId is required to promote a LAN world')
  }
  const { ok, status, body } = await askServer(worldPath(worldId), { origin: lanOrigin, timeoutMs: 8000 })
  if (!ok) throw new Error(`Failed to fetch LAN world snapshot (HTTP ${status})`)
  return createCloudWorld(migrateWorldSnapshot(body?.snapshot).snapshot, owner)
}

/** The link that brings others into a world of the server that the page came from. */
export const inviteLink = (inviteCode: string) => `${pageOrigin()}/j/${inviteCode}`

/** The body of a good answer; nothing for every kind of failure. */
async function answerOf(path: string, question: Parameters<typeof askServer>[1]): Promise<JsonRecord | undefined> {
  try {
    const { ok, body } = await askServer(path, question)
    return ok ? body : undefined
  } catch {
    return undefined
  }
}
