import type { LocalModelFamily } from '#shared/contracts/local-model.ts'
import { modelCompanions } from './companions.ts'
import type { ModelCompanion, ModelVariant } from './model-variant.ts'
import { qwen4Variants } from './qwen4-variants.ts'
import { zuzuravVariants } from './zuzurav-variants.ts'

/** Every model file that the program knows how to run on this computer. */
export const modelCatalog: readonly ModelVariant[] = [...zuzuravVariants, ...qwen4Variants]

export const findModelVariant = (id: string, variants = modelCatalog): ModelVariant | undefined =>
  variants.find((variant) => variant.id === id)

export const findModelCompanion = (id: string): ModelCompanion | undefined =>
  modelCompanions.find((companion) => companion.id === id)

/** An overlay changes another variant and can't run alone. */
export const isOverlayVariant = (variant: Pick<ModelVariant, 'baseVariantId'>): boolean =>
  variant.baseVariantId !== null

/** The variant whose weights are loaded: the one below an overlay, else the variant itself. */
export function resolveOverlayBaseVariant(variant: ModelVariant, variants = modelCatalog): ModelVariant {
  if (variant.baseVariantId === null) return variant
  const base = findModelVariant(variant.baseVariantId, variants)
  if (base) return base
  throw new Error(`Overlay variant "${variant.id}" references unknown base variant "${variant.baseVariantId}"`)
}

/** Zuzurav 2 Mini, unless something says that it's a Qwen4. */
export function modelFamilyOf(variant?: { id?: string; modelFamily?: LocalModelFamily }): LocalModelFamily {
  return variant?.modelFamily ?? (variant?.id?.startsWith('qwen4-') ? 'qwen4-35b-a3b' : 'zuzurav-2-mini')
}
