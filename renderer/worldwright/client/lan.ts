/*
 * Moves the session's world to a server nearby or to the cloud, and joins worlds that others play.
 * Hosting and promoting both give handOver a function that sends the snapshot, and connect to the
 * new place only once that has been answered; a failure ends in a notice instead. Typed text is
 * sorted first: a code goes on to the invites, an address has to resolve to a world before it is
 * joined.
 */
import { parseJoinInput } from '../net/join-input.ts'
import {
  type LanJoinTarget,
  listLanWorlds,
  promoteLanWorldToCloud,
  resolveLanJoin,
  startLanHost,
  stopLanHost,
} from '../net/lan-worlds.ts'
import { stateOfSnapshot } from '../world/snapshot.ts'
import { connectCloudWorld, connectWorldEndpoint } from './connection.ts'
import { loadInviteCode } from './invites.ts'
import { handOver } from './outage.ts'
import { inviteFields } from './qr-code.ts'
import type { WorldwrightSession } from './session.ts'

/** Playing together on a network at home or at school, without the cloud. */

/** Says nothing where there is no server to ask: it also runs by itself. */
export async function refreshLanWorlds(session: WorldwrightSession): Promise<void> {
  session.patch({ lanWorlds: await listLanWorlds() })
}

/** Gives the world to the server that the page came from, which plays it for everybody nearby. */
export async function hostWorldOnLan(session: WorldwrightSession): Promise<void> {
  // While a hand-over is under way a further call does nothing, so a second click doesn't send the
  // world twice.
  if (session.sinceHandedOver || !session.hasServer()) return
  try {
    const lanHost = await handOver(session, (snapshot) => startLanHost(snapshot, ownerOf(session)))
    const { worldId, wsUrl, lanUrl, qrSvg } = lanHost
    connectWorldEndpoint(session, { worldId, wsUrl, httpOrigin: new URL(lanUrl).origin, inviteUrl: lanUrl })
    session.patch({ lanHost, inviteUrl: lanUrl, inviteQrSvg: qrSvg, openPanel: 'share' })
    session.notify('LAN host live')
    await refreshLanWorlds(session)
  } catch {
    session.notify('LAN host unavailable', 'warn')
  }
}

/**
 * Id and socket are enough to join. Without a lanUrl the origin comes from the socket's address,
 * and without a name the notice says "LAN world".
 */
export type LanTarget = Pick<LanJoinTarget, 'worldId' | 'wsUrl'> & Partial<Pick<LanJoinTarget, 'lanUrl' | 'worldName'>>

export function joinLanWorld(session: WorldwrightSession, { worldId, wsUrl, lanUrl, worldName }: LanTarget): void {
  const httpOrigin = lanUrl && URL.canParse(lanUrl) ? new URL(lanUrl).origin : originOfSocket(wsUrl)
  const inviteUrl = lanUrl || httpOrigin
  connectWorldEndpoint(session, { worldId, wsUrl, httpOrigin, inviteUrl })
  session.patch({ ...inviteFields(inviteUrl), openPanel: 'none', pendingInvite: undefined })
  session.playCue('unlock_chime')
  session.notify(`Joined ${worldName || 'LAN world'}`)
}

/** "ws://192.168.1.5:8080/ws/w_1" is played by "http://192.168.1.5:8080". */
export const originOfSocket = (wsUrl: string) => wsUrl.replace(/^ws/i, 'http').replace(/\/ws\/.*$/, '')

/** What somebody has typed: the address of a server nearby, an invite link or its code. */
export async function joinLanOrInvite(session: WorldwrightSession, typed: string): Promise<void> {
  const parsed = parseJoinInput(typed)
  if (!parsed) {
    // An empty field is passed over in silence; only text that can't be read gets a notice.
    if (typed.trim()) session.notify('This is no invite, and no address', 'warn')
    return
  }
  if (parsed.kind === 'invite-code') return loadInviteCode(session, parsed.code)
  const target = await resolveLanJoin(typed)
  if (target) joinLanWorld(session, target)
  else session.notify('LAN host not found', 'error')
}

export async function promoteLanToCloud(session: WorldwrightSession): Promise<void> {
  if (session.sinceHandedOver) return
  const { lanHost } = session.state
  // Read before the first wait, so that it names the world where it is played now, not where the
  // session connects later.
  const from = { lanOrigin: session.serverOrigin, worldId: session.world.manifest.worldId }
  try {
    const cloud = await handOver(session, (snapshot) => promoteLanWorldToCloud({ ...from, snapshot }, ownerOf(session)))
    // Stopped only after the cloud has taken the world. If that fails, the catch leaves the LAN
    // host running.
    if (lanHost) void stopLanHost(lanHost.worldId)
    void session.keep(cloud.snapshot)
    connectCloudWorld(session, cloud.worldId)
    // Shows the snapshot that the cloud sent back, not the one that was given to it.
    const shown = session.showing(stateOfSnapshot(cloud.snapshot))
    session.patch({ ...shown, ...inviteFields(cloud.inviteUrl), lanHost: undefined, openPanel: 'share' })
    session.notify('Moved to cloud')
  } catch {
    session.notify('Cloud server unreachable', 'warn')
  }
}

/**
 * Whoever hands the world over is named as its owner: this comes from the player's identity, not
 * from the world's manifest.
 */
export function ownerOf({ state }: WorldwrightSession) {
  const { actorId, displayName, pubKey } = state.identity
  return { ownerActorId: actorId, ownerName: displayName, ownerPubKey: pubKey }
}
