import type { TavikDeadEnd, TavikHypothesis } from './ledger.ts'

/** What the model expects of a command, said before it runs. */
export interface TavikPrediction {
  readonly testsHypothesisId: string
  readonly approachSignature: string
  readonly expectedExit: number
  readonly expectedSignalSubstring?: string
}

export interface TavikAction {
  readonly approachSignature: string
  readonly isProductionSourceMutation: boolean
  readonly ranDistinguishingProbe: boolean
}

/** Of a command's output, in what is remembered of a failed approach. */
const longestEvidence = 140

/** Keeps competing explanations apart, and what has been proven wrong from being tried again. */
export class HypothesisTracker {
  readonly #active = new Map<string, TavikHypothesis>()
  readonly #deadEnds = new Map<string, TavikDeadEnd>()
  /** Those since which nothing was done: they would fail again. */
  readonly #blocked = new Set<string>()
  #predictions = 0
  #matched = 0

  addHypothesis(id: string, claim: string, distinguishingProbe?: string): void {
    this.#active.set(id, { id, claim, ...(distinguishingProbe ? { distinguishingProbe } : {}) })
  }

  removeHypothesis(id: string): boolean {
    return this.#active.delete(id)
  }

  /** A wrong prediction ends its hypothesis, and the approach with it. */
  recordPredictionOutcome(
    prediction: TavikPrediction,
    { actualExit, output, seq }: { readonly actualExit: number; readonly output: string; readonly seq: number },
  ): { readonly matched: boolean; readonly falsifiedNow: boolean } {
    const { approachSignature, expectedExit, expectedSignalSubstring: signal } = prediction
    this.#predictions++
    if (actualExit === expectedExit && (!signal || output.includes(signal))) {
      this.#matched++
      return { matched: true, falsifiedNow: false }
    }
    const expected = `exit=${expectedExit}${signal ? ` containing "${signal}"` : ''}`
    this.#active.delete(prediction.testsHypothesisId)
    this.seedFalsifiedDeadEnd(
      approachSignature,
      `Expected ${expected}, got exit=${actualExit}: ${output.slice(0, longestEvidence)}`,
      seq,
    )
    return { matched: false, falsifiedNow: true }
  }

  checkActionAdmissible(action: TavikAction): { readonly allowed: boolean; readonly reason?: string } {
    const deadEnd = this.#deadEnds.get(action.approachSignature)
    if (deadEnd && this.#blocked.has(action.approachSignature)) {
      const { witnessSeq, counterexampleSummary } = deadEnd
      return { allowed: false, reason: `falsified_dead_end_blocked (seq ${witnessSeq}: ${counterexampleSummary})` }
    }
    const competing = this.#active.size
    if (action.isProductionSourceMutation && competing >= 2 && !action.ranDistinguishingProbe) {
      const reason = `distinguishing_probe_required (${competing} competing active hypotheses; run a read-only probe first)`
      return { allowed: false, reason }
    }
    return { allowed: true }
  }

  /** How many predictions came true, in percent; 100 while there is none. */
  getPredictionCalibrationPct(): number {
    return this.#predictions === 0 ? 100 : Math.round((this.#matched * 1000) / this.#predictions) / 10
  }

  getPredictionCounts(): { readonly total: number; readonly matched: number } {
    return { total: this.#predictions, matched: this.#matched }
  }

  getActiveHypothesisCount(): number {
    return this.#active.size
  }

  seedFalsifiedDeadEnd(approachSignature: string, counterexampleSummary: string, witnessSeq: number): void {
    this.#deadEnds.set(approachSignature, { approachSignature, counterexampleSummary, witnessSeq })
    this.#blocked.add(approachSignature)
  }

  /** Something was done, so that what has failed may work. */
  allowRetries(): void {
    this.#blocked.clear()
  }

  /** The approach has worked. Says whether it was a dead end. */
  removeDeadEnd(approachSignature: string): boolean {
    return this.#deadEnds.delete(approachSignature)
  }

  exportSnapshot(): {
    readonly activeHypotheses: readonly TavikHypothesis[]
    readonly falsifiedDeadEnds: readonly TavikDeadEnd[]
  } {
    return { activeHypotheses: [...this.#active.values()], falsifiedDeadEnds: [...this.#deadEnds.values()] }
  }
}
