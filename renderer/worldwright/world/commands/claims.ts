/*
 * Keeps protected zones and answers whether one of them forbids an act at a place. Building and
 * chest commands come in through refusalOfClaim, which lifts the point a little, asks
 * findBlockingClaim and words the refusal. No answer means that no zone objects; it grants nothing
 * else, so callers still check ownership and locks themselves.
 */
import { pointInAabb } from '../../sim/movement.ts'
import type { WorldCommandOf } from '../commands.ts'
import type { WorldClaim, WorldRole, WorldState } from '../model.ts'
import { isWorldManager, roleOfActor } from '../roles.ts'
import { accepted, type CommandResult, refused, withEntry } from './verdict.ts'

/**
 * These are also the names of the flags in a claim, so an act can be looked up there directly.
 */
type Forbidden = 'noBreak' | 'noPlace' | 'noChestLoot'

/** The first protected zone that forbids somebody an act at a place. */
export function findBlockingClaim(
  state: WorldState,
  actorId: string,
  x: number,
  y: number,
  z: number,
  act: Forbidden,
): WorldClaim | undefined {
  // Managers pass through every zone, including those that another manager made.
  if (isWorldManager(roleOfActor(state, actorId))) return undefined
  // Where zones overlap, one that objects is enough, and the oldest in the map's order gives its
  // label to the refusal. Being allowed in one zone does not help against another.
  return [...state.claims.values()].find(
    (claim) =>
      claim[act] &&
      claim.ownerActorId !== actorId &&
      !claim.allowedActors.includes(actorId) &&
      pointInAabb(x, y, z, boxOf(claim)),
  )
}

/** The refusal of an act at a piece, if a zone forbids it. What counts is a point just above the piece's bottom. */
export function refusalOfClaim(
  state: WorldState,
  actorId: string,
  { x, y, z }: { x: number; y: number; z: number },
  act: Forbidden,
): CommandResult | undefined {
  // A piece standing exactly on a zone's top, say at y 10, is tested at 10.5 and so counts as
  // outside, while one at 9.5 is tested at 10 and counts as inside.
  const claim = findBlockingClaim(state, actorId, x, y + 0.5, z, act)
  if (!claim) return undefined
  const zone = act === 'noChestLoot' ? 'Protected chest zone' : 'Protected zone'
  return refused(state, `${zone} "${claim.label}" by ${claim.ownerName}`, 'protected_buzz')
}

export function createClaim(state: WorldState, role: WorldRole, command: WorldCommandOf<'CreateClaim'>): CommandResult {
  if (!isWorldManager(role)) {
    return refused(state, 'Only Owner or Co-Owner can create protected claims.', 'protected_buzz')
  }
  const { claimId, actorId, actorName, label, x0, y0, z0, x1, y1, z1, noBreak, noPlace, noChestLoot } = command
  const corners = { x0, y0, z0, x1, y1, z1 }
  const acts = { noBreak, noPlace, noChestLoot, allowedActors: command.allowedActors }
  // The corners are stored as they were given, in either order. They are sorted when a point is
  // tested.
  const claim = { id: claimId, label, ownerActorId: actorId, ownerName: actorName, ...corners, ...acts }
  // The history places the zone at the middle of its x and z but at the height of its first
  // corner.
  return accepted(
    { ...state, claims: withEntry(state.claims, claimId, claim) },
    {
      action: 'CreateClaim',
      by: command,
      targetId: claimId,
      at: { x: (x0 + x1) / 2, y: y0, z: (z0 + z1) / 2 },
      summary: `${actorName} created protected claim "${label}"`,
      after: claim,
    },
    'place',
  )
}

/**
 * Corners of y 20 and -10 become a range from -10 to 20. Unsorted, the lower bound would lie above
 * the upper one and no point could be inside.
 */
const boxOf = ({ x0, y0, z0, x1, y1, z1 }: WorldClaim) => ({
  minX: Math.min(x0, x1),
  minY: Math.min(y0, y1),
  minZ: Math.min(z0, z1),
  maxX: Math.max(x0, x1),
  maxY: Math.max(y0, y1),
  maxZ: Math.max(z0, z1),
})
