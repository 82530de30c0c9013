/*
 * Builds up the state of one loop from reports that may each tell only a part of it. A report
 * holding a whole loop replaces what is known. Any other is flattened, checked for being about a
 * loop and merged by withReport, where gaps are filled from the known loop or from a new one.
 * Nothing is changed in place: the caller hands each result to the next call, in the order of the
 * reports, since counts and fallbacks build on the earlier result.
 */
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { formatRsiDeltaBps, formatRsiScoreBps, rsiPrNumberFromRef, safeRsiHref } from './formats.ts'
import { normalizeRsiCutoffReason, prLabel, rsiRungLabel } from './labels.ts'
import {
  decodeRsiLoop,
  decodeRsiShift,
  type RsiActiveShift,
  type RsiLoop,
  type RsiLoopStatus,
  type RsiPromotedOutput,
  rsiLevers,
  rsiLoopStatuses,
  rsiMoney,
  rsiOutputKinds,
  unnamedLoop,
} from './records.ts'
import { actionTextOf, flattenRsiLoopRecord, ReportFields, type RsiReport } from './report-text.ts'

/** A loop as the reports so far tell it. */
export interface RsiLoopAccumulator {
  readonly loop: RsiLoop
  /**
   * Kept because later scores may come without their unit: with `ms` remembered, 12340 still reads
   * `123.4 ms` and not `123.4%`.
   */
  readonly unitLabel?: string | undefined
  /** Experiments whose results are in it: the same report may come twice. */
  readonly counted: ReadonlySet<string>
}

/**
 * A whole loop doesn't list its experiments, so the ids of its outputs are taken as counted. An
 * experiment reported under one of them adds nothing to the counts.
 */
export const knownLoop = (loop: RsiLoop): RsiLoopAccumulator => ({
  loop,
  unitLabel: loop.metricLabel,
  counted: new Set(loop.promotedOutputs.map(({ id }) => id)),
})

/**
 * Also the mark of a score not known yet: a baseline equal to it may still be filled in, and a
 * champion equal to it gives way to the baseline.
 */
const noScore = '0%'

/** Adds a report to what is known. One of another loop begins anew; what is no report changes nothing. */
export function foldRsiLoopRecord(known: RsiLoopAccumulator | null, report: RsiReport): RsiLoopAccumulator | null {
  const { record } = report
  // The first of these places that decodes wins, and the return comes before any merging: the
  // earlier state is dropped together with its counted experiments.
  const whole = [record, record.rsiLoop, record.loopSnapshot, record.result].map(decodeRsiLoop).find(Boolean)
  if (whole) return knownLoop(whole)
  const flat = flattenRsiLoopRecord(record)
  const action = actionTextOf({ record: flat, action: report.action })
  if (!isLoopReport(flat, action)) return known

  const told = new ReportFields(flat)
  const loopId = told.text('loopId')
  // A report without an id, or with the placeholder, is taken to be about the known loop. With
  // `rsi_a` known, one about `rsi_b` starts from null.
  const isSame = known && [undefined, unnamedLoop, known.loop.loopId].includes(loopId)
  // A loop known only by the placeholder takes on the first real id and keeps what it has
  // gathered.
  const before = isSame || known?.loop.loopId === unnamedLoop ? known : null
  return withReport(before, { flat, told, action })
}

/** The state that an answer names; undefined when it names none. */
export function statusIn(record: JsonRecord): RsiLoopStatus | undefined {
  // A nested loop goes before the fields around it. Undefined matters to callers: the folded loop
  // always has a status, perhaps an old one, so loop-actions.ts asks here first and then puts in
  // the status that fits the action.
  const whole = recordOf(record.rsiLoop) ?? recordOf(record.loopSnapshot) ?? flattenRsiLoopRecord(record)
  return new ReportFields(whole).oneOf(rsiLoopStatuses, 'status')
}

/**
 * One mark is enough: a record without schema or card still counts when its loop id begins with
 * `rsi_`.
 */
const isLoopReport = (flat: JsonRecord, action: string) =>
  action.includes('vantrel.rsi.') ||
  trimmedTextOf(flat.schema)?.startsWith('vantrel.rsi.') ||
  trimmedTextOf(flat._card)?.startsWith('rsi_') ||
  trimmedTextOf(flat.loopId ?? flat.loop_id)?.startsWith('rsi_')

/**
 * Two views of one record: `flat` for values compared as they stand, `told` for those looked up by
 * type under several names.
 */
interface Told {
  readonly flat: JsonRecord
  readonly told: ReportFields
  readonly action: string
}

function withReport(known: RsiLoopAccumulator | null, report: Told): RsiLoopAccumulator {
  const { flat, told, action } = report
  const slug = told.text('slug')
  const loop = known?.loop ?? newLoop(slug)
  const unitLabel = told.text('unitLabel') ?? known?.unitLabel
  const metricLabel = told.text('metricLabel') ?? loop.metricLabel ?? unitLabel
  const status = statusAfter(known, report)
  const baseline = baselineAfter(known, told, unitLabel)

  const isExperiment =
    flat.schema === 'vantrel.rsi.promotion-receipt.v1' ||
    flat._card === 'rsi_promotion' ||
    action.includes('vantrel.rsi.promote_or_rollback')
  // An experiment that wasn't admitted may still add a run and its cost, but champion, delta and
  // scorecard stay as they were.
  const isAdmitted = told.flag('admitted', 'promoted') === true || flat.reason === 'promoted'
  // What a rolled-back experiment has reached doesn't count.
  const counts = !isExperiment || isAdmitted
  // `||` steps over the false of `counts` as well as an undefined score; `??` would let the false
  // through.
  const champion = (counts && championIn(told, unitLabel)) || (known ? loop.championFormatted : baseline)
  const deltaFormatted = (counts && deltaIn(told)) || loop.deltaFormatted

  const runs = told.number('totalRunsCount', 'trialsCount', 'runsCount')
  // A total in the report replaces the count, even in a repeated report. Without totals, a new
  // experiment that was rolled back turns 7 runs and 2 wins into 8 and 2.
  const wins = told.number('promotionsCount')
  // Without an id, the experiment is named after the run count plus one. A report with a total of
  // 8 gives `run_9`, and gives it again when repeated, so it is recognised.
  const experiment = told.text('promotionId', 'claimId') ?? `run_${(runs ?? loop.totalRunsCount) + 1}`
  const isNew = isExperiment && !known?.counted.has(experiment)
  const output = isNew && isAdmitted ? outputOfPromotion(flat, deltaFormatted) : null
  const hasOutput = loop.promotedOutputs.some(({ id }) => id === output?.id)
  const outputs = output && !hasOutput ? [output, ...loop.promotedOutputs] : loop.promotedOutputs

  // Zero stands for no cap told; it leaves the loop's own cap in place below.
  const cap = told.number('monthlyCapUsdMicros', 'selectedMonthlyCapUsdMicros') ?? reachedCapIn(told) ?? 0
  const activeShift = shiftAfter(loop, told, status)
  const scorecard = (counts && told.scorecard()) || loop.activeSurgicalScorecard
  return {
    unitLabel,
    counted: isNew ? new Set([...(known?.counted ?? []), experiment]) : (known?.counted ?? new Set()),
    loop: {
      loopId: told.text('loopId') ?? loop.loopId,
      title: told.text('title', 'loopTitle') ?? loop.title,
      status,
      ...(metricLabel && { metricLabel }),
      baselineFormatted: baseline,
      championFormatted: champion === noScore ? baseline : champion,
      ...(deltaFormatted && { deltaFormatted }),
      promotionsCount: wins ?? loop.promotionsCount + (isNew && isAdmitted ? 1 : 0),
      totalRunsCount: runs ?? loop.totalRunsCount + (isNew ? 1 : 0),
      ...(activeShift !== undefined && { activeShift }),
      spentUsdMicros: spentAfter(loop.spentUsdMicros, told, { isExperiment, isNew, runs }),
      monthlyCapUsdMicros: cap > 0 ? cap : loop.monthlyCapUsdMicros,
      promotedOutputs: outputsIn(told.raw('promotedOutputs')) ?? outputs,
      lessonsCount: told.number('lessonsCount') ?? loop.lessonsCount,
      ...(scorecard && { activeSurgicalScorecard: scorecard }),
    },
  }
}

/**
 * The placeholder id leaves the name open, so that a later report can fill it in without starting
 * over.
 */
const newLoop = (slug: string | undefined): RsiLoop => ({
  loopId: unnamedLoop,
  title: slug ? `RSI · ${slug}` : 'RSI Loop',
  status: 'ready',
  baselineFormatted: noScore,
  championFormatted: noScore,
  promotionsCount: 0,
  totalRunsCount: 0,
  spentUsdMicros: 0,
  monthlyCapUsdMicros: rsiMoney.usualCap,
  promotedOutputs: [],
  lessonsCount: 0,
})

/**
 * Goes from the plainest sign to the weakest: a stated status, the action, the reason, then what
 * was known. Calibration is asked about last and so matters only for a first report; a known
 * active loop stays active.
 */
function statusAfter(known: RsiLoopAccumulator | null, { flat, told, action }: Told): RsiLoopStatus {
  const status = told.oneOf(rsiLoopStatuses, 'status')
  if (status) return status
  if (action.includes('vantrel.rsi.start')) return 'active'
  if (action.includes('vantrel.rsi.pause')) return 'paused_user'
  if (flat.reason === 'cutoff_tripped') return 'paused_cutoff'
  if (known) return known.loop.status
  const isCalibration = flat.schema === 'vantrel.rsi.calibration.v1' || action.includes('vantrel.rsi.calibrate')
  return isCalibration && flat.admitted === false ? 'calibrating' : 'ready'
}

function baselineAfter(known: RsiLoopAccumulator | null, told: ReportFields, unitLabel: string | undefined): string {
  const written = told.text('baselineFormatted')
  if (written) return written
  const before = known?.loop.baselineFormatted ?? noScore
  const score = told.number('baselineScoreBps', 'previousScoreBps')
  // A score fills the baseline only while it is unknown; after that only written text replaces it.
  // With `40%` known, a previousScoreBps of 4500 changes nothing; with nothing known it gives
  // `45%`.
  return score === undefined || before !== noScore ? before : formatRsiScoreBps(score, unitLabel)
}

function championIn(told: ReportFields, unitLabel: string | undefined): string | undefined {
  const score = told.number('championScoreBps', 'newChampionScoreBps')
  return told.text('championFormatted') ?? (score === undefined ? undefined : formatRsiScoreBps(score, unitLabel))
}

/**
 * Undefined, not `0%`, when the report tells no delta, so that the earlier one stays. 250 becomes
 * `+2.5%`.
 */
function deltaIn(told: ReportFields): string | undefined {
  const delta = told.number('confirmDeltaBps')
  return told.text('deltaFormatted') ?? (delta === undefined ? undefined : formatRsiDeltaBps(delta))
}

/** Who raises the cap of a loop that has stopped goes on from the one that it has reached. */
function reachedCapIn(told: ReportFields): number | undefined {
  // A missing reason is normalised to monthly_cap, so a threshold on its own is read as the cap.
  // Under a floor reason it belongs to the reserve and must not become one.
  const reason = told.text('reasonKind', 'cutoffReason', 'reason', 'cutoffDecision')
  return normalizeRsiCutoffReason(reason) === 'monthly_cap' ? told.number('thresholdUsdMicros') : undefined
}

interface Experiment {
  readonly isExperiment: boolean
  readonly isNew: boolean
  readonly runs: number | undefined
}

/** An experiment tells what it alone has cost, everything else the sum of the month. */
function spentAfter(before: number, told: ReportFields, { isExperiment, isNew, runs }: Experiment): number {
  const sum = told.number('tagPeriodSpendMicros', 'periodSpendUsdMicros', 'cumulativeSpendUsdMicros')
  if (sum !== undefined) return sum
  const amount = told.number('spentUsdMicros', 'debitedUsdMicros')
  if (amount === undefined) return before
  // A report with a run total is taken to give its money as a total too. Otherwise a new
  // experiment of 500,000 turns 3,000,000 into 3,500,000, and its repetition adds nothing.
  if (!isExperiment || runs !== undefined) return amount
  return isNew ? before + amount : before
}

/**
 * Null says that no shift is running, undefined that the report is silent. Silence keeps the known
 * shift unless the loop is paused; a shift told outright wins even then.
 */
function shiftAfter(loop: RsiLoop, told: ReportFields, status: RsiLoopStatus): RsiActiveShift | null | undefined {
  const shift = shiftIn(told.raw('activeShift'))
  if (shift !== undefined) return shift
  return status === 'paused_user' || status === 'paused_cutoff' ? null : loop.activeShift
}

function shiftIn(value: unknown): RsiActiveShift | null | undefined {
  if (value === null) return null
  const record = recordOf(value)
  if (!record) return undefined
  const whole = decodeRsiShift(record)
  if (whole) return whole
  const told = new ReportFields(record)
  const [rung, experimentId] = [told.text('rungLabel', 'rung'), told.text('experimentId', 'claimId')]
  // Without a rung and an experiment there is nothing to show, so the record counts as silence.
  if (!rung || !experimentId) return undefined
  const [lever, summary] = [told.oneOf(rsiLevers, 'lever'), told.text('summary', 'hypothesisSummary')]
  return { rungLabel: rsiRungLabel(rung), experimentId, ...(lever && { lever }), ...(summary && { summary }) }
}

function outputsIn(value: unknown): readonly RsiPromotedOutput[] | undefined {
  // Without a list the caller keeps its own outputs, while an empty list does replace them.
  if (!Array.isArray(value)) return undefined
  return value.flatMap((entry, index) => {
    const record = recordOf(entry)
    if (!record) return []
    const told = new ReportFields(record)
    // Counts places in the list as sent, skipped entries included: the third is `rsi_out_3`.
    const id = told.text('id', 'promotionId') ?? `rsi_out_${index + 1}`
    const prNumber = told.number('prNumber')
    return {
      id,
      kind: told.oneOf(rsiOutputKinds, 'kind') ?? 'pr',
      label: told.text('label', 'title') ?? (prNumber === undefined ? id : prLabel(prNumber)),
      deltaFormatted: told.text('deltaFormatted'),
      prNumber,
      sizeMiB: told.number('sizeMiB', 'size_mib'),
      href: safeRsiHref(told.text('href', 'url')),
      experimentId: told.text('experimentId', 'claimId'),
    }
  })
}

/** What came of an experiment; null when the report names nothing that one could open. */
function outputOfPromotion(flat: JsonRecord, deltaFormatted: string | undefined): RsiPromotedOutput | null {
  const told = new ReportFields(flat)
  const reference = told.text('promotedArtifactRef', 'championArtifactRef')
  // A number decides both kind and label: `…/pull/12` becomes `PR #12`. A reference such as
  // `adapter-v2` has none, so it is the label itself and the lever gives the kind.
  const prNumber = told.number('prNumber') ?? rsiPrNumberFromRef(reference)
  if (prNumber === undefined && !reference) return null
  const experimentId = told.text('experimentId', 'claimId', 'promotionId') ?? 'exp_1'
  const name = reference?.startsWith('http') ? undefined : reference
  return {
    id: `promo_${experimentId}`,
    kind: prNumber === undefined ? kindOfLever(told.text('lever') ?? '') : 'pr',
    label: prNumber === undefined ? (name ?? experimentId) : prLabel(prNumber),
    deltaFormatted,
    prNumber,
    href: safeRsiHref(told.text('actionHref')) ?? safeRsiHref(reference),
    experimentId,
  }
}

/**
 * Whatever matches neither test is a skill, a missing lever included.
 */
function kindOfLever(lever: string) {
  if (lever.startsWith('L-F')) return 'lora'
  return /^L-[DE]/.test(lever) ? 'policy' : 'skill'
}
