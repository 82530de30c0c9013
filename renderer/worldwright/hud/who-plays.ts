/*
 * Tells whether the player at this screen manages the world, looking the role up by actor when the
 * world's players don't include them, and whether a given player counts as present.
 */
import type { WorldwrightClientState } from '../client/state.ts'
import type { PlayerState } from '../world/model.ts'
import { isWorldManager, roleOfActor } from '../world/roles.ts'

/** Whether the player may run this world. */
export function isManager({ world, identity: { actorId } }: WorldwrightClientState): boolean {
  return isWorldManager(world.players.get(actorId)?.role ?? roleOfActor(world, actorId))
}

export const isPresent = (player: PlayerState) => player.connected || player.inReconnectHold
