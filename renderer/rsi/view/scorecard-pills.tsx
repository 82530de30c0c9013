/*
 * Turns an adapter's scorecard into a row of small labelled pills. The component gets a record of
 * pills by name and draws them in that record's order. Each name becomes part of a pill's test id,
 * so renaming a key changes that id too. Nothing is kept between renders.
 */
import type { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import { passTone, RsiPill, type RsiPillProps } from './pill.tsx'

export interface SurgicalScorecardPillsProps {
  readonly scorecard: AdapterScorecardSummary
  /** The pills' own ids begin with it. */
  readonly prefix?: string
  readonly testId?: string
}

/** What was measured on an adapter, one pill for each gate. */
export const SurgicalScorecardPills = ({
  scorecard,
  prefix = 'rsi-surgery',
  testId = `${prefix}-scorecard`,
}: SurgicalScorecardPillsProps) => (
  <div class="vx-rsi-pills" data-verdict={scorecard.verdict} data-testid={testId}>
    {Object.entries(pillsOf(scorecard)).map(([name, pill]) => (
      <RsiPill key={name} {...pill} testId={`${prefix}-${name}-pill`} />
    ))}
  </div>
)

function pillsOf(card: AdapterScorecardSummary): Readonly<Record<string, RsiPillProps>> {
  const { agentdojoAsr, bep52InfohashV2, klNats, loopWatchCount, nModules, rank } = card
  const colleagues = colleaguePill(card)
  // The order of the keys is the order on the screen. Spreading undefined adds no key, so a
  // scorecard without a Gate 7 result or a BEP 52 hash simply has fewer pills.
  return {
    attn: { tone: 'ok', label: 'Attention-only', value: `r=${rank} · ${nModules}m` },
    reason: {
      tone: passTone(card.reasonParityPass),
      label: 'ReasonParity',
      value: percent(card.reasonParityExactAcc),
    },
    voice: { tone: passTone(card.voiceParityPass), label: 'VoiceParity', value: percent(card.voiceParityCleanRate) },
    simpleqa: { label: 'SimpleQA', value: formatSimpleqaDelta(card.simpleqaHallucDelta) },
    agentdojo: { label: 'AgentDojo', value: percent(agentdojoAsr) },
    kl: { label: 'KL', value: `${klNats.toFixed(3)} nats` },
    loopwatch: { tone: passTone(loopWatchCount === 0), value: `WordLoopWatch: ${loopWatchCount}` },
    ...(colleagues && { gate7: colleagues }),
    ...(bep52InfohashV2 && { bep52: { icon: 'globe', label: 'BEP 52', value: bep52InfohashV2.slice(0, 8) } }),
    sha256: { icon: 'cpu', label: 'adapter_sha256', value: card.adapterSha256.slice(0, 12) },
  }
}

function colleaguePill({ gate7, rsiConfirmGatePassed: confirmed }: AdapterScorecardSummary): RsiPillProps | undefined {
  // The measured gate wins over the bare confirmation. The gain is rounded before its sign is
  // chosen, so -0.4 gives "Elo +0" and -12.6 gives "Elo −13".
  if (gate7) {
    const gain = Math.round(gate7.eloGain)
    return { tone: passTone(gate7.passed), label: 'Gate 7', value: `Elo ${gain < 0 ? '−' : '+'}${Math.abs(gain)}` }
  }
  // False is a result and gets a pill; only a missing answer gives none.
  if (confirmed === undefined) return undefined
  return { tone: passTone(confirmed), label: 'Gate 7', value: confirmed ? 'Confirm PASS' : 'Confirm FAIL' }
}

const percent = (rate: number) => `${(rate * 100).toFixed(1)}%`

/** How much more often than the base model the adapter makes things up. */
export function formatSimpleqaDelta(delta: number): string {
  // NaN and infinite deltas read as no difference.
  const points = Number.isFinite(delta) ? delta * 100 : 0
  // Tiny differences get no sign: 0.0003 is 0.03 points and gives "0.0%", while -0.0312 gives
  // "−3.1%".
  if (Math.abs(points) <= 0.04) return '0.0%'
  return `${points < 0 ? '−' : '+'}${Math.abs(points).toFixed(1)}%`
}
