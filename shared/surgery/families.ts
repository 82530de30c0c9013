/** Models whose layers the studio can show. */
export type SurgeryModelFamily = 'qwen4' | 'zuzurav2' | 'ergo' | 'deepseek' | 'gemma4'

/** Kinds of attention; `mtp` drafts tokens ahead. */
export type SurgeryLayerKind = 'gdn' | 'qsa' | 'mla' | 'dense' | 'mtp'

export interface SurgeryArchitecture {
  readonly displayName: string
  readonly totalParamsLabel: string
  readonly activeParamsLabel: string
  /**
   * Without the drafting head: trunk layers have the indices 0 to `trunkLayers - 1`, and a head,
   * if there is one, follows at index `trunkLayers`.
   */
  readonly trunkLayers: number
  readonly totalTensors: number
  readonly editedAttentionModules: number
  readonly routedExperts: number
  readonly hasSharedExpert: boolean
  /**
   * Must agree with `layerKindAt`: when true, `layerCountOf` adds one layer, and the function has
   * to return `mtp` for that extra index.
   */
  readonly hasMtpHead: boolean
  /** The modules that adapters may change. */
  readonly attentionTargets: readonly string[]
  readonly frozenSurfaceLabel: string
  readonly defaultRank: number
  readonly defaultVarKeep: number
  readonly defaultMaxKlNats: number
  /**
   * Takes a zero-based index and knows the family's trunk length as a literal, so a change of
   * `trunkLayers` must be repeated in the function.
   */
  readonly layerKindAt: (index: number) => SurgeryLayerKind
}

const plainTargets = ['q_proj', 'k_proj', 'v_proj', 'o_proj']
/**
 * Spread first in each entry, so that a family can override a value by naming it afterwards.
 */
const defaults = { defaultRank: 32, defaultVarKeep: 0.85 }

/**
 * The record type makes the compiler demand an entry for each family. Its keys also serve at run
 * time as the list of valid names, through `isFamily`.
 */
export const surgeryFamilies: Readonly<Record<SurgeryModelFamily, SurgeryArchitecture>> = {
  qwen4: {
    ...defaults,
    displayName: 'Qwen4 35B-A3B',
    totalParamsLabel: '35B',
    activeParamsLabel: '3B',
    trunkLayers: 40,
    totalTensors: 882,
    editedAttentionModules: 100,
    routedExperts: 256,
    hasSharedExpert: true,
    hasMtpHead: true,
    attentionTargets: ['in_proj_qkv', 'out_proj', ...plainTargets],
    frozenSurfaceLabel: '256+1 MoE, routers, gate_proj, PLE, 27L vision, MTP blk.40',
    defaultMaxKlNats: 0.05,
    // Every fourth layer is `qsa`: 3, 7, up to 39, which makes 10 of 40. With four modules in each
    // of these and two in each of the 30 `gdn` layers, that gives the 100 of
    // `editedAttentionModules`. The head is tested first, since index 40 would otherwise count as
    // `gdn`.
    layerKindAt: (index) => (index >= 40 ? 'mtp' : (index + 1) % 4 === 0 ? 'qsa' : 'gdn'),
  },
  zuzurav2: {
    ...defaults,
    displayName: 'Zuzurav 2 Mini',
    totalParamsLabel: '26.4B',
    activeParamsLabel: '3.2B',
    trunkLayers: 30,
    totalTensors: 640,
    editedAttentionModules: 96,
    routedExperts: 128,
    hasSharedExpert: true,
    hasMtpHead: true,
    attentionTargets: plainTargets,
    frozenSurfaceLabel: '128+1 MoE experts, routers, PLE, vision, MTP',
    defaultMaxKlNats: 0.075,
    // Indices 4, 9, up to 29 are `qsa`, six in all. Index 30 is the head and would come out as
    // `dense` without the first test.
    layerKindAt: (index) => (index >= 30 ? 'mtp' : index % 5 === 4 ? 'qsa' : 'dense'),
  },
  ergo: {
    ...defaults,
    displayName: 'Ergo 32B MoE',
    totalParamsLabel: '32B',
    activeParamsLabel: '4B',
    trunkLayers: 36,
    totalTensors: 756,
    editedAttentionModules: 144,
    routedExperts: 128,
    hasSharedExpert: true,
    hasMtpHead: false,
    attentionTargets: plainTargets,
    frozenSurfaceLabel: '128+1 MoE experts, routers, gate_proj',
    defaultMaxKlNats: 0.08,
    // No `mtp` case is needed, as this family has no head and its indices end at 35.
    layerKindAt: () => 'dense',
  },
  deepseek: {
    ...defaults,
    displayName: 'DeepSeek MLA',
    totalParamsLabel: '671B',
    activeParamsLabel: '37B',
    trunkLayers: 61,
    totalTensors: 1280,
    editedAttentionModules: 244,
    routedExperts: 256,
    hasSharedExpert: true,
    hasMtpHead: true,
    attentionTargets: ['q_a_proj', 'q_b_proj', 'kv_a_proj_with_mqa', 'kv_b_proj', 'o_proj'],
    frozenSurfaceLabel: '256+1 MoE experts, routers, MTP',
    defaultMaxKlNats: 0.08,
    layerKindAt: (index) => (index >= 61 ? 'mtp' : 'mla'),
  },
  gemma4: {
    ...defaults,
    displayName: 'Gemma 4',
    totalParamsLabel: '27B',
    activeParamsLabel: '27B',
    trunkLayers: 46,
    totalTensors: 512,
    editedAttentionModules: 184,
    routedExperts: 0,
    hasSharedExpert: false,
    hasMtpHead: false,
    attentionTargets: plainTargets,
    frozenSurfaceLabel: 'MLP gate/up/down, embeddings, norms',
    defaultMaxKlNats: 0.06,
    // Indices 5, 11, up to 41 are `qsa`, seven of the 46 layers.
    layerKindAt: (index) => (index % 6 === 5 ? 'qsa' : 'dense'),
  },
}

/**
 * `Object.hasOwn` looks at own keys alone; the `in` operator would also accept inherited names
 * such as `toString`.
 */
const isFamily = (value: string): value is SurgeryModelFamily => Object.hasOwn(surgeryFamilies, value)

/** Qwen4 for whatever is none. */
export const surgeryFamilyOf = (value: unknown): SurgeryModelFamily =>
  typeof value === 'string' && isFamily(value) ? value : 'qwen4'

/** With the head that drafts tokens. */
export const layerCountOf = ({ hasMtpHead, trunkLayers }: SurgeryArchitecture): number =>
  trunkLayers + (hasMtpHead ? 1 : 0)
