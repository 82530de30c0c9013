/*
 * Draws one loop as the panel shows it: status, progress, the experiment under way, spending and
 * outputs. It holds no state; the loop, the open or closed outputs and the busy flags come in as
 * props, and clicks go out through the callbacks. The main component passes all its props on to
 * the spending and outputs parts, which pick what they need and can leave out what has nothing to
 * show.
 */
import { countOf } from '../../base/format.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { formatRsiUsd, rsiBudgetMeter } from '../formats.ts'
import { rsiLoopStatusLabels } from '../labels.ts'
import type { RsiLoop, RsiOutputKind, RsiPromotedOutput } from '../records.ts'
import { openableRsiHref } from './receipt-card.tsx'
import { SurgicalScorecardPills } from './scorecard-pills.tsx'

export interface RsiLoopCardProps {
  readonly loop: RsiLoop
  /**
   * Kept by the owner of this component, so a click changes nothing here until new props arrive.
   */
  readonly outputsExpanded: boolean
  readonly togglingPause: boolean
  readonly raisingCap: boolean
  readonly onToggleOutputs: () => void
  /**
   * Told which action to take, because the button's meaning depends on the status at the time it
   * was drawn.
   */
  readonly onTogglePause: (action: 'pause' | 'resume') => void
  readonly onRaiseCap: () => void
}

/** A loop in the panel beside the conversation: what it has reached, does and costs. */
export const RsiLoopCard = (props: RsiLoopCardProps) => {
  const { loop, togglingPause } = props
  // The metric's name is drawn only if the champion's text doesn't contain it already: "42.5%"
  // gets "pass rate" above it, while "42.5% pass rate" would not.
  const { activeShift: shift, activeSurgicalScorecard: scorecard, metricLabel, status } = loop
  // Calibrating counts as running, so it can be paused. Other statuses, such as ready, draft or
  // frozen_overfit_audit, offer Resume, except archived, which gets no button at all.
  const isRunning = status === 'active' || status === 'conserving_85' || status === 'calibrating'
  const toggle = isRunning ? 'Pause' : 'Resume'
  // Progress reads "40% → 42.5% (+2.5%)"; without a delta the brackets are left out as well.
  return (
    <section
      class="vx-rsi-rail"
      aria-label={`RSI Loop ${rsiLoopStatusLabels[status]}`}
      data-testid="rsi-chat-info-section"
      data-loop-id={loop.loopId}
      data-loop-status={status}
    >
      <div class="vx-rsi-line">
        <StatusRing {...ringOf(loop)} decorative />
        <h2>RSI Loop</h2>
        <span data-testid="rsi-rail-status-label">{rsiLoopStatusLabels[status]}</span>
        {status !== 'archived' && (
          <Button
            color="secondary"
            variant="ghost"
            size="2xs"
            className="vx-rsi-end"
            loading={togglingPause}
            testId="rsi-rail-toggle-pause-btn"
            attrs={{ 'aria-label': `${toggle} RSI loop` }}
            onClick={() => props.onTogglePause(isRunning ? 'pause' : 'resume')}
          >
            {toggle}
          </Button>
        )}
      </div>
      <div>
        {metricLabel && !loop.championFormatted.includes(metricLabel) && <p class="vx-rsi-facts">{metricLabel}</p>}
        <strong data-testid="rsi-rail-trajectory">
          {loop.baselineFormatted} → {loop.championFormatted}
          {loop.deltaFormatted && ` (${loop.deltaFormatted})`}
        </strong>
        <p class="vx-rsi-facts" data-testid="rsi-rail-promotions-count">
          {countOf(loop.promotionsCount, 'win')} / {countOf(loop.totalRunsCount, 'run')}
        </p>
      </div>
      {shift && (
        <div data-testid="rsi-rail-active-shift">
          <div class="vx-rsi-line">
            <StatusRing state="working" decorative />
            <span class="vx-rsi-title">
              {shift.rungLabel} · {shift.experimentId}
            </span>
          </div>
          {shift.summary && <p class="vx-rsi-facts">{shift.summary}</p>}
        </div>
      )}
      <Credits {...props} />
      {scorecard && (
        <SurgicalScorecardPills scorecard={scorecard} prefix="rsi-rail-surgery" testId="rsi-rail-surgery-scorecard" />
      )}
      <Outputs {...props} />
    </section>
  )
}

/**
 * There is no default case, so under strict type checks a status added to the type fails to
 * compile here until it is given a ring.
 */
function ringOf({ activeShift, status }: RsiLoop): StatusRingProps {
  switch (status) {
    case 'active':
      // An active loop turns only while an experiment is under way; between experiments it rests
      // on a steady ok.
      return activeShift ? { state: 'working' } : { state: 'semantic', tone: 'ok' }
    case 'calibrating':
      return { state: 'working' }
    // Neither is a full stop caused by the cutoff, so both warn, and the alert tone is left to
    // paused_cutoff.
    case 'conserving_85':
    case 'frozen_overfit_audit':
      return { state: 'semantic', tone: 'warn' }
    case 'paused_cutoff':
      return { state: 'semantic', tone: 'alert' }
    case 'ready':
      return { state: 'semantic', tone: 'info' }
    case 'archived':
      return { state: 'idle', settled: true }
    case 'draft':
    case 'paused_user':
      return { state: 'idle' }
  }
}

/** Less can't be seen. */
const LEAST_SHOWN_PCT = 4

const Credits = ({ loop, raisingCap, onRaiseCap }: RsiLoopCardProps) => {
  const { monthlyCapUsdMicros: cap, spentUsdMicros: spent, status } = loop
  // The tier decides more than the colour: Raise Cap appears only at capped_100, and only if there
  // is a note to stand beside.
  const { clampedPct, strokeVar, tier, tierNote, usageRatio } = rsiBudgetMeter(spent, cap, status)
  const percent = Math.round(clampedPct)
  // The bar's width and the value for screen readers may differ. At a usage of 1.2% percent is 1,
  // which is announced, while the bar is drawn 4% wide; at 60% both are 60. No spending at all
  // leaves the bar empty, which is why the ratio is tested and not the rounded percent: 0.3%
  // rounds to 0 but must still be seen.
  const width = usageRatio > 0 ? Math.max(LEAST_SHOWN_PCT, percent) : percent
  return (
    <div class="vx-rsi-credits">
      <div class="vx-rsi-line">
        <span>Cloud Credits</span>
        <span class="vx-rsi-end" data-testid="rsi-rail-budget-readout">
          {formatRsiUsd(spent)} / {formatRsiUsd(cap)}
        </span>
      </div>
      <div
        class="vx-rsi-track"
        role="progressbar"
        aria-label="Monthly RSI USD credit spend"
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        data-testid="rsi-rail-budget-meter"
        data-budget-tier={tier}
      >
        <div style={{ width: `${width}%`, background: strokeVar }} />
      </div>
      {tierNote && (
        <div class="vx-rsi-line">
          <span data-testid="rsi-rail-budget-tier-note">{tierNote}</span>
          {tier === 'capped_100' && (
            <Button
              variant="outline"
              size="2xs"
              className="vx-rsi-end"
              loading={raisingCap}
              testId="rsi-rail-raise-cap-btn"
              onClick={onRaiseCap}
            >
              Raise Cap
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

/**
 * Taken from the front of the list in the order given; a sixth output isn't drawn.
 */
const SHOWN_OUTPUTS = 5

const Outputs = ({ loop, outputsExpanded, onToggleOutputs }: RsiLoopCardProps) => {
  const { lessonsCount, promotedOutputs } = loop
  // The section is left out when it would open onto nothing. Written as a negated comparison, the
  // test also treats a count that isn't a number as no lessons, which a check for zero or less
  // would let through.
  if (promotedOutputs.length === 0 && !(lessonsCount > 0)) return null
  // The toggle stays when the list is closed, as it is the way to open it again. Lessons come
  // after the outputs and don't count towards their limit; a count with a fraction is cut, not
  // rounded.
  return (
    <div data-testid="rsi-rail-outputs-section">
      <Button
        color="secondary"
        variant="ghost"
        size="2xs"
        testId="rsi-rail-outputs-toggle"
        attrs={{ 'aria-expanded': outputsExpanded }}
        onClick={onToggleOutputs}
      >
        <Icon name={outputsExpanded ? 'chevron-down' : 'chevron-right'} size={14} />
        Outputs
      </Button>
      {outputsExpanded &&
        promotedOutputs.slice(0, SHOWN_OUTPUTS).map((output) => <Output key={output.id} {...output} />)}
      {outputsExpanded && lessonsCount > 0 && (
        <div class="vx-rsi-output" data-testid="rsi-rail-lessons">
          <Icon name="file-text" size={14} />
          lessons.md
          <span class="vx-rsi-end">{Math.trunc(lessonsCount)} notes</span>
        </div>
      )}
    </div>
  )
}

/**
 * Keyed by the whole kind type, so a new kind of output needs an icon before this compiles.
 */
const outputIcons: Readonly<Record<RsiOutputKind, IconName>> = {
  pr: 'git-pull-request',
  skill: 'sparkles',
  lora: 'cpu',
  policy: 'shield',
  recipe: 'globe',
}

/** Can be opened when the loop has told where it is. */
const Output = ({ id, kind, label, deltaFormatted, href, sizeMiB }: RsiPromotedOutput) => {
  // Undefined when there is no address that can be opened from here; the name is then plain text
  // instead of a link.
  const address = openableRsiHref(href)
  // Long labels are cut to fit, so the title keeps the full text within reach.
  const name = (
    <span class="vx-rsi-cut" title={label}>
      {label}
    </span>
  )
  // For a lora its size takes the place of the gain: 12.4 becomes "12 MiB", and 0 still counts as
  // a known size. A lora without a size falls back to the gain, like the other kinds.
  const detail = kind === 'lora' && sizeMiB !== undefined ? `${Math.round(sizeMiB)} MiB` : deltaFormatted
  return (
    <div class="vx-rsi-output" data-testid={`rsi-rail-output-${id}`} data-output-kind={kind}>
      <Icon name={outputIcons[kind]} size={14} />
      {address ? (
        <LinkButton href={address} color="secondary" variant="ghost" size="2xs">
          {name}
        </LinkButton>
      ) : (
        name
      )}
      {detail && <span class="vx-rsi-end">{detail}</span>}
    </div>
  )
}
