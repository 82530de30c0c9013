import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { findModelVariant, modelFamilyOf } from '../../models/catalogue/catalogue.ts'
import type { ModelVariant } from '../../models/catalogue/model-variant.ts'
import { qwen4Variants } from '../../models/catalogue/qwen4-variants.ts'
import { recommendQwen4Variant, recommendZuzuravVariant } from '../../models/catalogue/recommend.ts'
import { zuzuravVariants } from '../../models/catalogue/zuzurav-variants.ts'
import type { HardwareReport } from '../../models/hardware/hardware-report.ts'
import type { QuorlixModelStore } from '../../models/store/model-store.ts'
import type { Qwen4LocalPaths } from '../qwen4/paths.ts'

/** Also of one that the catalogue doesn't have any more. */
export const isQwen4VariantId = (id: string): boolean =>
  modelFamilyOf(findModelVariant(id) ?? { id }) === 'qwen4-35b-a3b'

type Chosen = Pick<DesktopPrefs, 'localModelVariantId' | 'localModelQwen4VariantId'>

/** The variant of Zuzurav 2 Mini that the person has chosen, else the one that fits this computer. */
export function activeZuzuravVariant(prefs: Chosen, report: HardwareReport | null): ModelVariant {
  return findModelVariant(prefs.localModelVariantId.trim(), zuzuravVariants) ?? recommendedZuzuravVariant(report)
}

export const recommendedZuzuravVariant = (report: HardwareReport | null): ModelVariant =>
  report ? recommendZuzuravVariant(machineOf(report)) : zuzuravVariants[0]!

/** The variant of Qwen4 that the person has chosen, else the one that is here, else the one that fits. */
export function activeQwen4Variant(
  prefs: Chosen,
  paths: Qwen4LocalPaths,
  store: QuorlixModelStore,
  report: HardwareReport | null,
): ModelVariant {
  const named = [prefs.localModelQwen4VariantId, prefs.localModelVariantId, servedQwen4VariantId(paths) ?? '']
  return (
    named.map((id) => findModelVariant(id.trim(), qwen4Variants)).find((variant) => variant !== undefined) ??
    qwen4Variants.find(({ id }) => store.isInstalled(id)) ??
    (report ? recommendQwen4Variant(machineOf(report)) : qwen4Variants[0]!)
  )
}

/** What the server would load. A file that isn't in the catalogue counts as the variant for files of people's own. */
export const servedQwen4VariantId = ({ variantId, modelPath }: Qwen4LocalPaths): string | null =>
  variantId ?? (modelPath ? 'qwen4-35b-a3b-custom' : null)

const machineOf = ({ platform, systemRamGB, backend, gpuVramTotalGB }: HardwareReport) => ({
  platform,
  ramGB: systemRamGB,
  ...(backend === 'cuda' && { cudaVramGB: gpuVramTotalGB }),
})
