/*
 * Puts together the list of models for the picker from what is already known: the latest provider
 * statuses, the snapshot of the local models and, without one, the files on disk. It sends no
 * requests, so it is as fresh as the statuses it is given. The order of the array is the order in
 * the picker. Models that can't run on this computer are left out, while those that merely lack a
 * key, a server or an installation stay with `ready` false.
 */
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { cloudModelCatalog } from '#shared/models/cloud-models.ts'
import { type ModelPickerEntry, pickerEntry, pickerModels } from '#shared/models/picker-models.ts'
import { resolveErgoLocalPaths } from '../../local-servers/ergo/paths.ts'
import { resolveQwen4LocalPaths } from '../../local-servers/qwen4/paths.ts'
import { hostOf } from '../../local-servers/qwen4/served-model.ts'
import { qwen4Variants } from '../../models/catalogue/qwen4-variants.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { ProviderStatuses } from './provider-statuses.ts'

export interface ModelSources {
  /** Null while nobody manages the models on this computer; then their files are looked for. */
  readonly localModel: LocalModelSnapshot | null
  readonly providers: ProviderStatuses
  readonly places: SearchPlaces
}

/** Older models that conversations may still use, but that aren't offered any more. */
const retired: readonly string[] = ['google/gemini-4-argon', 'google/gemini-3.8-flash']

/** A server that tells less hasn't loaded its model yet. */
const leastContext = 4096
/**
 * Zero, null and 2048 all become undefined, as if no size had been told; 4096 is the first that
 * counts.
 */
const credible = (tokens: number | null | undefined) => (tokens && tokens >= leastContext ? tokens : undefined)

/** What a person can choose from. */
export function buildDesktopModelsList(sources: ModelSources): ModelPickerEntry[] {
  const { localModel, places, providers } = sources
  // One reading for the whole list. A Fireworks key that was never checked counts as ready; after
  // the first check, only a reachable service does.
  const [ergo, subq, fireworks] = [providers.ergo.current, providers.subq.current, providers.fireworks.current]
  const ergoLocal = resolveErgoLocalPaths(places)
  return [
    { ...pickerEntry(pickerModels.agentTavik), ready: true },
    ...cloudModelCatalog.filter(({ id }) => !retired.includes(id)),
    {
      ...pickerEntry(pickerModels.fireworks, credible(fireworks.maxCtx)),
      ready: fireworks.reachable || (fireworks.hasApiKey && fireworks.checkedAtMs === 0),
    },
    zuzuravEntry(localModel),
    ...(ergoLocal.supported ? [{ ...pickerEntry(pickerModels.ergoLocal), ready: ergoLocal.installed }] : []),
    ...qwen4Entry(localModel, places),
    {
      ...pickerEntry(pickerModels.ergo, credible(ergo.maxCtx)),
      ready: ergo.reachable,
      // On a server of another make, another model answers. Until a server has told, nobody knows of which it is.
      ...(ergo.served?.name && { name: ergo.served.name }),
      ...(ergo.configured && !ergo.model && { name: hostOf(ergo.url) }),
    },
    { ...pickerEntry(pickerModels.subq), ready: subq.configured },
  ]
}

function zuzuravEntry(localModel: LocalModelSnapshot | null): ModelPickerEntry {
  // Here a small size is raised, not discarded: 2048 becomes 4096. Without a snapshot no size is
  // passed on.
  const context = localModel ? Math.max(leastContext, localModel.effectiveContextTokens) : undefined
  const active = localModel?.variants.find(({ id }) => id === localModel.activeVariantId)
  // The hardware, the installation and the variant must all agree. A missing snapshot or active
  // variant leaves undefined, which becomes false below.
  const ready = localModel?.hardware.supported && active?.installed && active.supportedOnHardware
  return { ...pickerEntry(pickerModels.zuzurav, context), ready: ready ?? false }
}

/** None on a computer that can't run it. */
function qwen4Entry(localModel: LocalModelSnapshot | null, places: SearchPlaces): ModelPickerEntry[] {
  const qwen4 = localModel?.qwen4
  if (!localModel || !qwen4) {
    // With no snapshot, or one without Qwen4, the files on disk decide, and the entry has no
    // measurements or warnings.
    const { supported, installed } = resolveQwen4LocalPaths(places, qwen4Variants)
    return supported ? [{ ...pickerEntry(pickerModels.qwen4), ready: installed }] : []
  }
  const { hardware, bootstrap, variants } = localModel
  // Both must hold. If there is a backend, an unsupported model stays in the list as not ready, so
  // that its warning can still be shown.
  if (!qwen4.supported && hardware.backend === 'none') return []
  // If no variant has this id, speed and verified abilities stay undefined and the entry is still
  // made.
  const active = variants.find(({ id }) => id === qwen4.activeVariantId)
  // Only a bootstrap under way has a text to show; idle and ready ones give none.
  const isBootstrapping = bootstrap && bootstrap.phase !== 'idle' && bootstrap.phase !== 'ready'
  return [
    {
      ...pickerEntry(pickerModels.qwen4, qwen4.effectiveContextTokens || undefined),
      name: qwen4.modelName,
      ready: qwen4.installed && qwen4.supported,
      measuredTokPerSec: active?.measuredTokPerSec,
      verifiedTools: active?.verifiedTools,
      verifiedVision: active?.verifiedVision,
      bootstrapStatusText: (isBootstrapping && bootstrap.statusText) || undefined,
      contentionWarningText: hardware.verdict === 'LM_HW_VRAM_CONTENTION' ? hardware.reason : undefined,
    },
  ]
}
