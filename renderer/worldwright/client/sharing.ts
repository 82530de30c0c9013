import { reportWorldwrightNonFatal } from '../files/non-fatal.ts'
import { createCloudWorld } from '../net/lan-worlds.ts'
import { stateOfSnapshot } from '../world/snapshot.ts'
import { connectCloudWorld, connectWorldEndpoint } from './connection.ts'
import { ownerOf } from './lan.ts'
import { handOver, reconcilerOf } from './outage.ts'
import { inviteFields } from './qr-code.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'
import { playOffline } from './worlds.ts'

/** Puts the world on the game server, where friends can come in. */
export async function shareWorldToCloud(session: WorldwrightSession): Promise<void> {
  // Edits may not wait for a server that never comes, and a second click would make a second world.
  if (session.sinceHandedOver || !session.hasServer()) return
  try {
    const cloud = await handOver(session, (snapshot) => createCloudWorld(snapshot, ownerOf(session)))
    void session.keep(cloud.snapshot)
    connectCloudWorld(session, cloud.worldId)
    const shown = session.showing(stateOfSnapshot(cloud.snapshot))
    session.patch({ ...shown, ...inviteFields(cloud.inviteUrl), openPanel: 'share' })
    session.notify('World is live. Copy the link to invite friends.')
  } catch (error) {
    reportWorldwrightNonFatal('worldwright/share', error)
    if (session.connection) return session.notify("Can't reach the server.", 'warn') // another one plays the world
    session.patch({ mode: 'outage_offline' })
    session.notify("Can't reach the server. You're playing offline.", 'warn')
  }
}

/** The player has chosen between the server's world and a copy with their own edits. */
export async function resolveOutageConflict(
  session: WorldwrightSession,
  choice: 'use_server' | 'fork_copy',
): Promise<void> {
  const resolution = await session.outageSync.resolveConflict(choice, reconcilerOf(session)).catch(() => undefined)
  if (!resolution) return session.notify("Can't reach the server. Try again.", 'error')
  session.patch({ outageConflict: resolution.action === 'ask_again' ? resolution.conflict : undefined })
  if (resolution.action === 'none' || resolution.action === 'ask_again') return
  const { snapshot } = resolution
  if (resolution.action === 'use_server') {
    // The server goes on sending this world by itself.
    return session.notify('Synced with server world')
  }

  // The former world would replace the copy with its next state, so the player leaves it. A copy that no server plays
  // needs an id of its own here, or it would lie in the place of that world.
  const told = resolution.worldId ?? snapshot.manifest.worldId
  const isPlayed = told !== session.world.manifest.worldId
  const worldId = isPlayed ? told : randomPrefixedId('w_local')
  const copy = { ...snapshot, manifest: { ...snapshot.manifest, worldId } }
  if (isPlayed) connectToFork(session, worldId, resolution.inviteCode)
  else playOffline(session, stateOfSnapshot(copy))
  session.notify(`Saved offline work as ${copy.manifest.name}`)
  await session.keep(copy)
}

/** On the same server as before. */
function connectToFork(session: WorldwrightSession, worldId: string, inviteCode?: string) {
  const { httpOrigin, wsUrl } = session.connection ?? {}
  if (!httpOrigin || !wsUrl) return connectCloudWorld(session, worldId)
  const socketUrl = wsUrl.replace(/\/ws\/.*$/, `/ws/${encodeURIComponent(worldId)}`)
  const inviteUrl = inviteCode ? `${httpOrigin}/j/${inviteCode}` : httpOrigin
  connectWorldEndpoint(session, { worldId, wsUrl: socketUrl, httpOrigin, inviteUrl })
}
