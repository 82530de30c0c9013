/*
 * Turns input frames into new player states without changing the world passed in. A tick groups
 * the frames by actor and chains each player's through `stepPlayer`, which gives `stepCharacter`
 * the terrain, the boxes and the mod pack's movement values. The predictor calls `stepPlayer` too,
 * so replayed inputs follow the same rules.
 */
import { defaultContentPack, resolveModPack } from '../world/content-pack.ts'
import type { ContentPack, PlayerState, WorldState } from '../world/model.ts'
import { collisionBoxes } from '../world/piece-boxes.ts'
import { sampleTerrainHeight } from '../world/terrain.ts'
import { type Box, type SimInputFrame, stepCharacter } from './movement.ts'

/** Moves one player by one step. Without input they stand, or fall. */
export function stepPlayer(
  world: WorldState,
  player: PlayerState,
  frame: SimInputFrame | undefined,
  seconds: number,
  contentPack: ContentPack = defaultContentPack,
  boxes: readonly Box[] = collisionBoxes(world.pieces),
): PlayerState {
  const { seed, generatorVersion, modPackId, customModPacks } = world.manifest
  const { gravity, jumpVelocity, moveSpeed } = resolveModPack(modPackId, contentPack, customModPacks)
  const moved = stepCharacter(
    player,
    frame ?? { moveX: 0, moveZ: 0, jump: false, yaw: player.yaw },
    seconds,
    (x, z) => sampleTerrainHeight(seed, x, z, generatorVersion),
    boxes,
    { gravity, jumpVelocity, moveSpeed },
  )
  // An older frame never lowers the number: after 12, frame 10 leaves 12. The predictor drops its
  // waiting inputs up to this number.
  const lastProcessedSeq = frame ? Math.max(player.lastProcessedSeq ?? 0, frame.seq) : player.lastProcessedSeq
  return { ...player, ...moved, ...(lastProcessedSeq !== undefined && { lastProcessedSeq }) }
}

/** Moves everybody by one tick. Each frame of a player counts as a whole step, in the order in which they were made. */
export function stepWorldTick(
  world: WorldState,
  tick: number,
  seconds: number,
  frames: readonly SimInputFrame[],
  contentPack: ContentPack = defaultContentPack,
): WorldState {
  const framesOf = Map.groupBy(frames, ({ actorId }) => actorId)
  const players = new Map(world.players)
  for (const player of world.players.values()) {
    const own = framesOf.get(player.actorId)?.toSorted((a, b) => a.seq - b.seq)
    // Someone disconnected stays where they are, unless frames of theirs are still in this tick.
    if (!own && !player.connected) continue
    // `[undefined]` makes one step without input; three frames make three steps, each starting
    // from the last one's result.
    const moved = (own ?? [undefined]).reduce(
      (state: PlayerState, frame) => stepPlayer(world, state, frame, seconds, contentPack),
      player,
    )
    players.set(player.actorId, moved)
  }
  return { ...world, tick, players }
}
