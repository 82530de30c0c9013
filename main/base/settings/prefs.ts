/*
 * Builds a full set of settings, either from a stored record or from the current set and a patch.
 * Both ways run through the same settling functions, which take the given values and a set to fall
 * back on: the defaults when reading, the current settings when changing. Plain settings go
 * through a table of rules, one by one, while those that depend on each other or may be missing
 * have functions of their own. The parts are spread into a new object, so neither the defaults nor
 * the current settings are written to here.
 */
import { type DesktopPrefs, defaultDesktopPrefs, type RuntimeTrack, type VantrelMode } from '#shared/contracts/prefs.ts'
import { qwen4ViewerFocusIds } from '#shared/contracts/qwen4-telemetry.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import {
  changeLocalModelPrefs,
  type LocalModelPrefs,
  normalizeVerifiedSelection,
  readLocalModelPrefs,
} from './local-model-prefs.ts'
import { filledText, filledTexts, flag, number, oneOf, type Rule, text } from './rules.ts'

/** Settings of which each stands for itself. */
type PlainPrefs = Omit<
  DesktopPrefs,
  | keyof LocalModelPrefs
  | 'localModelLastVerifiedSelection'
  | 'vantrelMode'
  | 'runtimeTrack'
  | 'interactiveApprovals'
  | 'agentTavikFastPathEnabled'
  | 'agentTavikFastPathBackgroundPrewarm'
>

/**
 * The mapped type demands a rule for each plain setting, so a new one in `DesktopPrefs` doesn't
 * compile until it has its line here. Numbers beyond the bounds are moved, not refused: a
 * `fontSize` of 40 becomes 18. `least` marks where refusal begins: a budget of 0 is refused and
 * the earlier one stays, but 0.05 is raised to 0.1; an idle time of -1 is refused, while 0 is
 * kept.
 */
const rules: { [Name in keyof PlainPrefs]-?: Rule<PlainPrefs[Name]> } = {
  selectedModel: filledText,
  leftCloudModel: text,
  modelChoiceCounts: flag,
  colorTheme: oneOf('darklit'),
  panelOpen: flag,
  activePanelTab: oneOf('files', 'review', 'context'),
  panelWidth: number(300, 760),
  notificationsEnabled: flag,
  preferredEditor: filledText,
  fontSize: number(11, 18),

  localModelPrewarm: flag,
  localModelBootstrapEnabled: flag,

  localOnlyMode: flag,
  egressPolicy: oneOf('strict_local', 'local_with_byo', 'pro_cloud'),
  offlineForced: flag,
  ergoEndpointUrl: text,

  claudeDelegateEnabled: flag,
  claudeDelegateBinaryPath: text,
  claudeDelegateAuthMode: oneOf('local_cli', 'api_key'),
  claudeDelegateModel: text,
  claudeDelegatePermissionMode: oneOf('default', 'acceptEdits', 'plan'),
  claudeDelegateMaxBudgetUsd: number(0.1, 500, { least: Number.MIN_VALUE, decimals: 2 }),
  claudeDelegateWorktreeByDefault: flag,

  antigravityDelegateEnabled: flag,
  antigravityDelegateBinaryPath: text,
  antigravityDelegateAuthMode: oneOf('oauth_personal', 'oauth_business', 'vertex_adc', 'api_key'),
  antigravityDelegateProfileMode: oneOf('shared', 'isolated'),
  antigravityDelegateModel: text,
  antigravityDelegateEffort: oneOf('', 'low', 'medium', 'high', 'xhigh', 'max'),
  antigravityDelegateExecutionMode: oneOf('default', 'accept-edits', 'auto', 'plan'),
  antigravityDelegateEnableSandbox: flag,
  antigravityDelegateGcpProject: text,
  antigravityDelegateGcpLocation: filledText,
  antigravityDelegateShareMcpServers: flag,
  antigravityDelegateWorktreeByDefault: flag,
  antigravityDelegateAutoResumeAfterUsageLimit: flag,
  antigravityDelegateDisableTelemetry: flag,

  qwen4ViewerAccent: oneOf('cyan', 'monochrome'),
  qwen4ViewerDefaultFocus: oneOf(...qwen4ViewerFocusIds),
  qwen4ViewerWidthPx: number(380, 920),

  localModelSeedSwarm: flag,
  localModelMaxUploadMbps: number(0, 1000, { least: 0 }),
  localModelMaxDownloadMbps: number(0, 10_000, { least: 0 }),
  localModelHfFirst: flag,

  agentTavikInferenceTarget: filledText,
  agentTavikExecutionTarget: filledText,
  agentTavikSecretEgressPolicy: oneOf('scrub_secrets', 'raw_owner_only'),
  agentTavikFailoverPolicy: oneOf('ask', 'fallback_local', 'fail_closed'),
  agentTavikManualInferenceUrls: filledTexts,
  tailnetInferenceShareEnabled: flag,
  tailnetInferenceIdleUnloadMin: number(0, 1440, { least: 0 }),
}

/** The settings in a stored record of any version, each with a value that it can have. Fails when there are none. */
export function readPrefs(stored: unknown): DesktopPrefs {
  // Only plain settings get their numbers converted below; the other functions see the record as
  // it was stored.
  const record = recordOf(stored)
  if (!record) throw new Error('The stored settings are not a record.')
  return {
    ...settlePlainPrefs(withNumbers(record), defaultDesktopPrefs),
    ...settleMode(record, defaultDesktopPrefs),
    ...settleApprovals(record, defaultDesktopPrefs),
    ...readLocalModelPrefs(record, defaultDesktopPrefs),
    localModelLastVerifiedSelection: normalizeVerifiedSelection(record.localModelLastVerifiedSelection),
  }
}

/** The settings after a change. A value that a setting can't have changes nothing. */
export function changePrefs(current: DesktopPrefs, patch: Partial<DesktopPrefs>): DesktopPrefs {
  // No `withNumbers` here, unlike when reading: a patch with the text '14' for `fontSize` is
  // refused by its rule, and the current size stays.
  const given: JsonRecord = { ...patch }
  // Undefined means that the patch doesn't speak of the selection. Anything else, null too, goes
  // through the normalizer instead of falling back to the current one.
  const verified = given.localModelLastVerifiedSelection
  return {
    ...settlePlainPrefs(given, current),
    ...settleMode(given, current),
    ...settleApprovals(given, current),
    ...changeLocalModelPrefs(current, given),
    localModelLastVerifiedSelection:
      verified === undefined ? current.localModelLastVerifiedSelection : normalizeVerifiedSelection(verified),
  }
}

/**
 * Goes through the names of the rules, not those of the given record, so unknown names drop out
 * and missing ones are filled from `before`.
 */
function settlePlainPrefs(given: JsonRecord, before: DesktopPrefs): PlainPrefs {
  const names = Object.keys(rules) as (keyof PlainPrefs)[]
  // It must be `??`, since false, 0 and '' are values that a rule may accept; with `||` nobody
  // could switch off a flag that was on.
  return Object.fromEntries(names.map((name) => [name, rules[name](given[name]) ?? before[name]])) as PlainPrefs
}

/** Missing until somebody has chosen. */
function settleApprovals(given: JsonRecord, before: DesktopPrefs): Pick<DesktopPrefs, 'interactiveApprovals'> {
  const interactiveApprovals = flag(given.interactiveApprovals) ?? before.interactiveApprovals
  // The name is left out rather than set to undefined, so that the result has no such key before a
  // choice. A choice of false is kept like one of true.
  return interactiveApprovals === undefined ? {} : { interactiveApprovals }
}

/** Earlier versions stored some numbers as texts. */
function withNumbers(stored: JsonRecord): JsonRecord {
  // The type of the default decides, so '14' for `fontSize` becomes 14, while a text setting that
  // holds '14' stays a text. What is no number becomes NaN, which the rule refuses, and the
  // default takes its place.
  const isNumber = (name: string) => typeof defaultDesktopPrefs[name as keyof DesktopPrefs] === 'number'
  return Object.fromEntries(
    Object.entries(stored).map(([name, value]) => [name, isNumber(name) ? Number(value) : value]),
  )
}

/**
 * These two tables must stay each other's inverse, or a mode derived from a track wouldn't lead
 * back to it.
 */
const trackOfMode: Record<VantrelMode, RuntimeTrack> = { local: 'local', cloud: 'pro' }
const modeOfTrack: Record<RuntimeTrack, VantrelMode> = { local: 'local', pro: 'cloud' }

/** Who sets one of the two names has set both. */
function settleMode(given: JsonRecord, before: DesktopPrefs): Pick<DesktopPrefs, 'vantrelMode' | 'runtimeTrack'> {
  // The other name comes before the earlier value: with `before` at local and local, a patch of
  // only `vantrelMode: 'cloud'` gives the track 'pro'. Were `before` asked first, the track would
  // stay local beside a cloud mode. With neither name given, both stay as they were.
  const mode = oneOf('local', 'cloud')(given.vantrelMode)
  const track = oneOf('local', 'pro')(given.runtimeTrack)
  return {
    vantrelMode: mode ?? (track && modeOfTrack[track]) ?? before.vantrelMode,
    runtimeTrack: track ?? (mode && trackOfMode[mode]) ?? before.runtimeTrack,
  }
}
