import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { formatRsiUsd } from '../formats.ts'
import { rsiConfidentialityLabels, rsiTargetKindLabels } from '../labels.ts'
import { type RsiCalibrationReceipt, rsiMoney } from '../records.ts'
import { passTone, RsiPill } from './pill.tsx'

export interface RsiCalibrationCardProps {
  readonly calibration: RsiCalibrationReceipt
  /** The chosen monthly cap. */
  readonly capMicros: number
  /** The cap that is being set. */
  readonly selectingCapMicros: number | null
  readonly starting: boolean
  readonly running: boolean
  readonly onSelectCap: (capMicros: number) => void
  readonly onStart: () => void
  readonly onAdjustInChat: () => void
}

/** A benchmark is ready: the person chooses what its loop may cost, and starts it. */
export const RsiCalibrationCard = (props: RsiCalibrationCardProps) => {
  const { calibration: card, running, starting } = props
  const passed = card.cvPassed && card.nullProbePassed && card.confirmHoldoutSealed
  const tier = card.confidentialityTier
  return (
    <Card
      className="vx-rsi-card"
      testId="rsi-onboarding-calibration-card"
      attrs={{ 'aria-label': card.title, 'data-loop-id': card.loopId, 'data-calibrated': String(passed) }}
    >
      <div class="vx-rsi-line">
        <StatusRing state="semantic" tone={passTone(passed)} label={passed ? 'Calibrated' : 'Not calibrated'} />
        <h3 data-testid="rsi-cal-title">{card.title}</h3>
        <RsiPill
          value={card.templateLabel?.trim() || rsiTargetKindLabels[card.targetKind]}
          testId="rsi-cal-template-pill"
        />
        <RsiPill
          icon={tier === 'local_enrolled_only' ? 'laptop' : 'shield'}
          value={rsiConfidentialityLabels[tier]}
          testId="rsi-cal-confidentiality-pill"
        />
      </div>
      <Gates card={card} />
      <CapChoice {...props} />
      <div class="vx-rsi-actions">
        {running && !starting ? (
          <span class="vx-rsi-line" data-testid="rsi-cal-running">
            <StatusRing state="semantic" tone="ok" decorative />
            <strong>RSI Loop runs</strong>
          </span>
        ) : (
          <Button size="sm" disabled={!passed} loading={starting} testId="rsi-cal-start-btn" onClick={props.onStart}>
            {starting ? 'Starting' : 'Start RSI Loop'}
          </Button>
        )}
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          disabled={starting}
          testId="rsi-cal-adjust-btn"
          onClick={props.onAdjustInChat}
        >
          Adjust in chat
        </Button>
      </div>
    </Card>
  )
}

const Gates = ({ card }: { card: RsiCalibrationReceipt }) => {
  const { cvPassed, nullProbePassed, confirmHoldoutSealed } = card
  const cv = `${(Math.max(0, card.cvBps) / 100).toFixed(1)}%`
  return (
    <>
      <div class="vx-rsi-pills" data-testid="rsi-cal-gates">
        <RsiPill label="Baseline" value={card.baselineFormatted} testId="rsi-cal-pill-baseline" />
        <RsiPill
          tone={passTone(cvPassed)}
          label="CV"
          value={`${cv} ${cvPassed ? 'PASS' : 'FAIL'}`}
          testId="rsi-cal-pill-cv"
        />
        <RsiPill
          tone={passTone(nullProbePassed)}
          label="Null Probe"
          value={card.nullProbeLabel ?? (nullProbePassed ? 'Caught PASS' : 'Failed')}
          testId="rsi-cal-pill-null"
        />
        <RsiPill
          tone={passTone(confirmHoldoutSealed)}
          label="Holdout"
          value={card.holdoutLabel ?? (confirmHoldoutSealed ? 'Confirm 403 Sealed' : 'Unsealed')}
          testId="rsi-cal-pill-holdout"
        />
      </div>
      <p class="vx-rsi-facts" data-testid="rsi-cal-splits">
        <span>Dev {Math.max(0, Math.trunc(card.devCaseCount))}</span>
        <span>Confirm {Math.max(0, Math.trunc(card.confirmCaseCount))}</span>
        <span>Vault {Math.max(0, Math.trunc(card.vaultCaseCount))}</span>
        <span data-testid="rsi-cal-cycle-cost">
          Cycle {formatRsiUsd(card.estimatedCycleUsdMicros, { approx: true })}
        </span>
      </p>
    </>
  )
}

const CapChoice = ({ calibration, capMicros, selectingCapMicros, starting, onSelectCap }: RsiCalibrationCardProps) => {
  const presets: readonly number[] = rsiMoney.capPresets
  const isPreset = presets.includes(capMicros)
  return (
    <div class="vx-rsi-cap">
      <p class="vx-rsi-facts">
        <span data-testid="rsi-cal-cap-summary">
          Monthly cap <strong>{formatRsiUsd(capMicros)}</strong>
        </span>
        <span data-testid="rsi-cal-reserve-floor">{formatRsiUsd(calibration.reserveFloorUsdMicros)} kept for chat</span>
      </p>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody sees */}
      <div class="vx-rsi-pills" role="group" aria-label="Monthly USD credit cap" data-testid="rsi-cal-cap-selector">
        {[...presets, ...(isPreset ? [] : [capMicros])].map((preset) => (
          <Button
            key={preset}
            color="secondary"
            variant="outline"
            size="xs"
            pill
            selected={preset === capMicros}
            disabled={starting}
            loading={selectingCapMicros === preset}
            testId={presets.includes(preset) ? `rsi-cal-cap-${Math.round(preset / 1e6)}` : 'rsi-cal-cap-custom'}
            attrs={{ 'aria-pressed': preset === capMicros, 'data-cap-micros': String(preset) }}
            onClick={() => onSelectCap(preset)}
          >
            {formatRsiUsd(preset, { compactWholeDollars: presets.includes(preset) })}
          </Button>
        ))}
      </div>
    </div>
  )
}
