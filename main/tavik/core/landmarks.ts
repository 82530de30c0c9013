/*
 * Tracks which subgoals have been proven by a check and whether work is stalling. Subgoals are
 * registered first; recordStepCheck then takes each step's exit code, locks a subgoal on its first
 * pass, and marks a locked one as broken when it fails later. The counts drawn from this state are
 * what evaluateReversibilityGate uses to hold back irreversible effects, and unlockSubgoals resets
 * the proofs while keeping the registrations.
 */
import type { TavikSubgoal } from './ledger.ts'

interface Landmark {
  readonly title: string
  readonly verifyCommand: string
  /**
   * Undefined until the first pass; later passes leave the number alone.
   */
  lockedAtSeq?: number
  /** It was reached, and its last check has failed. */
  isBroken?: boolean
}

export interface LandmarkCounts {
  /** Some check has passed. */
  readonly hasReversiblePass: boolean
  readonly totalSubgoals: number
  readonly lockedSubgoals: number
  readonly unlockedSubgoals: number
  /** Locked ones whose check fails now. */
  readonly regressedSubgoals: number
}

/** Steps towards a goal. Each has a command that proves it, and stays reached once that has passed. */
export class LandmarkGuard {
  readonly #landmarks = new Map<string, Landmark>()
  readonly #stallLimit: number
  #stepsSinceLock = 0
  #hasReversiblePass = false

  constructor(stallLimit = 6) {
    // With a limit of 1, every step that locks nothing would count as a stall.
    this.#stallLimit = Math.max(2, stallLimit)
  }

  /** Only the first registration of an id counts. */
  registerSubgoal(id: string, title: string, verifyCommand: string): void {
    if (!this.#landmarks.has(id)) this.#landmarks.set(id, { title, verifyCommand })
  }

  /**
   * Takes the result of one step. A null or unknown subgoal still counts as a step, and its pass
   * still sets the reversible pass; a null exit code means no verdict.
   */
  recordStepCheck(
    subgoalId: string | null,
    exitCode: number | null,
    seq: number,
  ): { readonly lockedCount: number; readonly regressedLockedSubgoal: boolean; readonly stalled: boolean } {
    const hasPassed = exitCode === 0
    if (hasPassed) this.#hasReversiblePass = true
    const landmark = subgoalId === null ? undefined : this.#landmarks.get(subgoalId)
    // Read before the lock is set below, so that a first pass can be told from a repeated one.
    const wasLocked = landmark?.lockedAtSeq !== undefined
    if (landmark && hasPassed && !wasLocked) {
      landmark.lockedAtSeq = seq
      this.#stepsSinceLock = 0
    } else {
      // A repeated pass of a locked subgoal lands here too: only a new lock is progress.
      this.#stepsSinceLock++
    }
    // A later pass clears the flag, and without a verdict the flag stays as it was.
    if (landmark && exitCode !== null) landmark.isBroken = wasLocked && !hasPassed
    return {
      lockedCount: this.getLandmarkCounts().lockedSubgoals,
      regressedLockedSubgoal: wasLocked && exitCode !== null && !hasPassed,
      stalled: this.#stepsSinceLock >= this.#stallLimit,
    }
  }

  /** What the checks have proven was taken back. */
  unlockSubgoals(): void {
    for (const landmark of this.#landmarks.values())
      Object.assign(landmark, { lockedAtSeq: undefined, isBroken: false })
    this.#hasReversiblePass = false
    this.#stepsSinceLock = 0
  }

  canExecuteIrreversibleEffect(): { readonly allowed: boolean; readonly reason?: string } {
    if (!this.#hasReversiblePass) {
      return { allowed: false, reason: 'irreversible_effect_blocked_until_reversible_check_passes' }
    }
    // Finds the first unlocked subgoal in order of registration, to name it. With no subgoals
    // registered, one passed check is enough.
    const open = [...this.#landmarks.values()].find(({ lockedAtSeq }) => lockedAtSeq === undefined)
    return open ? { allowed: false, reason: `subgoal_unlocked:${open.title}` } : { allowed: true }
  }

  getLandmarkCounts(): LandmarkCounts {
    const totalSubgoals = this.#landmarks.size
    const lockedSubgoals = [...this.#landmarks.values()].filter(({ lockedAtSeq }) => lockedAtSeq !== undefined).length
    return {
      hasReversiblePass: this.#hasReversiblePass,
      totalSubgoals,
      lockedSubgoals,
      unlockedSubgoals: totalSubgoals - lockedSubgoals,
      regressedSubgoals: [...this.#landmarks.values()].filter(({ isBroken }) => isBroken).length,
    }
  }

  exportSubgoals(): readonly TavikSubgoal[] {
    return [...this.#landmarks].map(([id, { title, verifyCommand, lockedAtSeq }]) => ({
      id,
      title,
      verifyCommand,
      ...(lockedAtSeq === undefined ? { status: 'pending' } : { status: 'verified_locked', lockedAtSeq }),
    }))
  }
}
