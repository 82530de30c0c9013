import { Schema } from 'effect'
import { WorldChest, WorldPiece, type WorldState } from '../model.ts'
import { withInventory } from './chests.ts'
import { addItemStack, takeItemStack } from './item-stacks.ts'
import { withEntry, withoutEntry } from './verdict.ts'

type Reverted = Pick<WorldState, 'pieces' | 'chests' | 'players'>

const broken = Schema.fromJsonString(
  Schema.Struct({ piece: Schema.optional(WorldPiece), chest: Schema.optional(WorldChest) }),
)
const moved = Schema.fromJsonString(
  Schema.Struct({ itemId: Schema.String, itemName: Schema.String, qty: Schema.Finite }),
)
const decodeBroken = Schema.decodeUnknownResult(broken)
const decodeMoved = Schema.decodeUnknownResult(moved)

/** Takes back what somebody has built, broken, put and taken within the last `windowMs`, newest first. */
export function rollbackActorActions(state: WorldState, targetActorId: string, nowMs: number, windowMs: number) {
  const since = nowMs - Math.max(0, windowMs)
  const auditLog = [...state.auditLog]
  let world: Reverted = state
  let undoneCount = 0
  for (let index = auditLog.length - 1; index >= 0; index--) {
    const entry = auditLog[index]
    if (!entry || entry.undone || entry.actorId !== targetActorId || entry.wallTimeMs < since) continue
    const reverted = revert(world, entry)
    if (!reverted) continue
    world = reverted
    auditLog[index] = { ...entry, undone: true }
    undoneCount++
  }
  const { pieces, chests, players } = world
  return { pieces, chests, players, auditLog, undoneCount }
}

/** Nothing for acts that can't be taken back, and for entries of a strange history that don't say what was there. */
function revert(world: Reverted, entry: WorldState['auditLog'][number]): Reverted | undefined {
  const { action, targetId, actorId } = entry
  if (action === 'PlacePiece') {
    return {
      ...world,
      pieces: withoutEntry(world.pieces, targetId),
      chests: withoutEntry(world.chests, targetId),
    }
  }
  if (action === 'BreakPiece') {
    const told = decodeBroken(entry.beforeJson)
    if (told._tag === 'Failure') return undefined
    const { piece, chest } = told.success
    return {
      ...world,
      pieces: piece ? withEntry(world.pieces, piece.id, piece) : world.pieces,
      chests: chest ? withEntry(world.chests, chest.pieceId, chest) : world.chests,
    }
  }
  if (action !== 'ChestTake' && action !== 'ChestPut') return undefined

  const told = decodeMoved(entry.afterJson)
  if (told._tag === 'Failure') return undefined
  const { itemId, itemName, qty } = told.success
  const chest = world.chests.get(targetId)
  if (!chest) return world
  const isTake = action === 'ChestTake'
  const items = isTake
    ? addItemStack(chest.items, itemId, itemName, qty)
    : takeItemStack(chest.items, itemId, qty).items
  return {
    ...world,
    chests: withEntry(world.chests, targetId, { ...chest, items }),
    players: isTake
      ? withInventory(world, actorId, (carried) => takeItemStack(carried, itemId, qty).items)
      : world.players,
  }
}
