import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import type { SwarmPyramidGroup } from '#shared/swarm/pyramid.ts'

/** Words of category names that say nothing of a model. */
const vagueWords = new Set('and the for with other llms text image video models unknown'.split(' '))

/** Whether the person shares or fetches something of this group. Of categories one can only guess it by names. */
export function swarmGroupHasTransfers(group: SwarmPyramidGroup, transfers: readonly SwarmTransfer[]): boolean {
  const isAny = (...states: SwarmTransfer['state'][]) => transfers.some(({ state }) => states.includes(state))
  if (group.id === 's:seeder') return isAny('seeding')
  if (group.id === 's:downloading') return isAny('downloading', 'verifying')
  if (group.kind !== 'category') return false
  const words = group.label.toLowerCase().split(/[^a-z\d]+/)
  const models = group.details?.topModels?.map((model) => model.slice(model.lastIndexOf('/') + 1).toLowerCase()) ?? []
  const signs = [
    ...words.filter((word) => word.length >= 3 && !vagueWords.has(word)),
    ...models.filter((model) => model.length >= 4),
  ]
  return transfers.some(({ displayName, filePath }) => {
    const text = `${displayName} ${filePath}`.toLowerCase()
    return signs.some((sign) => text.includes(sign))
  })
}
