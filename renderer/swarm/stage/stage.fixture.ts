import { noDownload } from '#shared/contracts/local-model.ts'
import { decodeSwarmSeedingSnapshot, type SwarmSeedingStatus } from '#shared/contracts/swarm.ts'

/** What the swarm client does, as the page reads it from the host. */
export const seedingOf = (told: object): SwarmSeedingStatus => decodeSwarmSeedingSnapshot(told, noDownload, [])
