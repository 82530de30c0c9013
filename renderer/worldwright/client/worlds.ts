import { messageOf } from '#shared/text/message-of.ts'
import { exportWorldArchive } from '../files/export-archive.ts'
import { loadOrCreateGuestIdentity } from '../files/guest-identity.ts'
import { reportWorldwrightNonFatal } from '../files/non-fatal.ts'
import { requestPersistentStorage } from '../files/persistent-storage.ts'
import { readWorldArchive } from '../files/world-archive.ts'
import {
  listLocalWorlds,
  loadLastLocalWorld,
  loadLocalWorld,
  noteLastWorld,
  saveLocalWorld,
} from '../files/world-store.ts'
import { defaultContentPack } from '../world/content-pack.ts'
import { createWorldState, enterWorld } from '../world/create-world.ts'
import type { ContentPack, WorldSnapshot, WorldState } from '../world/model.ts'
import { stateOfSnapshot, worldStateToSnapshot } from '../world/snapshot.ts'
import { terrainDigest } from '../world/terrain.ts'
import { withPlayer } from './frames.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'
import { initialState, type RendererStatus, type WorldwrightClientState } from './state.ts'

/** The same on every device: a server that takes the world gives it a code of its own. */
const FIRST_INVITE_CODE = 'MESAQ58'
const FIRST_TEMPLATE = 'mars-42-frontier'

/** Opens the world that was played last, or that is asked for; on a new device, makes the first one. */
export async function startWithWorld(
  session: WorldwrightSession,
  rendererStatus: RendererStatus,
  offered: ContentPack | Promise<ContentPack> = defaultContentPack,
  wantedWorldId?: string,
): Promise<void> {
  const [identity, stored, contentPack] = await Promise.all([
    loadOrCreateGuestIdentity(),
    loadFirstWorld(wantedWorldId),
    offered,
    session.serverWorlds.load(),
  ])
  const world = stored
    ? enterWorld(stateOfSnapshot(stored), identity)
    : createWorldState({
        worldId: randomPrefixedId('w_local'),
        name: contentPack.defaultWorldName,
        seed: contentPack.defaultSeed,
        ownerActorId: identity.actorId,
        ownerName: identity.displayName,
        ownerPubKey: identity.pubKey,
        inviteCode: FIRST_INVITE_CODE,
        starterTemplateId: contentPack.starterTemplates[1]?.id ?? FIRST_TEMPLATE,
        contentPack,
        nowMs: Date.now(),
      })
  const { seed, generatorVersion } = world.manifest
  const digest = terrainDigest(seed, generatorVersion)
  session.start(initialState({ contentPack, identity, rendererStatus, world, terrainDigest: digest }))
  session.patchSilently(session.showing(world))
  if (!stored) await session.keep(worldStateToSnapshot(world))
  // Reading all worlds takes long when they are large, and nobody needs them to begin.
  void listWorlds(session)
  void requestPersistentStorage().then(({ persisted }) => session.patch({ storagePersisted: persisted }))
}

async function loadFirstWorld(wantedWorldId: string | undefined): Promise<WorldSnapshot | null> {
  const wanted = wantedWorldId ? await loadLocalWorld(wantedWorldId).catch(() => null) : null
  return wanted ?? loadLastLocalWorld()
}

export async function createOfflineWorld(
  session: WorldwrightSession,
  typedName: string,
  typedSeed: string,
  starterTemplateId?: string,
): Promise<void> {
  const { identity, contentPack } = session.state
  const seed = typedSeed.trim() || contentPack.defaultSeed
  const world = createWorldState({
    worldId: randomPrefixedId('w_local'),
    name: typedName.trim() || (starterTemplateId ? 'Starter World' : `Outpost (${seed})`),
    seed,
    ownerActorId: identity.actorId,
    ownerName: identity.displayName,
    ownerPubKey: identity.pubKey,
    inviteCode: randomPrefixedId('C').slice(2, 8).toUpperCase(),
    starterTemplateId,
    contentPack,
    nowMs: Date.now(),
  })
  playOffline(session, world)
  session.playCue('unlock_chime')
  session.notify(`${starterTemplateId ? 'Started' : 'Created'} ${world.manifest.name}`)
  await session.keep(worldStateToSnapshot(world))
}

/** Nothing happens when there is no such world. */
export async function openLocalWorld(session: WorldwrightSession, worldId: string): Promise<void> {
  try {
    session.keepWaitingCopy() // perhaps of this very world
    const snapshot = await loadLocalWorld(worldId)
    if (!snapshot) return
    playOffline(session, stateOfSnapshot(snapshot))
    session.notify(`Opened ${snapshot.manifest.name}`)
    await noteLastWorld(worldId)
  } catch (error) {
    session.notify(`This world can't be opened: ${messageOf(error)}`, 'error')
  }
}

/**
 * Takes in a world that somebody has handed over as a file. It replaces the one with the same id. When that knows more,
 * as with an old archive, it stays under another name.
 */
export async function importZipFile(session: WorldwrightSession, file: Blob): Promise<void> {
  try {
    const { snapshot } = readWorldArchive(new Uint8Array(await file.arrayBuffer()))
    const before = await newestState(session, snapshot.manifest.worldId)
    if (before && !continues(snapshot, before)) await keepBeside(session, before, 'before import')
    playOffline(session, stateOfSnapshot(snapshot), { dragActive: false })
    session.playCue('unlock_chime')
    session.notify(`Imported ${snapshot.manifest.name}`)
    await session.keep(snapshot)
  } catch (error) {
    session.notify(`Import failed: ${messageOf(error)}`, 'error')
  }
}

async function newestState(session: WorldwrightSession, worldId: string): Promise<WorldSnapshot | null> {
  session.keepWaitingCopy()
  const shown = session.state.localWorlds.find((world) => world.worldId === worldId)
  return shown?.snapshot ?? loadLocalWorld(worldId).catch(() => null) // what can't be read, an import may mend
}

/**
 * Somebody who got a world as a file and has built in it comes to the server that plays it. What this device knows of a
 * server's world otherwise is its copy, and what was built in that is brought to the server.
 */
export async function keepOwnState(session: WorldwrightSession, joined: WorldSnapshot): Promise<void> {
  const { worldId } = joined.manifest
  const own = session.state.localWorlds.find((world) => world.worldId === worldId)?.snapshot
  if (!own || session.serverWorlds.has(worldId) || continues(joined, own)) return
  await keepBeside(session, own, 'before joining')
}

/** Whether everything that was done in the one world has happened in the other one, too. */
function continues(later: WorldSnapshot, before: WorldSnapshot): boolean {
  const last = before.auditLog.at(-1)
  return !last || later.auditLog.some(({ seq, wallTimeMs }) => seq === last.seq && wallTimeMs === last.wallTimeMs)
}

async function keepBeside(
  session: WorldwrightSession,
  { manifest, ...world }: WorldSnapshot,
  since: string,
): Promise<void> {
  const snapshot = {
    ...world,
    manifest: { ...manifest, worldId: randomPrefixedId('w_local'), name: `${manifest.name} (${since})` },
  }
  await saveLocalWorld(snapshot) // a failure ends the import
  session.showSaved(snapshot)
}

/** Says nothing when the person has changed their mind. */
export async function downloadCurrentWorldZip(session: WorldwrightSession): Promise<void> {
  const snapshot = worldStateToSnapshot(session.world)
  const result = await exportWorldArchive(snapshot).catch((error) => ({ ok: false, error: messageOf(error) }))
  if (result.ok) return session.notify(`Downloaded ${snapshot.manifest.name}`)
  if ('cancelled' in result && result.cancelled) return
  session.notify(`Download failed: ${result.error ?? 'the file was not saved'}`, 'error')
}

/** This page takes hold of a world. The player leaves the server that they were on, and stands in it alone. */
export function playOffline(
  session: WorldwrightSession,
  world: WorldState,
  more: Partial<WorldwrightClientState> = {},
): void {
  session.hangUp()
  const entered = enterWorld(world, session.state.identity)
  session.resetNetcode(entered)
  session.patch({
    ...session.showing(entered),
    mode: 'offline',
    isLanSession: false,
    openPanel: 'none',
    inviteUrl: undefined,
    inviteQrSvg: undefined,
    kickedReason: undefined,
    lockBanner: undefined,
    negotiatedProtocolVersion: undefined,
    serverProtocolVersion: undefined,
    negotiatedCapabilities: [],
    compatNotice: undefined,
    outageConflict: undefined,
    worldBackups: [],
    ...more,
  })
}

/** Two pages of a browser may show the same world. Each goes on from what the other one has saved, or that would be lost. */
export async function catchUp(session: WorldwrightSession, savedWorldId: string): Promise<void> {
  const { authoritativeWorld: before, connection } = session
  if (connection || before?.manifest.worldId !== savedWorldId) return
  const snapshot = await loadLocalWorld(savedWorldId).catch(() => null)
  if (!snapshot || session.connection || session.authoritativeWorld !== before) return
  const { me, state } = session
  const world = enterWorld(stateOfSnapshot(snapshot), state.identity)
  const player = world.players.get(state.identity.actorId)
  const shown = me && player ? withPlayer(world, { ...me, inventory: player.inventory }) : world
  session.authoritativeWorld = shown
  session.patch(session.showing(shown))
}

/** Worlds that were saved since the list was asked for are newer in memory. */
async function listWorlds(session: WorldwrightSession): Promise<void> {
  try {
    const stored = await listLocalWorlds()
    const { localWorlds } = session.state
    const older = stored.filter(({ worldId }) => !localWorlds.some((known) => known.worldId === worldId))
    session.patch({ localWorlds: [...localWorlds, ...older] })
  } catch (error) {
    reportWorldwrightNonFatal('worldwright/storage', error, 'list-worlds')
  }
}
