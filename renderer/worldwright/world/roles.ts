import type { WorldManifest, WorldRole, WorldState } from './model.ts'

/** Who owns the world is its owner, whatever the list of members says. Strangers may build. */
export function roleOfActor(
  { manifest, members }: { manifest: Pick<WorldManifest, 'ownerActorId'>; members: WorldState['members'] },
  actorId: string,
): WorldRole {
  return actorId === manifest.ownerActorId ? 'owner' : (members.get(actorId)?.role ?? 'builder')
}

export const isWorldManager = (role: WorldRole) => role === 'owner' || role === 'co_owner'

export const isModeratorOrAbove = (role: WorldRole) => isWorldManager(role) || role === 'moderator'

/** A person who comes back with another id is known by their key. */
export function isActorBanned({ bans }: Pick<WorldState, 'bans'>, actorId: string, pubKey = ''): boolean {
  return bans.has(actorId) || (pubKey !== '' && [...bans.values()].some((ban) => ban.pubKey === pubKey))
}
