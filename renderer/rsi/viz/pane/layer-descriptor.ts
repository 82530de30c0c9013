/*
 * Turns a layer number into the words the pane shows for it: a title, an equation and a note on
 * memory. The number is first brought into range, then sorted into one of four kinds, and the kind
 * picks the texts and the block's name. The same sorting labels the list of layers to choose from,
 * so the list and the description agree.
 */
import { isQsaLayer, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'

/**
 * The records of titles, texts and short names are keyed by this, so the compiler asks for all
 * three when a kind is added.
 */
type Archetype = 'mtp_nextn' | 'gdn_ple' | 'qsa' | 'gdn'

/** What one layer of Qwen4 does. */
export interface Qwen4LayerDescriptor {
  readonly index: number
  readonly blockName: string
  /** Four layers are repeated ten times: which time this is, and which of the four. */
  readonly repeatIndex: number
  readonly repeatOffset: number
  readonly archetype: Archetype
  readonly title: string
  /** Its mathematics in a line. */
  readonly equation: string
  readonly memoryNote: string
}

const { trunkLayers, hybridRepeats, gdnPerRepeat, qsaPerRepeat, mtpLayerName, pleLayerIndex } = qwen4ModelCard
const layersPerRepeat = gdnPerRepeat + qsaPerRepeat

export function qwen4LayerDescriptor(layer: number): Qwen4LayerDescriptor {
  // One past the last trunk layer is allowed, since that number stands for the draft head. With 40
  // trunk layers, -3 becomes 0, 7.9 becomes 7 and 99 becomes 40.
  const index = Math.min(trunkLayers, Math.max(0, Math.trunc(layer)))
  // Both count from 0, the titles from 1. With four layers in a repeat, layer 6 gives repeat 1 and
  // offset 2, so its title says "Repeat 2, Step 3/3".
  const repeatIndex = Math.floor(index / layersPerRepeat)
  const repeatOffset = index % layersPerRepeat
  const archetype = archetypeOf(index)
  const blockName = archetype === 'mtp_nextn' ? mtpLayerName : `blk.${index}`
  const titles: Readonly<Record<Archetype, string>> = {
    mtp_nextn: 'Multi-Token Prediction (MTP) Speculative Head',
    gdn_ple: 'Zero-VRAM 20B PLE N-Gram Injection + Gated DeltaNet',
    qsa: `Qwen Sparse Attention (QSA #${repeatIndex + 1}/${hybridRepeats}) + 256-MoE`,
    gdn: `Gated DeltaNet (Repeat ${repeatIndex + 1}, Step ${repeatOffset + 1}/${gdnPerRepeat}) + 256-MoE`,
  }
  return {
    index,
    blockName,
    repeatIndex,
    repeatOffset,
    archetype,
    title: `${blockName} · ${titles[archetype]}`,
    ...texts[archetype],
  }
}

/**
 * The order counts: the draft head and the layer with the table are picked out by number before
 * isQsaLayer divides the rest.
 */
function archetypeOf(index: number): Archetype {
  if (index === trunkLayers) return 'mtp_nextn'
  if (index === pleLayerIndex) return 'gdn_ple'
  return isQsaLayer(index) ? 'qsa' : 'gdn'
}

const texts: Readonly<Record<Archetype, Pick<Qwen4LayerDescriptor, 'equation' | 'memoryNote'>>> = {
  mtp_nextn: {
    equation: 'x̂(t+2) = head(W·[norm(h(t)) ; norm(e(x(t+1)))])',
    memoryNote: 'When a guess is wrong, five kinds of state go back to before it.',
  },
  gdn_ple: {
    equation: 'h ← h + conv₄(E[hash(x(t−2..t))]), then S(t) as in Gated DeltaNet',
    memoryNote: 'The table stays on disk: 13.4 GB mapped, 8 KB read for a token, nothing on the GPU.',
  },
  qsa: {
    equation: 'B = top₅₁₂(q′·k̄), o = softmax(q·K_Bᵀ / √256)·V_B',
    memoryNote: 'Looks at 512 blocks of 4 tokens at most, however long the text is.',
  },
  gdn: {
    equation: 'S(t) = α·S(t−1)·(I − β·k·kᵀ) + β·v·kᵀ, o = S(t)·q',
    memoryNote: '2 MB of state, however long the text is.',
  },
}

/**
 * Has to stand above the choices, which read it while the module loads.
 */
const shortNames: Readonly<Record<Archetype, string>> = { mtp_nextn: 'MTP', gdn_ple: 'PLE', qsa: 'QSA', gdn: 'GDN' }

/** The layers that can be chosen by name: the first ones, and one of each repeat. */
export const qwen4LayerChoices: readonly { readonly value: string; readonly label: string }[] = [
  0, 1, 2, 3, 7, 11, 15, 19, 23, 27, 31, 35, 39, 40,
].map((layer) => ({ value: String(layer), label: `${layer} · ${shortNames[archetypeOf(layer)]}` }))
