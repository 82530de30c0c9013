import { subscription } from '#platform/page/index.ts'
import type { RsiLoop } from './records.ts'

export type RsiCardAction = 'select_cap' | 'start' | 'pause' | 'resume' | 'raise_cap'

/** What this page knows of a loop beyond its conversation. */
export interface RsiLoopOverride {
  /** As the cloud's last answer to the page told it; null before the first. */
  readonly loop: RsiLoop | null
  /** What the cloud is being asked to do. */
  readonly busyAction: RsiCardAction | null
  /** The monthly cap that is being set. */
  readonly selectingCapMicros: number | null
}

/** By the id of the loop. */
export type RsiLoopOverrides = Readonly<Record<string, RsiLoopOverride>>

const nothingKnown: RsiLoopOverride = { loop: null, busyAction: null, selectingCapMicros: null }

// One for the page: the cards under replies and the panel beside them show the same loops.
let overrides: RsiLoopOverrides = {}
const followers = new Set<(overrides: RsiLoopOverrides) => void>()

export const rsiLoopOverrides = (): RsiLoopOverrides => overrides

export function setRsiLoopOverride(loopId: string, change: Partial<RsiLoopOverride>): void {
  overrides = { ...overrides, [loopId]: { ...nothingKnown, ...overrides[loopId], ...change } }
  for (const follow of followers) follow(overrides)
}

/** Tells what is known now, and each change of it. */
export const FollowLoopOverrides = subscription<RsiLoopOverrides>('rsi/FollowLoopOverrides', (emit) => {
  followers.add(emit)
  emit(overrides)
  return () => void followers.delete(emit)
})
