/*
 * Changes what is in chests and who may open them. The commands find the chest together with its
 * piece, since the piece gives the place for zones and history, and refuse when either is missing.
 * The item helpers return new lists, and the new chest and the new players go into one next state,
 * so no state in between can be seen. Storing asks for no rights, taking asks for the lock and
 * then the zones, and the lock can be turned by the chest's owner or a manager.
 */
import type { WorldCommandOf } from '../commands.ts'
import type { ItemStack, WorldRole, WorldState } from '../model.ts'
import { isWorldManager } from '../roles.ts'
import { refusalOfClaim } from './claims.ts'
import { addItemStack, takeItemStack } from './item-stacks.ts'
import { accepted, bumped, type CommandResult, protectedBy, refused, withEntry } from './verdict.ts'

/** Into any chest, a locked one too. */
export function putIntoChest(state: WorldState, command: WorldCommandOf<'ChestPut'>): CommandResult {
  const { pieceId, actorId, actorName, itemId, itemName, qty } = command
  const { chest, piece } = chestOf(state, pieceId)
  if (!chest || !piece) return refused(state, 'Chest not found.')
  // Taking is adding a negative amount in the item helpers, so a quantity below zero would turn
  // storing into taking.
  if (qty <= 0) return refused(state, 'Quantity must be positive.')

  // The name in the command counts just for a new stack. With 5 "Ore" in the chest, 2 more of the
  // same id under another name make 7 "Ore".
  const items = addItemStack(chest.items, itemId, itemName, qty)
  return accepted(
    {
      ...state,
      manifest: bumped(state, command),
      chests: withEntry(state.chests, pieceId, { ...chest, items }),
      players: withInventory(state, actorId, (carried) => takeItemStack(carried, itemId, qty).items),
    },
    {
      action: 'ChestPut',
      by: command,
      targetId: pieceId,
      at: piece,
      summary: `${actorName} stored ${qty}× ${itemName} in ${chest.label}`,
      before: chest.items,
      after: { itemId, itemName, qty },
    },
    'chest_open',
  )
}

export function takeFromChest(state: WorldState, role: WorldRole, command: WorldCommandOf<'ChestTake'>): CommandResult {
  const { pieceId, actorId, actorName, itemId, qty } = command
  const { chest, piece } = chestOf(state, pieceId)
  if (!chest || !piece) return refused(state, 'Chest not found.')
  if (qty <= 0) return refused(state, 'Quantity must be positive.')
  // The lock holds back everybody but the chest's owner and the managers. An open chest skips
  // this, whoever owns it.
  if (chest.locked && chest.ownerActorId !== actorId && !isWorldManager(role)) {
    return protectedBy(state, chest.ownerName)
  }
  // Asked even when the chest is unlocked or one's own, so a noChestLoot zone protects chests that
  // nobody locked.
  const refusal = refusalOfClaim(state, actorId, piece, 'noChestLoot')
  if (refusal) return refusal
  // All or nothing: 3 wanted from a stack of 2 fails and leaves the 2. A stack that comes down to
  // 0 disappears from the list. The name comes from the stack, as the command has none.
  const { ok, removedName: itemName, items } = takeItemStack(chest.items, itemId, qty)
  if (!ok) return refused(state, 'Not enough items in chest.')

  // The amount and name taken out above are put into the inventory here, in the same state. The
  // entry keeps the full list from before and just the difference as after.
  return accepted(
    {
      ...state,
      manifest: bumped(state, command),
      chests: withEntry(state.chests, pieceId, { ...chest, items }),
      players: withInventory(state, actorId, (carried) => addItemStack(carried, itemId, itemName, qty)),
    },
    {
      action: 'ChestTake',
      by: command,
      targetId: pieceId,
      at: piece,
      summary: `${actorName} took ${qty}× ${itemName} from ${chest.label}`,
      before: chest.items,
      after: { itemId, itemName, qty },
    },
    'chest_take',
  )
}

/**
 * Sets the lock to the value in the command instead of flipping it, so sending the same command
 * twice ends in the same lock.
 */
export function toggleChestLock(
  state: WorldState,
  role: WorldRole,
  command: WorldCommandOf<'ChestToggleLock'>,
): CommandResult {
  const { pieceId, actorId, actorName, locked } = command
  const { chest, piece } = chestOf(state, pieceId)
  if (!chest || !piece) return refused(state, 'Chest not found.')
  // The same people as for taking from a locked chest, but checked even while it is open.
  // Otherwise a stranger could lock an owner's open chest.
  if (chest.ownerActorId !== actorId && !isWorldManager(role)) return protectedBy(state, chest.ownerName)

  // The revision is left alone here, unlike when items move.
  return accepted(
    { ...state, chests: withEntry(state.chests, pieceId, { ...chest, locked }) },
    {
      action: 'ChestToggleLock',
      by: command,
      targetId: pieceId,
      at: piece,
      summary: `${actorName} ${locked ? 'locked' : 'unlocked'} ${chest.label}`,
      before: { locked: chest.locked },
      after: { locked },
    },
    'place',
  )
}

/** The players with another inventory for one of them. Who has no player carries nothing. */
export function withInventory(
  { players }: Pick<WorldState, 'players'>,
  actorId: string,
  change: (carried: readonly ItemStack[]) => readonly ItemStack[],
): WorldState['players'] {
  // Without a player the same map comes back, not a copy.
  const player = players.get(actorId)
  return player ? withEntry(players, actorId, { ...player, inventory: change(player.inventory) }) : players
}

/** A chest is there only while its piece is. */
const chestOf = ({ chests, pieces }: WorldState, pieceId: string) => ({
  chest: chests.get(pieceId),
  piece: pieces.get(pieceId),
})
