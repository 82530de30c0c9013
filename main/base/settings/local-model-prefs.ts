import type { DesktopPrefs, LocalModelEntryConfig, VerifiedLocalSelection } from '#shared/contracts/prefs.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { filledText, flag, number, oneOf, text } from './rules.ts'

/**
 * Settings of local models stand twice in the record: on its top level for each family of models, where most of the
 * program reads them, and by model in `localModelConfigs`. A change of one side is carried over to the other.
 */

type Family = 'zuzurav' | 'qwen4'
type Entries = Record<string, LocalModelEntryConfig>

export type LocalModelPrefs = Pick<
  DesktopPrefs,
  | 'localModelVariantId'
  | 'localModelContextTokens'
  | 'localModelQwen4VariantId'
  | 'localModelQwen4ContextTokens'
  | 'localModelReasoningEffort'
  | 'localModelDuzezeEnabled'
  | 'localModelQwen4MtpEnabled'
  | 'localModelQwen4VisionEnabled'
  | 'localModelConfigs'
>

/** The entries that hold for a whole family. */
const familyKeys = { zuzurav: 'zuzurav-2-mini', qwen4: 'qwen4-35b-a3b' } as const

/** A variant that is the plain model with this adapter. */
const uncensoredLora = 'zuzurav-2-mini-uncensored-lora'

const smallestContext = 4096
const largestContext = { zuzurav: 65_536, qwen4: 1_048_576 }

/** What holds for one model: its own settings, then its family's. */
export function resolveLocalModelConfig(prefs: LocalModelPrefs, modelId: string): LocalModelEntryConfig {
  const configs = prefs.localModelConfigs
  const own = configs[modelId.trim()]
  const reasoningEffort = prefs.localModelReasoningEffort
  if (isOfFamily('qwen4', modelId)) {
    return { reasoningEffort, ...qwen4Values(prefs), ...configs[familyKeys.qwen4], ...own }
  }
  const { visionEnabled: _, ...family } = configs[familyKeys.zuzurav] ?? {}
  return { reasoningEffort, ...zuzuravValues(prefs), ...family, ...own }
}

/** Fills what a stored record lacks: one side from the other, then from the defaults. */
export function readLocalModelPrefs(stored: JsonRecord, defaults: LocalModelPrefs): LocalModelPrefs {
  const { prefs, entries, zuzurav, qwen4 } = settle(stored, defaults)
  const reasoningEffort = prefs.localModelReasoningEffort
  return {
    ...prefs,
    localModelConfigs: {
      ...entries,
      [familyKeys.zuzurav]: { reasoningEffort, ...zuzuravValues(prefs), ...loraOfVariant(prefs), ...zuzurav },
      [familyKeys.qwen4]: { reasoningEffort, ...qwen4Values(prefs), ...qwen4 },
    },
  }
}

/** An entry of the patch replaces the whole entry that was there; what it doesn't name is taken from the top level. */
export function changeLocalModelPrefs(current: LocalModelPrefs, patch: JsonRecord): LocalModelPrefs {
  const { prefs, entries, zuzurav, qwen4 } = settle(patch, current)
  const before = current.localModelConfigs
  const effort = topLevelEffort(patch.localModelReasoningEffort)
  const givenEffort = effort && { reasoningEffort: effort }

  const configs: Entries = {
    ...before,
    ...entries,
    [familyKeys.zuzurav]: {
      ...before[familyKeys.zuzurav],
      ...givenEffort,
      ...loraOfVariant(prefs),
      ...zuzurav,
      ...zuzuravValues(prefs),
    },
    [familyKeys.qwen4]: { ...before[familyKeys.qwen4], ...givenEffort, ...qwen4, ...qwen4Values(prefs) },
  }

  // The settings page shows the entry of the chosen variant, so what was changed for the family shows there too.
  const variant = prefs.localModelQwen4VariantId
  if (configs[variant] && !entries[variant]) {
    const values = qwen4Values(prefs)
    const changed: LocalModelEntryConfig = { ...configs[variant], ...givenEffort }
    if (patch.localModelQwen4ContextTokens !== undefined) changed.contextTokens = values.contextTokens
    if (flag(patch.localModelQwen4MtpEnabled) !== undefined) changed.mtpEnabled = values.mtpEnabled
    if (flag(patch.localModelQwen4VisionEnabled) !== undefined) changed.visionEnabled = values.visionEnabled
    configs[variant] = changed
  }
  return { ...prefs, localModelConfigs: configs }
}

/** The top level that follows from a record or patch: its own value, its entry's, else the one before. */
function settle(given: JsonRecord, before: LocalModelPrefs) {
  const localModelVariantId = text(given.localModelVariantId) ?? before.localModelVariantId
  const localModelQwen4VariantId = text(given.localModelQwen4VariantId) ?? before.localModelQwen4VariantId
  const entries = readEntries(given.localModelConfigs)
  const zuzurav = pickEntry(entries, 'zuzurav', localModelVariantId)
  const qwen4 = pickEntry(entries, 'qwen4', localModelQwen4VariantId)

  const prefs = {
    localModelVariantId,
    localModelQwen4VariantId,
    localModelContextTokens:
      contextTokens('zuzurav', given.localModelContextTokens ?? zuzurav?.contextTokens) ??
      before.localModelContextTokens,
    localModelQwen4ContextTokens:
      contextTokens('qwen4', given.localModelQwen4ContextTokens ?? qwen4?.contextTokens) ??
      before.localModelQwen4ContextTokens,
    localModelReasoningEffort:
      topLevelEffort(given.localModelReasoningEffort) ??
      nearestTopLevelEffort(qwen4?.reasoningEffort ?? zuzurav?.reasoningEffort) ??
      before.localModelReasoningEffort,
    localModelDuzezeEnabled:
      flag(given.localModelDuzezeEnabled) ?? zuzurav?.mtpEnabled ?? before.localModelDuzezeEnabled,
    localModelQwen4MtpEnabled:
      flag(given.localModelQwen4MtpEnabled) ?? qwen4?.mtpEnabled ?? before.localModelQwen4MtpEnabled,
    localModelQwen4VisionEnabled:
      flag(given.localModelQwen4VisionEnabled) ?? qwen4?.visionEnabled ?? before.localModelQwen4VisionEnabled,
  }
  return { prefs, entries, zuzurav, qwen4 }
}

const zuzuravValues = (prefs: Omit<LocalModelPrefs, 'localModelConfigs'>) => ({
  contextTokens: prefs.localModelContextTokens,
  mtpEnabled: prefs.localModelDuzezeEnabled,
})

const qwen4Values = (prefs: Omit<LocalModelPrefs, 'localModelConfigs'>) => ({
  contextTokens: prefs.localModelQwen4ContextTokens,
  mtpEnabled: prefs.localModelQwen4MtpEnabled,
  visionEnabled: prefs.localModelQwen4VisionEnabled,
})

const loraOfVariant = ({ localModelVariantId }: { localModelVariantId: string }) =>
  localModelVariantId === uncensoredLora ? { activeLoraId: uncensoredLora } : {}

function isOfFamily(family: Family, key: string): boolean {
  const name = key.trim().toLowerCase()
  return name === `quorlix/${familyKeys[family]}` || name.startsWith(`${family}-`)
}

/** The family's own entry, else the chosen variant's, else the first of any variant. */
function pickEntry(entries: Entries, family: Family, variantId: string): LocalModelEntryConfig | undefined {
  const isOthers = family === 'zuzurav' && isOfFamily('qwen4', variantId)
  return (
    entries[familyKeys[family]] ??
    entries[`quorlix/${familyKeys[family]}`] ??
    (isOthers ? undefined : entries[variantId]) ??
    Object.entries(entries).find(([key]) => isOfFamily(family, key))?.[1]
  )
}

function readEntries(given: unknown): Entries {
  return Object.fromEntries(
    Object.entries(recordOf(given) ?? {}).flatMap(([name, value]) => {
      const key = name.trim()
      const entry = recordOf(value)
      return key && entry ? [[key, readEntry(key, entry)]] : []
    }),
  )
}

/** Only what the entry names: what it lacks comes from the family. */
function readEntry(key: string, given: JsonRecord): LocalModelEntryConfig {
  const family = isOfFamily('qwen4', key) ? 'qwen4' : 'zuzurav'
  const values = {
    contextTokens: given.contextTokens === undefined ? undefined : (contextTokens(family, given.contextTokens) ?? 0),
    mtpEnabled: flag(given.mtpEnabled),
    visionEnabled: flag(given.visionEnabled),
    activeLoraId: loraId(given.activeLoraId),
    reasoningEffort: oneOf('off', 'low', 'medium', 'high', 'xhigh')(given.reasoningEffort),
  }
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined))
}

export function normalizeVerifiedSelection(given: unknown): VerifiedLocalSelection | null {
  const selection = recordOf(given)
  const variantId = filledText(selection?.variantId)
  const tokens = Number(selection?.contextTokens)
  if (!variantId || !(tokens >= 0)) return null
  const activeLoraId = loraId(selection?.activeLoraId)
  return {
    variantId,
    contextTokens: contextTokens('qwen4', tokens) ?? 0,
    ...(activeLoraId !== undefined && { activeLoraId }),
  }
}

/** Null says that the person wants none. */
const loraId = (given: unknown) => (given === null ? null : text(given) === '' ? null : text(given))

/** 0 leaves the size to the program. */
function contextTokens(family: Family, given: unknown): number | undefined {
  const size = number(0, largestContext[family])(given)
  return size && Math.max(size, smallestContext)
}

const topLevelEffort = oneOf('low', 'medium', 'high')

const nearestTopLevelEffort = (effort: LocalModelEntryConfig['reasoningEffort']) =>
  effort === 'off' ? 'low' : effort === 'xhigh' ? 'high' : effort
