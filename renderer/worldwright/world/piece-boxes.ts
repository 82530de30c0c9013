import { type Box, makeAabb } from '../sim/movement.ts'
import type { PieceKind, WorldPiece, WorldState } from './model.ts'

/** Half of the width, height and depth of each kind. */
const halfSizes: Readonly<Record<PieceKind, readonly [number, number, number]>> = {
  hab_wall: [1, 1.1, 0.35],
  solar_panel: [1.15, 0.55, 0.85],
  chest: [0.55, 0.45, 0.45],
  beacon: [0.4, 1.8, 0.4],
  bridge: [1.4, 0.2, 1.4],
  rover_pad: [2.2, 0.15, 2.2],
  supply_crate: [0.65, 0.65, 0.65],
  battery_pedestal: [0.45, 0.65, 0.45],
}

/** What people bump into. Turning a piece doesn't turn its box. */
export function pieceCollisionBox({ id, kind, x, y, z }: WorldPiece): Box {
  const [halfWidth, halfHeight, halfDepth] = halfSizes[kind]
  return makeAabb(x, y + halfHeight, z, halfWidth, halfHeight, halfDepth, id)
}

const known = new WeakMap<WorldState['pieces'], readonly Box[]>()
/** Nearly all pieces stay as they are when the world gets another one. */
const knownOfPiece = new WeakMap<WorldPiece, Box>()

/** The boxes of all pieces. They are needed in each tick, and change only when a piece does. */
export function collisionBoxes(pieces: WorldState['pieces']): readonly Box[] {
  const boxes = known.get(pieces) ?? Array.from(pieces.values(), boxOf)
  known.set(pieces, boxes)
  return boxes
}

function boxOf(piece: WorldPiece): Box {
  const made = knownOfPiece.get(piece)
  if (made) return made
  const box = pieceCollisionBox(piece)
  knownOfPiece.set(piece, box)
  return box
}
