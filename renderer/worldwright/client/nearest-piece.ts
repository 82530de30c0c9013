import type { WorldState } from '../world/model.ts'

const REACH = 4.6

/** What a player would break or open: the nearest piece, seen from above. */
export function nearestPieceId({ players, pieces }: WorldState, actorId: string): string | undefined {
  const player = players.get(actorId)
  if (!player) return undefined
  let nearest: string | undefined
  let shortest = REACH
  for (const { id, x, z } of pieces.values()) {
    const distance = Math.hypot(x - player.x, z - player.z)
    if (distance < shortest) [nearest, shortest] = [id, distance]
  }
  return nearest
}
