import type { WorldState } from '../world/model.ts'

const REACH = 4.6
/** To either side of where the player looks. What lies further round isn't meant. */
const FACING_ANGLE = Math.PI / 2
/** Radians away from the player's look weigh as much as these metres. */
const METRES_A_RADIAN = 3

/** What a player would break or open, seen from above: of the pieces within reach the one that they face. */
export function findNearestPieceId({ players, pieces }: WorldState, actorId: string): string | undefined {
  const player = players.get(actorId)
  if (!player) return undefined
  let meant: string | undefined
  let least = Number.POSITIVE_INFINITY
  for (const { id, x, z } of pieces.values()) {
    const [right, ahead] = turned(x - player.x, z - player.z, player.yaw)
    const distance = Math.hypot(right, ahead)
    const angle = Math.abs(Math.atan2(right, ahead))
    const isUnderfoot = distance < 0.5
    if (distance >= REACH || (angle > FACING_ANGLE && !isUnderfoot)) continue
    const weight = distance + angle * METRES_A_RADIAN
    if (weight < least) [meant, least] = [id, weight]
  }
  return meant
}

/** The same way as the player sees it. With a yaw of 0 they look towards smaller z. */
function turned(x: number, z: number, yaw: number): [right: number, ahead: number] {
  const [sin, cos] = [Math.sin(yaw), Math.cos(yaw)]
  return [x * cos - z * sin, -x * sin - z * cos]
}
