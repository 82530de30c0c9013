/*
 * Sorts a model's layers by how they remember a conversation and works out how many bytes the
 * recurrent ones keep. `attentionOf` has to come first, since `recurrentStateBytes` multiplies by
 * the recurrent count it returns.
 */
import type { GgufInspection } from './inspection.ts'
import type { MetadataView } from './metadata-view.ts'

type Counts = Pick<
  GgufInspection,
  'slidingWindow' | 'slidingWindowLayerCount' | 'attentionLayerCount' | 'recurrentLayerCount'
>

/** How many layers look back at the whole conversation, at its end only, or at a state that they keep. */
export function attentionOf(
  model: MetadataView,
  known: Pick<GgufInspection, 'kind' | 'blockCount' | 'headCountKv'>,
): Counts {
  const [attentionLayerCount, recurrentLayerCount] = layerCounts(model, known)
  const slidingWindow = model.number('attention.sliding_window')
  const pattern = model.booleans('attention.sliding_window_pattern')
  // Without a pattern, all attention layers are taken to slide, provided that there is a window at
  // all.
  const sliding = pattern.length > 0 ? pattern.filter(Boolean).length : attentionLayerCount
  const slidingWindowLayerCount = slidingWindow !== null && slidingWindow > 0 ? sliding : 0
  return { slidingWindow, slidingWindowLayerCount, attentionLayerCount, recurrentLayerCount }
}

/**
 * Goes from the most exact source to the vaguest, and the first one present decides.
 */
function layerCounts(
  model: MetadataView,
  { kind, blockCount, headCountKv }: Pick<GgufInspection, 'kind' | 'blockCount' | 'headCountKv'>,
): [attention: number, recurrent: number] {
  const hasState = model.number('ssm.inner_size') !== null && model.number('ssm.state_size') !== null
  const recurrent = model.booleans('attention.recurrent_layers')
  if (recurrent.length > 0) {
    const count = recurrent.filter(Boolean).length
    return [recurrent.length - count, count]
  }
  // A layer without key-value heads has no attention: `[8, 0, 0, 8]` gives 2 attention layers. The
  // other 2 are recurrent only if the model has state sizes, otherwise they count as neither.
  if (Array.isArray(headCountKv) && headCountKv.length > 0) {
    const attention = headCountKv.filter((heads) => heads > 0).length
    return [attention, hasState ? headCountKv.length - attention : 0]
  }
  if (blockCount === null || blockCount <= 0) return [0, 0]
  const interval = model.number('full_attention_interval') ?? 0
  // One layer in each interval has full attention: 48 layers at an interval of 4 make 12 and 36.
  if (interval > 1 && hasState) {
    const attention = Math.floor(blockCount / interval)
    return [attention, blockCount - attention]
  }
  return [kind === 'chat' ? blockCount : 0, 0]
}

const STATE_NUMBER_BYTES = 4

/** What the layers with a state keep for one conversation. */
export function recurrentStateBytes(model: MetadataView, layers: number): number {
  const told = model.number('ssm.state_bytes_per_seq')
  // A told figure wins, even 0; a negative one is ignored.
  if (told !== null && told >= 0) return told
  const size = (name: string) => Math.max(0, model.number(`ssm.${name}`) ?? 0)
  const [inner, state] = [size('inner_size'), size('state_size')]
  if (layers === 0 || inner === 0 || state === 0) return 0
  const convolutionWidth = inner + 2 * size('group_count') * state
  // For 2 layers, inner size 4096, state size 16, kernel 4 and no groups: 2 * (65536 + 16384) * 4
  // = 655360 bytes.
  return layers * (inner * state + convolutionWidth * size('conv_kernel')) * STATE_NUMBER_BYTES
}
