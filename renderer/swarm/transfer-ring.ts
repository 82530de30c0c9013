/*
 * Turns a transfer's state into the look and label of its status ring through one fixed table.
 */
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import type { StatusRingProps } from '../ui/primitives/status-ring.tsx'

/**
 * Keyed by the state's type: a new state without an entry fails to compile, so the lookup needs no
 * fallback.
 */
const rings: Readonly<Record<SwarmTransfer['state'], StatusRingProps>> = {
  downloading: { state: 'working', label: 'Downloading' },
  verifying: { state: 'working', label: 'Checking' },
  seeding: { state: 'semantic', tone: 'ok', label: 'Seeding' },
  paused: { state: 'semantic', tone: 'warn', label: 'Paused' },
  error: { state: 'semantic', tone: 'alert', label: 'Failed' },
  unshared: { state: 'idle', settled: true, label: 'Not shared' },
}

/** Says everywhere on the swarm's screens what a file is doing. */
export const swarmTransferStateLabel = (state: SwarmTransfer['state']): StatusRingProps => rings[state]
