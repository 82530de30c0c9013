/** Where a prompt could be answered, from the nearest on. Of equally useful ones the nearest counts. */
export type SidecarTier = 'local_brevlet' | 'local_zuzurav' | 'cloud_neon'

export interface RoutedPrompt {
  readonly promptTokens: number
  readonly estimatedFilesToTouch: number
  /** A small job, such as finding a title. */
  readonly isAuxiliarySystemOneTask: boolean
  readonly requiresMultiRepoOrDeepRefactor: boolean
  /**
   * Rules out cloud_neon, whatever the scores say.
   */
  readonly offlineLocalOnlyMode: boolean
  readonly localBrevletHealthy: boolean
  readonly localZuzuravHealthy: boolean
}

export interface TierScore {
  readonly tier: SidecarTier
  readonly pSuccess: number
  readonly priceUsd: number
  readonly latencySec: number
  readonly expectedUtility: number
}

/**
 * In dollars: the 1.6 seconds of cloud_neon weigh as much as a price of 0.032.
 */
const worthOfSecond = 0.02

/** Weighs how likely each model is to succeed against what it costs in money and time. */
export function routeSidecarTier(prompt: RoutedPrompt): {
  readonly chosenTier: SidecarTier
  readonly scores: readonly TierScore[]
  readonly reason: string
} {
  const { offlineLocalOnlyMode: isOffline, promptTokens } = prompt
  // Runs from 0 to 7.2. Files stop counting at the seventh and tokens at 32,000. One file and 400
  // tokens give 0.45 + 0.025 = 0.475.
  const difficulty =
    (prompt.requiresMultiRepoOrDeepRefactor ? 2.2 : 0) +
    Math.min(3, 0.45 * prompt.estimatedFilesToTouch) +
    Math.min(2, promptTokens / 16_000)
  // Outside small jobs this tier starts below zero and falls fastest with difficulty.
  const brevlet = prompt.isAuxiliarySystemOneTask ? 2.4 - 0.6 * difficulty : -0.8 - 1.1 * difficulty
  // Prompts below about 667 tokens pay the minimum.
  const cloudPrice = Math.max(0.002, (promptTokens / 1000) * 0.003)
  const scores = [
    scoreOf('local_brevlet', brevlet, 0, 0.08),
    scoreOf('local_zuzurav', 1.35 - 0.75 * difficulty, 0, 0.85),
    scoreOf('cloud_neon', 2.85 - 0.22 * difficulty, cloudPrice, 1.6),
  ] as const
  const [small, local, cloud] = scores
  // There is an answer even if no tier is reported healthy: local_zuzurav when offline, otherwise
  // cloud_neon. The health flags only decide which others may beat it.
  let best: TierScore = isOffline ? local : cloud
  const reachable = [prompt.localBrevletHealthy && small, prompt.localZuzuravHealthy && local, !isOffline && cloud]
  for (const score of reachable) if (score && score.expectedUtility > best.expectedUtility) best = score
  const { expectedUtility, tier: chosenTier } = best
  const reason = isOffline
    ? `offline_local_only_consent:${chosenTier}`
    : `max_expected_utility:${chosenTier}(${expectedUtility.toFixed(4)})`
  return { chosenTier, scores, reason }
}

function scoreOf(tier: SidecarTier, points: number, priceUsd: number, latencySec: number): TierScore {
  const pSuccess = clampedLogistic(points)
  // Success is worth 1, so the utility is the chance less the price and the time. At a difficulty
  // of 0.475, local_zuzurav gets 0.7298 - 0.017 = 0.7128.
  const expectedUtility = rounded(pSuccess - (priceUsd + worthOfSecond * latencySec))
  return { tier, pSuccess: rounded(pSuccess), priceUsd, latencySec, expectedUtility }
}

/**
 * Maps points to a chance between 0 and 1, with 0 points giving 0.5. The clamp keeps the
 * exponential finite.
 */
const clampedLogistic = (value: number) => 1 / (1 + Math.exp(-Math.min(40, Math.max(-40, value))))
const rounded = (value: number) => Math.round(value * 10_000) / 10_000
