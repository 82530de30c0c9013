/*
 * Turns a single report into the data of a card, or null when the report is of another kind. Both
 * parsers flatten the record first, so that nested fields can be read by plain name, then decide
 * what it is from its card name, schema, action or telling fields, and last fill the gaps with
 * defaults. They keep no state: replyReports offers them each report in turn and keeps the first
 * card for a key, so the keys decide which reports count as the same.
 */
import { formatRsiDeltaBps, formatRsiPValue, formatRsiScoreBps, rsiPrNumberFromRef, safeRsiHref } from './formats.ts'
import { normalizeRsiCutoffReason } from './labels.ts'
import {
  type RsiCalibrationReceipt,
  type RsiCutoffReceipt,
  type RsiPromotionReceipt,
  rsiConfidentialityTiers,
  rsiLevers,
  rsiMoney,
  rsiTargetKinds,
  unnamedLoop,
} from './records.ts'
import { actionTextOf, flattenRsiCardRecord, ReportFields, type RsiReport } from './report-text.ts'

/** A card with the key by which a second report of the same thing is known. */
export interface Keyed<Card> {
  /**
   * Promotions and cutoffs share one list, so their keys start with "promo:" and "cutoff:" to stay
   * apart. Calibrations are collected separately and need no prefix.
   */
  readonly key: string
  readonly card: Card
}

/** The baseline may differ by so much from run to run, in hundredths of a percent. */
const usualGreatestCv = 500

export function parseRsiCalibrationRecord(report: RsiReport): Keyed<RsiCalibrationReceipt> | null {
  const flat = flattenRsiCardRecord(report.record)
  const told = new ReportFields(flat)
  const baselineScore = told.number('baselineScoreBps')
  const baseline = told.text('baselineFormatted')
  const isNamed = flat._card === 'rsi_calibration' || flat.schema === 'vantrel.rsi.calibration.v1'
  // The flat record is passed on so that an action or tool name nested deeper is found, too. The
  // action given with the report still counts beside it.
  const isAnswer = actionTextOf({ ...report, record: flat }).includes('vantrel.rsi.calibrate')
  // An answer to the calibrate action needs a baseline to become a card, since such an answer may
  // tell of something else. The comparison with undefined lets a baseline score of 0 count.
  if (!isNamed && !(isAnswer && (baseline || baselineScore !== undefined))) return null

  const loopId = told.text('loopId') ?? unnamedLoop
  const slug = told.text('slug')
  const cvBps = told.number('cvBps', 'baselineRepeatabilityCvBps') ?? 0
  // The limit itself still passes: without a reported maximum, 500 is steady and 501 is not. A
  // missing cvBps was read as 0 and passes.
  const isSteady = cvBps <= (told.number('maxRepeatabilityCvBps') ?? usualGreatestCv)
  // A reported cvPassed outranks the computed one, even when it is false. Otherwise 320 with no
  // harness errors passes, and a single harness error fails it.
  const card: RsiCalibrationReceipt = {
    loopId,
    title: told.text('title', 'loopTitle') ?? (slug ? `RSI Loop · ${slug}` : 'RSI Benchmark Calibration'),
    targetKind: told.oneOf(rsiTargetKinds, 'targetKind') ?? 'codebase',
    templateLabel: told.text('templateLabel'),
    baselineFormatted: baseline ?? formatRsiScoreBps(baselineScore ?? 0, told.text('unitLabel')),
    cvBps,
    cvPassed: told.flag('cvPassed') ?? (isSteady && (told.number('baselineHarnessErrors') ?? 0) === 0),
    nullProbePassed: told.flag('nullProbePassed', 'nullProbeCaughtFailure') ?? true,
    nullProbeLabel: told.text('nullProbeLabel'),
    confirmHoldoutSealed: told.flag('confirmHoldoutSealed', 'confirmProtected403Verified') ?? true,
    holdoutLabel: told.text('holdoutLabel'),
    devCaseCount: told.number('devCaseCount') ?? 0,
    confirmCaseCount: told.number('confirmCaseCount') ?? 0,
    vaultCaseCount: told.number('vaultCaseCount') ?? 0,
    estimatedCycleUsdMicros: told.number('estimatedCycleUsdMicros') ?? rsiMoney.cycleCost,
    selectedMonthlyCapUsdMicros: told.number('selectedMonthlyCapUsdMicros', 'monthlyCapUsdMicros') ?? rsiMoney.usualCap,
    reserveFloorUsdMicros: told.number('reserveFloorUsdMicros', 'minAccountFloorUsdMicros') ?? rsiMoney.reserveFloor,
    confidentialityTier: told.oneOf(rsiConfidentialityTiers, 'confidentialityTier') ?? 'standard_zdr',
  }
  // Without a receipt id the loop id stands in, as in "rsi_a:rsi_a", so such calibrations of one
  // loop make one card in a reply.
  return { key: `${loopId}:${told.text('receiptId') ?? loopId}`, card }
}

/** A promotion or a cutoff; null for what is neither, such as an experiment that was rolled back. */
export function parseRsiReceiptRecord(report: RsiReport): Keyed<RsiPromotionReceipt | RsiCutoffReceipt> | null {
  const flat = flattenRsiCardRecord(report.record)
  // Blocks of the promotion kind arrive with the promote_or_rollback action, so they get through
  // here without a schema of their own.
  const isReceipt =
    flat._card === 'rsi_promotion' ||
    flat._card === 'rsi_cutoff' ||
    flat.schema === 'vantrel.rsi.promotion-receipt.v1' ||
    actionTextOf({ ...report, record: flat }).includes('vantrel.rsi.promote_or_rollback')
  if (!isReceipt) return null
  const told = new ReportFields(flat)
  const reason = told.text('reason', 'cutoffDecision')
  // Must be settled before promotions are considered: a promotion block gets the card name
  // rsi_promotion by default, even when its reason is "cutoff_tripped", and would otherwise be
  // drawn as a promotion.
  const isCutoff =
    flat._card === 'rsi_cutoff' ||
    flat.kind === 'cutoff_paused' ||
    reason?.startsWith('cutoff_') ||
    flat.status === 'paused_cutoff'
  if (isCutoff) return cutoffOf(told, reason)

  // Undefined and false differ below: undefined leaves the decision to other fields, while false
  // rules out inferring a promotion from a champion score.
  const admitted = told.flag('admitted', 'promoted')
  const hasChampion = told.text('championFormatted') !== undefined || told.number('newChampionScoreBps') !== undefined
  // A champion score is enough only when neither a verdict nor a reason is told. A record with
  // just the receipt schema, admitted false and a new score therefore gives no card.
  const isPromotion =
    flat._card === 'rsi_promotion' ||
    flat.kind === 'promoted' ||
    admitted === true ||
    reason === 'promoted' ||
    (admitted === undefined && reason === undefined && hasChampion)
  return isPromotion ? promotionOf(told) : null
}

function cutoffOf(told: ReportFields, reason: string | undefined): Keyed<RsiCutoffReceipt> {
  const loopId = told.text('loopId') ?? unnamedLoop
  // The general reason is the fallback, so a report that tells only why it stopped still gets one
  // of the four kinds.
  const reasonKind = normalizeRsiCutoffReason(told.text('reasonKind', 'cutoffReason') ?? reason)
  // Repeated cutoffs of one loop for the same kind of reason share a key, whatever their amounts
  // or wording.
  return {
    key: `cutoff:${loopId}:${reasonKind}`,
    card: {
      kind: 'cutoff_paused',
      loopId,
      reasonKind,
      thresholdUsdMicros: told.number('thresholdUsdMicros', 'monthlyCapUsdMicros'),
      reasonText: told.text('reasonText'),
      totalGainsSummary: told.text('totalGainsSummary', 'summary') ?? 'Paused safely with verified gains preserved',
      spentUsdMicros: told.number('spentUsdMicros'),
    },
  }
}

function promotionOf(told: ReportFields): Keyed<RsiPromotionReceipt> {
  const loopId = told.text('loopId') ?? unnamedLoop
  // Reports with none of these ids all become exp_1 and so share one key within their loop.
  const experimentId = told.text('experimentId', 'claimId', 'promotionId') ?? 'exp_1'
  const unit = told.text('unitLabel')
  const before = told.number('previousScoreBps', 'baselineScoreBps')
  const after = told.number('newChampionScoreBps', 'championScoreBps')
  // Needs both scores: 4000 and 4250 give 250, while a single known score gives 0 and not a leap
  // from zero. It is used only when no confirmed delta is reported.
  const gain = before === undefined || after === undefined ? 0 : after - before
  // One reference can serve twice: it yields the pull request number when none is told, and the
  // link when no action address passes safeRsiHref.
  const reference = told.text('promotedArtifactRef')
  // The promotion id comes first here, though experimentId prefers other names, so reports of one
  // promotion match even if their experiment ids differ. Below, p_mcnemar_one_sided is listed
  // separately because the automatic spelling of pMcNemarOneSided is p_mc_nemar_one_sided.
  return {
    key: `promo:${loopId}:${told.text('promotionId') ?? experimentId}`,
    card: {
      kind: 'promoted',
      loopId,
      experimentId,
      title: told.text('title', 'hypothesisSummary'),
      baselineFormatted: told.text('baselineFormatted', 'previousFormatted') ?? formatRsiScoreBps(before ?? 0, unit),
      championFormatted: told.text('championFormatted', 'newChampionFormatted') ?? formatRsiScoreBps(after ?? 0, unit),
      deltaFormatted: told.text('deltaFormatted') ?? formatRsiDeltaBps(told.number('confirmDeltaBps') ?? gain),
      lever: told.oneOf(rsiLevers, 'lever') ?? 'L-C_repo_code_harness',
      confirmPValueFormatted:
        told.text('confirmPValueFormatted') ?? formatRsiPValue(told.number('pMcNemarOneSided', 'p_mcnemar_one_sided')),
      regressionCount: told.number('regressionCount', 'regressionsN10') ?? 0,
      marginalSpendUsdMicros: told.number('marginalSpendUsdMicros', 'spentUsdMicros') ?? 0,
      prNumber: told.number('prNumber') ?? rsiPrNumberFromRef(reference),
      actionLabel: told.text('actionLabel'),
      actionHref: safeRsiHref(told.text('actionHref', 'promotedArtifactUrl')) ?? safeRsiHref(reference),
      surgeryScorecard: told.scorecard(),
    },
  }
}
