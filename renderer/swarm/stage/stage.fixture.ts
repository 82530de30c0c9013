import type { LocalModelDownloadView } from '#shared/contracts/local-model.ts'
import { decodeSwarmSeedingSnapshot, type SwarmSeedingStatus } from '#shared/contracts/swarm.ts'

const noDownload: LocalModelDownloadView = {
  active: false,
  variantId: null,
  phase: 'idle',
  pct: 0,
  verifyPct: 0,
  downloadedBytes: 0,
  totalBytes: 0,
  bytesPerSec: 0,
  etaSeconds: null,
}

/** What the swarm client does, as the page reads it from the host. */
export const seedingOf = (told: object): SwarmSeedingStatus => decodeSwarmSeedingSnapshot(told, noDownload, [])
