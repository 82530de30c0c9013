import type { ItemStack } from '../model.ts'

type Items = readonly ItemStack[]

/** A stack that is there already keeps its name. */
export function addItemStack(items: Items, itemId: string, name: string, qty: number): Items {
  const isThere = items.some((stack) => stack.itemId === itemId)
  const added = isThere
    ? items.map((stack) => (stack.itemId === itemId ? { ...stack, qty: stack.qty + qty } : stack))
    : [...items, { itemId, name, qty }]
  return added.filter((stack) => stack.qty > 0)
}

/** Nothing is taken when there is less than was asked for. */
export function takeItemStack(items: Items, itemId: string, qty: number) {
  const found = items.find((stack) => stack.itemId === itemId)
  if (!found || found.qty < qty) return { ok: false, removedName: itemId, items }
  return { ok: true, removedName: found.name, items: addItemStack(items, itemId, found.name, -qty) }
}
