/*
 * Models what an adapter changes in each layer, from a mean and a maximum instead of measured
 * tensors. `buildSurgeryLayerMap` walks the family's layers, `moduleAt` estimates a delta for each
 * module, and `surgeryLayer` sums them up. There is no randomness, so the same options give the
 * same map. `surgeryLayer` and `roundTo` are exported, so layers can also be put together from
 * other deltas.
 */
import { layerCountOf, type SurgeryLayerKind, type SurgeryModelFamily, surgeryFamilies } from './families.ts'

/** One layer of a model, and what an adapter changes there. */
export interface SurgeryLayer {
  readonly layerIndex: number
  readonly layerKind: SurgeryLayerKind
  readonly edited: boolean
  readonly gateFrozen: boolean
  readonly meanRelDelta: number
  readonly maxRelDelta: number
  readonly modules: readonly SurgeryModuleDelta[]
}

export interface SurgeryModuleDelta {
  readonly moduleName: string
  readonly tensorKey: string
  readonly rank: number
  /** How much the module changes, measured by its own size. */
  readonly relFrobeniusDelta: number
  readonly l2Norm: number
  readonly precisionTier: 'q8_0' | 'bf16' | 'q4_k_m' | 'frozen'
}

export interface LayerMapOptions {
  readonly family: SurgeryModelFamily
  readonly meanRelDelta: number
  readonly maxRelDelta: number
  readonly rank: number
  readonly protectEditedPreview: boolean
}

/** What an adapter with these figures would typically change; for where no file can be measured. */
export function buildSurgeryLayerMap(options: LayerMapOptions): readonly SurgeryLayer[] {
  const architecture = surgeryFamilies[options.family]
  return Array.from({ length: layerCountOf(architecture) }, (_, index) => {
    const kind = architecture.layerKindAt(index)
    // Divides by the last trunk index, so the final trunk layer gets exactly 1. A drafting head
    // would lie just beyond that, but it has no modules and the value goes unused.
    const depth = index / Math.max(1, architecture.trunkLayers - 1)
    const modules = modulesOf[kind].map((name, place) => moduleAt(options, { index, kind, depth, name, place }))
    // `edited` is passed explicitly because the modules are listed even for a mean of 0; the
    // default, which looks at their number, would mark such layers as edited.
    return surgeryLayer(index, kind, modules, { edited: options.meanRelDelta > 0 && kind !== 'mtp' })
  })
}

/**
 * Works for an empty list too: the mean divides by at least 1, and the maximum starts at 0 where
 * `Math.max()` alone would give `-Infinity`.
 */
export function surgeryLayer(
  layerIndex: number,
  layerKind: SurgeryLayerKind,
  modules: readonly SurgeryModuleDelta[],
  { edited = modules.length > 0, gateFrozen = true } = {},
): SurgeryLayer {
  const deltas = modules.map(({ relFrobeniusDelta }) => relFrobeniusDelta)
  const sum = deltas.reduce((total, delta) => total + delta, 0)
  return {
    layerIndex,
    layerKind,
    edited,
    gateFrozen,
    modules,
    meanRelDelta: roundTo(5, sum / Math.max(1, deltas.length)),
    maxRelDelta: roundTo(5, Math.max(0, ...deltas)),
  }
}

/**
 * `toFixed` returns a string; converting it back gives a number without trailing zeros.
 */
export const roundTo = (digits: number, value: number): number => Number(value.toFixed(digits))

const plain = ['q_proj', 'k_proj', 'v_proj', 'o_proj']
const modulesOf: Readonly<Record<SurgeryLayerKind, readonly string[]>> = {
  gdn: ['in_proj_qkv', 'out_proj'],
  mla: ['q_a_proj', 'q_b_proj', 'kv_a_proj_with_mqa', 'o_proj'],
  qsa: plain,
  dense: plain,
  mtp: [],
}

interface Place {
  readonly index: number
  readonly kind: SurgeryLayerKind
  /** From 0 to 1. */
  readonly depth: number
  readonly name: string
  /** Among the layer's modules. */
  readonly place: number
}

/** Adapters change most a little behind the middle. */
function moduleAt(options: LayerMapOptions, { depth, index, kind, name, place }: Place): SurgeryModuleDelta {
  const { maxRelDelta, meanRelDelta, protectEditedPreview, rank } = options
  // Keeps a small spread when maximum and mean are equal, so the curve doesn't go flat.
  const spread = Math.max(0.0005, maxRelDelta - meanRelDelta)
  // A bell curve that is 1 at depth 0.58 and falls to about 0.37 at depths 0.30 and 0.86.
  const bump = Math.exp(-(((depth - 0.58) / 0.28) ** 2))
  // The remainder runs from 0 to 4 and gives a factor from 0.9 to 1.1 that looks irregular but is
  // repeatable. For index 23 and place 1, 174 % 5 is 4, so a `qsa` module gets 1.18 * 1.1 = 1.298.
  const variation = (kind === 'qsa' ? 1.18 : 0.88) * (0.9 + ((7 * index + 13 * place) % 5) * 0.05)
  const typical = (0.65 * meanRelDelta + 0.85 * spread * bump) * variation
  // The cap matters near the peak: with mean 0.0074 and maximum 0.0218, that module of a 40-layer
  // trunk would reach about 0.0221 and is held at 0.0218. A mean of 0 means no adapter, so the
  // minimum spread mustn't produce a delta.
  const delta = meanRelDelta === 0 ? 0 : Math.min(maxRelDelta, typical)
  return {
    moduleName: name,
    tensorKey: `model.layers.${index}.${kind === 'gdn' ? 'linear_attn' : 'self_attn'}.${name}`,
    rank,
    relFrobeniusDelta: roundTo(5, delta),
    l2Norm: roundTo(4, delta * 11.4),
    precisionTier: meanRelDelta === 0 ? 'frozen' : protectEditedPreview ? 'q8_0' : 'q4_k_m',
  }
}
