/*
 * Turns a model's raw probability into a calibrated one by looking up the bin it falls into.
 * Before the lookup, the map has to match the live model and question set, rest on enough samples
 * and have well-formed bins. The first check that fails decides the reason, and it comes back as a
 * result instead of being thrown. The lookup relies on the bin check having passed.
 */
import { isUnitProbability } from './decision-settings.ts'
import type { CalibrationMap } from './decisions.ts'

export interface CalibrationRequest {
  readonly modelIdentity: string
  readonly questionSetDigest: string
  readonly rawProbability: number
  readonly minSamples?: number
  readonly positiveLabel?: string
  readonly negativeLabel?: string
}

export type CalibrationResult =
  | {
      readonly ok: true
      readonly rawProbability: number
      readonly calibratedProbability: number
      readonly calibratedProbs: Readonly<Record<string, number>>
      readonly binIndex: number
    }
  | { readonly ok: false; readonly reason: CalibrationRefusal; readonly error: string }

export type CalibrationRefusal =
  'identity_mismatch' | 'digest_mismatch' | 'insufficient_samples' | 'invalid_bins' | 'invalid_probability'

const fewestSamples = 20

export function applyCalibrationMap(map: CalibrationMap, live: CalibrationRequest): CalibrationResult {
  const { negativeLabel = 'false', positiveLabel = 'true', rawProbability } = live
  const refused = (reason: CalibrationRefusal, why: string): CalibrationResult => ({
    ok: false,
    reason,
    error: `Refusing calibration map: ${why}`,
  })
  // A blank identity is refused even when both sides are blank. Otherwise the two must be equal to
  // the letter, surrounding blanks included.
  if (!map.modelIdentity.trim() || map.modelIdentity !== live.modelIdentity) {
    return refused('identity_mismatch', `pinned modelIdentity "${map.modelIdentity}" !== live "${live.modelIdentity}"`)
  }
  if (!map.questionSetDigest.trim() || map.questionSetDigest !== live.questionSetDigest) {
    const why = `pinned questionSetDigest "${map.questionSetDigest}" !== live "${live.questionSetDigest}"`
    return refused('digest_mismatch', why)
  }
  // A request for 5 samples still needs 20, and one for 50.9 needs 50.
  const floor = Math.max(fewestSamples, Math.floor(live.minSamples ?? 0))
  if (!Number.isInteger(map.sampleCount) || map.sampleCount < floor) {
    return refused('insufficient_samples', `sampleCount ${map.sampleCount} < floor ${floor}`)
  }
  const problem = validateCalibrationBins(map.binEdges, map.binValues)
  if (problem) return refused('invalid_bins', problem)
  if (!isUnitProbability(rawProbability)) {
    const error = `Invalid rawProbability ${rawProbability}: must be finite in [0, 1]`
    return { ok: false, reason: 'invalid_probability', error }
  }
  // With edges 0, 0.5 and 1, a probability of 0.5 falls into bin 1. A probability of 1 finds the
  // last edge, index 2, and is brought back to bin 1.
  const binIndex = findCalibrationBin(rawProbability, map.binEdges)
  const calibratedProbability = map.binValues[binIndex]!
  const calibratedProbs = { [positiveLabel]: calibratedProbability, [negativeLabel]: 1 - calibratedProbability }
  return { ok: true, rawProbability, calibratedProbability, calibratedProbs, binIndex }
}

/** What is wrong with the bins; null when nothing is. */
export function validateCalibrationBins(edges: readonly number[], values: readonly number[]): string | null {
  if (edges.length < 2) return 'binEdges must contain at least 2 boundary points'
  // With these ends, each probability from 0 to 1 has an edge at or below it, so the search for a
  // bin finds one.
  if (edges[0] !== 0 || edges.at(-1) !== 1) return 'binEdges must start at 0 and end at 1'
  for (const [index, edge] of edges.entries()) {
    // This has to come before the comparison below, which NaN would slip through.
    if (!isUnitProbability(edge)) return `binEdges[${index}] (${edge}) must be finite in [0, 1]`
    if (index > 0 && edge <= edges[index - 1]!) {
      return `binEdges must be strictly ascending (index ${index - 1} >= index ${index})`
    }
  }
  // Three edges bound two bins, so they need two values.
  if (values.length !== edges.length - 1) {
    return `binValues length (${values.length}) must equal binEdges.length - 1 (${edges.length - 1})`
  }
  const wrong = values.findIndex((value) => !isUnitProbability(value))
  return wrong < 0 ? null : `binValues[${wrong}] (${values[wrong]}) must be finite in [0, 1]`
}

/** Each bin begins at its lower edge; the last one also holds its upper edge. */
const findCalibrationBin = (probability: number, edges: readonly number[]) =>
  Math.min(
    edges.findLastIndex((edge) => edge <= probability),
    edges.length - 2,
  )
