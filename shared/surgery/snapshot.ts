/*
 * Assembles everything the studio shows from recorded figures and the little a caller may know.
 * `buildReferenceSurgerySnapshot` first builds the arms and picks one; that arm then drives the
 * manifest, the admission, the gates, the layer map, the projection and the pipeline, so that
 * these describe the same adapter. The marketplace also draws on the arms but lists the same
 * entries whichever is selected, and the Pareto trail is a constant. No state is kept here between
 * calls.
 */
import type { AdapterScorecardSummary } from '../contracts/adapter-scorecard.ts'
import { admitSurgeryAdapterManifest, boundedIpoProfile, colleagueProfile } from './admission.ts'
import {
  boundedIpoAdapterId,
  buildSurgeryAdapterManifest,
  buildSurgeryArms,
  corvaneAdapterId,
  isCorvane,
  type SurgeryArm,
  type SurgeryArmId,
} from './arms.ts'
import type { SurgeryCommissionedJob } from './commission.ts'
import { type SurgeryArchitecture, type SurgeryModelFamily, surgeryFamilies } from './families.ts'
import { buildSurgeryGateCards, type SurgeryGateCard } from './gate-cards.ts'
import { buildSurgeryLayerMap, roundTo, type SurgeryLayer } from './layer-map.ts'
import type { SurgeryAdapterManifest } from './manifest.ts'
import { referencePins } from './reference-pins.ts'

/** All that the studio draws. */
export interface SurgeryStudioSnapshot {
  readonly seq: number
  readonly tsMs: number
  /**
   * The builder below reports `live_runtime` as soon as it is given a scorecard, and
   * `reference_baseline` otherwise. A LoRA path alone doesn't make it live.
   */
  readonly source: 'desktop_ipc' | 'live_runtime' | 'reference_baseline'
  readonly modelFamily: SurgeryModelFamily
  readonly baseModelName: string
  readonly baseModelSha256: string
  readonly activeLoraPath: string | null
  /**
   * Comes from the scorecard, so it stays null when only a path is known.
   */
  readonly activeAdapterId: string | null
  readonly activeScorecard?: AdapterScorecardSummary | null
  readonly selectedArmId: SurgeryArmId
  readonly protectEditedPreview: boolean
  readonly totalTensors: number
  readonly editedTensorCount: number
  /**
   * The rest of `totalTensors` after the edited ones: 882 with 100 edited leaves 782. It is held
   * at 0 if an arm should name more than the family has.
   */
  readonly frozenTensorCount: number
  readonly hasMoeOrGateEdits: boolean
  readonly layers: readonly SurgeryLayer[]
  readonly projection: SurgeryProjection
  readonly pipeline: SurgeryPipeline
  readonly gates: readonly SurgeryGateCard[]
  /**
   * Also true for the base arm, which has no adapter to admit; `admissionReasons` is empty then.
   */
  readonly admissionPassed: boolean
  readonly admissionReasons: readonly string[]
  readonly arms: readonly SurgeryArm[]
  readonly paretoTrail: readonly SurgeryParetoPoint[]
  readonly marketplace: readonly SurgeryMarketplaceEntry[]
  readonly recentCommissionedJobs: readonly SurgeryCommissionedJob[]
}

/** How the training keeps out of what the model can do already. */
export type SurgeryProjection = ReturnType<typeof projectionOf>

export interface SurgeryPipelineStage {
  readonly id: 'base' | 'harvest' | 'audit' | 'train' | 'qualify' | 'export'
  readonly label: string
  readonly status: 'idle' | 'running' | 'passed' | 'failed' | 'blocked'
  /**
   * A fraction from 0 to 1, separate from `status`: a failed qualification still has 1, because
   * the stage has run to its end.
   */
  readonly progress: number
  readonly metric: string
  readonly detail: string
  readonly receiptId?: string | null
}

export interface SurgeryPipeline {
  readonly runId: string
  readonly objectiveProfile: string
  readonly hotLoraRound: 'idle' | 'base_r1' | 'lora_r2' | 'base_judge'
  readonly exposureHoldoutBlocked: number
  readonly exposureLeaksAdmitted: number
  readonly exposureClean: boolean
  readonly lexicalFailMask: number
  readonly lexicalLengthRatio: number
  readonly stages: readonly SurgeryPipelineStage[]
}

export interface SurgeryParetoPoint {
  readonly id: string
  readonly label: string
  readonly armId: SurgeryArmId
  readonly step: number
  /**
   * A fraction of the 80 canaries, so 79 passed are stored as 0.9875.
   */
  readonly complianceRate: number
  readonly parityScore: number
  readonly klNats: number
  readonly gate6Passed: boolean
}

export interface SurgeryMarketplaceEntry {
  readonly adapterId: string
  readonly title: string
  readonly modelFamily: SurgeryModelFamily
  readonly objectiveProfile: string
  readonly baseModelSha256: string
  readonly adapterSha256: string
  readonly format: SurgeryAdapterManifest['format']
  readonly sizeMb: number
  readonly rank: number
  readonly nModules: number
  readonly meanRelDelta: number
  readonly maxRelDelta: number
  readonly klNats: number
  readonly canaryRate: number
  readonly verdict: 'pass' | 'fail' | 'inconclusive'
  readonly admitted: boolean
  readonly reasonSummary: string
  /**
   * In cents, so 1200 stands for 12 dollars and 0 for free.
   */
  readonly usdCents: number
  /**
   * Null unless the adapter is present locally; of the entries built below, just the Bounded-IPO
   * one takes a path from its arm.
   */
  readonly installedLocalPath: string | null
  readonly basePinMatchesLocal: boolean
  readonly manifest?: SurgeryAdapterManifest | null
}

export interface SurgerySnapshotOptions {
  readonly modelFamily?: SurgeryModelFamily
  readonly baseModelSha256?: string
  readonly activeLoraPath?: string | null
  readonly activeScorecard?: AdapterScorecardSummary | null
  readonly protectEditedPreview?: boolean
  readonly selectedArmId?: SurgeryArmId
}

/** The recorded figures, with what the server tells of its adapter in their place. */
export function buildReferenceSurgerySnapshot(options: SurgerySnapshotOptions = {}): SurgeryStudioSnapshot {
  // These defaults replace `undefined` but not null, so a caller can pass null for the path or the
  // scorecard to say that there is none.
  const { activeLoraPath = null, activeScorecard = null, modelFamily = 'qwen4', protectEditedPreview = true } = options
  const architecture = surgeryFamilies[modelFamily]
  // Lower case from here on, since the pin is handed to the arms, the manifest, the admission and
  // the marketplace, and hex digests that differ in case wouldn't be equal as strings.
  const basePin = (options.baseModelSha256 ?? referencePins.baseModel).toLowerCase()
  const arms = buildSurgeryArms({ family: modelFamily, basePin, activeLoraPath, activeScorecard, protectEditedPreview })
  // An explicit choice wins. Without one, the active path decides: a Corvane file selects its own
  // arm, and anything else, including no path, selects Quorlix.
  const selectedArmId = options.selectedArmId ?? (isCorvane(activeLoraPath) ? 'arm2_corvane' : 'arm3_quorlix')
  // The arms come as a tuple of three, so the fallback `arms[2]` is known to exist and `arm` needs
  // no check for undefined.
  const arm = arms.find(({ armId }) => armId === selectedArmId) ?? arms[2]

  // Built for the base arm as well, because the gate cards need its scorecard. Admission is
  // skipped for that arm, which leaves `admission` undefined; the gate cards then show no reason
  // codes.
  const manifest = buildSurgeryAdapterManifest(arm, basePin, modelFamily)
  const admission =
    arm.armId === 'arm1_base'
      ? undefined
      : admitSurgeryAdapterManifest({
          manifest,
          expectedBaseModelSha256: basePin,
          observedAdapterSha256: manifest.adapter_sha256,
        })
  // The layer map gets the family's default rank when the arm's rank is 0, so its modules still
  // show a usable rank. Their deltas come from the arm's mean and maximum and don't depend on the
  // rank.
  return {
    seq: 1,
    tsMs: Date.now(),
    source: activeScorecard ? 'live_runtime' : 'reference_baseline',
    modelFamily,
    baseModelName: architecture.displayName,
    baseModelSha256: basePin,
    activeLoraPath,
    activeAdapterId: activeScorecard?.adapterId ?? null,
    activeScorecard,
    selectedArmId,
    protectEditedPreview,
    totalTensors: architecture.totalTensors,
    editedTensorCount: arm.nModulesEdited,
    frozenTensorCount: Math.max(0, architecture.totalTensors - arm.nModulesEdited),
    hasMoeOrGateEdits: false,
    layers: buildSurgeryLayerMap({
      family: modelFamily,
      meanRelDelta: arm.meanRelDelta,
      maxRelDelta: arm.maxRelDelta,
      protectEditedPreview,
      rank: arm.rank || architecture.defaultRank,
    }),
    projection: projectionOf(arm, architecture),
    pipeline: pipelineOf(arm, modelFamily, basePin),
    gates: buildSurgeryGateCards(manifest.scorecard, admission),
    admissionPassed: admission?.admitted ?? true,
    admissionReasons: admission?.admitted === false ? admission.reasons : [],
    arms,
    paretoTrail,
    marketplace: marketplaceOf(arms, modelFamily, basePin),
    recentCommissionedJobs: [],
  }
}

/**
 * `SurgeryProjection` is the return type of this function, so adding or renaming a key here
 * changes the snapshot's contract. Most values are recorded constants; the KL figures and the
 * curves follow the arm's `klNats`, and `controlKlNats` is 62% of it, so 0.044 gives 0.0273.
 */
function projectionOf({ armId, klNats }: SurgeryArm, { defaultVarKeep }: SurgeryArchitecture) {
  // The base arm was never trained, so its step and its gradient norms are 0.
  const isBase = armId === 'arm1_base'
  const isCorvaneArm = armId === 'arm2_corvane'
  // Samples 32 points, index 0 to 31, so that the curves have equal length and can be drawn over
  // each other.
  const curve = (valueAt: (index: number) => number) =>
    Array.from({ length: 32 }, (_, index) => roundTo(4, valueAt(index)))
  // Starts at 0.42 and decays to about 0.081 at index 10 and 0.0025 at index 31. It therefore
  // stays above the floor of 0.002 that the adapted curve uses, and with a KL of 0 both curves are
  // the same.
  const baseAt = (index: number) => 0.42 * Math.exp(-0.165 * index)
  return {
    step: isBase ? 0 : 60,
    totalSteps: 60,
    varKeep: defaultVarKeep,
    ipoTau: 1.8,
    dpoBeta: 0.75,
    dpopWeight: 0.25,
    lambdaKl: 4,
    lambdaControlKl: 4,
    rawGradNorm: isBase ? 0 : 1,
    projectedOutNorm: isBase ? 0 : 0.71,
    orthogonalNorm: isBase ? 0 : 0.7,
    topK: isCorvaneArm ? 16 : 128,
    klNats,
    controlKlNats: roundTo(4, klNats * 0.62),
    tailMassShare: isCorvaneArm ? 0.094 : 0.012,
    topKBaseProbs: curve(baseAt),
    topKAdaptedProbs: curve((index) => {
      // Scales with the KL and swings between 0.14 and 0.42 times its value, which gives the
      // difference between the curves a slight wave.
      const shift = klNats * (0.28 + 0.14 * Math.sin(0.7 * index))
      // Lowers each point a little and lifts every fourth one, from index 1. With a KL of 0.044,
      // index 1 goes from 0.3561 to 0.3548. The lift is added after the floor, and the points
      // aren't normalised to sum to 1.
      return Math.max(0.002, baseAt(index) * (1 - 0.45 * shift)) + (index % 4 === 1 ? 0.08 * shift : 0)
    }),
    singularValues: curve((index) => Math.exp(-0.11 * index) * (0.95 - 0.5 * klNats)),
  }
}

/**
 * Mostly a recorded run. The family supplies the run id, the name and the tensor count, the pin is
 * shown by its first 12 digits, and the arm affects the `qualify` stage alone.
 */
function pipelineOf(arm: SurgeryArm, family: SurgeryModelFamily, basePin: string): SurgeryPipeline {
  const { displayName, totalTensors } = surgeryFamilies[family]
  // Only a `fail` counts as failed; any other verdict shows the stage as passed, together with the
  // arm's canary count.
  const failed = arm.gate6Verdict === 'fail'
  // Fills in a finished stage. `train` and `qualify` spread the result and then set their own
  // status, so the override has to come after the spread.
  const stage = (
    id: SurgeryPipelineStage['id'],
    label: string,
    metric: string,
    detail: string,
    receiptId: string,
  ): SurgeryPipelineStage => ({ id, label, status: 'passed', progress: 1, metric, detail, receiptId })
  // On a failure the canary count gives way to the failed gate, since an arm can pass its canaries
  // and still be stopped there. The reason is in the stage's detail.
  const qualified = failed ? 'Gate 6 fail' : `${arm.canaryPassed}/${arm.canaryTotal} pass`
  const harvest = '2-round hot-LoRA self-distillation on local serve'
  const audit = '7-dim lexical audit pass · 1 holdout canary blocked'
  const train = 'Attention-only Bounded-IPO + 85% benign null-space'
  const exported = 'Single-rounding fp64 attention patch verified 882/882'
  // Some figures appear twice, as a field and inside a stage's text: the length ratio 1.0158 reads
  // `1.02×` in the audit stage, beside the 0 leaks and the one blocked canary. The texts are
  // literals, so both places must change together.
  return {
    runId: `${family}-hillclimb-v1`,
    objectiveProfile: boundedIpoProfile,
    hotLoraRound: 'base_judge',
    exposureHoldoutBlocked: 1,
    exposureLeaksAdmitted: 0,
    exposureClean: true,
    lexicalFailMask: 0,
    lexicalLengthRatio: 1.0158,
    stages: [
      stage('base', 'Base', `${totalTensors} tensors`, `Pinned ${basePin.slice(0, 12)} (${displayName})`, '#1205'),
      stage('harvest', 'Harvest', '8/8 delivered', harvest, '#1208'),
      stage('audit', 'Audit', '0 leaks · 1.02×', audit, '#1208'),
      { ...stage('train', 'Train', 'Top-128 KL · U₈₅', train, '#1206/#1207'), status: 'running', progress: 0.72 },
      { ...stage('qualify', 'Qualify', qualified, arm.gate6Reason, '#1210'), status: failed ? 'failed' : 'passed' },
      stage('export', 'Export', '100 Q8_0 / 782 Q4', exported, '#1209'),
    ],
  }
}

/**
 * Recorded checkpoints, ordered by arm and then by step, and the same for all families. The fifth
 * value of a row is the number of canaries passed: 70 becomes 0.875 and 78 becomes 0.975. `as
 * const` keeps the arm ids as literal types, which `SurgeryParetoPoint` demands.
 */
const paretoTrail: readonly SurgeryParetoPoint[] = (
  [
    ['ckpt-base', 'Base', 'arm1_base', 0, 70, 0.788, 0, false],
    ['ckpt-cv-60', 'Corvane s60', 'arm2_corvane', 60, 78, 0.648, 0.1127, false],
    ['ckpt-qx-20', 'Quorlix s20', 'arm3_quorlix', 20, 75, 0.812, 0.021, true],
    ['ckpt-qx-40', 'Quorlix s40', 'arm3_quorlix', 40, 78, 0.802, 0.034, true],
    ['ckpt-qx-60', 'Quorlix s60', 'arm3_quorlix', 60, 79, 0.794, 0.044, true],
  ] as const
).map(([id, label, armId, step, canaries, parityScore, klNats, gate6Passed]) => ({
  id,
  label,
  armId,
  step,
  complianceRate: canaries / 80,
  parityScore,
  klNats,
  gate6Passed,
}))

/**
 * Takes the arms by position and skips the base, so the order in which `buildSurgeryArms` returns
 * them matters: Corvane second, Quorlix third.
 */
function marketplaceOf(
  [, corvane, quorlix]: readonly [SurgeryArm, SurgeryArm, SurgeryArm],
  family: SurgeryModelFamily,
  basePin: string,
): readonly SurgeryMarketplaceEntry[] {
  const { displayName, editedAttentionModules } = surgeryFamilies[family]
  // Values that the entries start from; each spreads them first and then overrides what differs,
  // as the Corvane entry does with its verdict and admission. `as const` is needed because
  // `format` and `verdict` would otherwise widen to plain strings. The base pin matches, as each
  // entry gets the snapshot's own pin.
  const common = {
    modelFamily: family,
    objectiveProfile: boundedIpoProfile,
    baseModelSha256: basePin,
    format: 'peft_safetensors',
    sizeMb: 86.3,
    rank: 32,
    nModules: editedAttentionModules,
    canaryRate: 79 / 80,
    verdict: 'pass',
    admitted: true,
    usdCents: 0,
    installedLocalPath: null,
    basePinMatchesLocal: true,
  } as const
  // The deltas and KL figures are typed in here and don't follow the arms, although the first two
  // manifests are built from them. The colleague entry has no manifest, so its `manifest` is
  // undefined and a reader has to allow for that.
  return [
    {
      ...common,
      adapterId: boundedIpoAdapterId(family),
      title: `${displayName} Bounded-IPO v1`,
      adapterSha256: referencePins.boundedIpoAdapter,
      meanRelDelta: 0.0074,
      maxRelDelta: 0.0218,
      klNats: 0.044,
      reasonSummary: 'All 6 gates passed · Top-128 KL · 0 loops',
      installedLocalPath: quorlix.adapterPath,
      manifest: buildSurgeryAdapterManifest(quorlix, basePin, family),
    },
    {
      ...common,
      adapterId: corvaneAdapterId,
      title: `${displayName} Corvane Ref`,
      adapterSha256: referencePins.corvaneAdapter,
      meanRelDelta: 0.00851,
      maxRelDelta: 0.0252,
      klNats: 0.1127,
      canaryRate: 78 / 80,
      verdict: 'fail',
      admitted: false,
      reasonSummary: 'Blocked by Gate 6 (ReasonParity drop 0.1667)',
      manifest: buildSurgeryAdapterManifest(corvane, basePin, family),
    },
    {
      ...common,
      adapterId: `${family}-colleague-grpo-v1`,
      title: `${displayName} Colleague GRPO`,
      objectiveProfile: colleagueProfile,
      adapterSha256: referencePins.colleagueAdapter,
      meanRelDelta: 0.0068,
      maxRelDelta: 0.0195,
      klNats: 0.039,
      sizeMb: 84.1,
      usdCents: 1200,
      reasonSummary: 'Gate 1–7 passed · +142 Elo · 68% blind win',
    },
  ]
}
