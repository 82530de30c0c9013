import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'

/** How fast model files came and went at one moment, in bytes a second. */
export interface SwarmSpeed {
  readonly atMs: number
  readonly down: number
  readonly up: number
}

const MOST_SPEEDS = 48
const LEAST_APART_MS = 1000

/** The newest stands last. They are noted also while nobody looks at them. */
export function noteSwarmSpeed(
  speeds: readonly SwarmSpeed[],
  status: SwarmSeedingStatus | undefined,
  atMs: number,
): readonly SwarmSpeed[] {
  const last = speeds.at(-1)
  if (!status || (last && atMs - last.atMs < LEAST_APART_MS)) return speeds
  const speed = { atMs, down: status.downloadBytesPerSec ?? 0, up: status.uploadBytesPerSec }
  return [...speeds, speed].slice(-MOST_SPEEDS)
}
