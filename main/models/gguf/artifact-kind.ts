/*
 * Sorts a model file by its metadata alone, and words the refusal for kinds that can't chat. The
 * tests run from the most telling marks to the weakest and the first match wins, so `chat` is what
 * remains when nothing speaks against it.
 */
import type { GgufMetadata } from './header.ts'

/** What a GGUF file is good for. Only a `chat` model can answer. */
export type GgufKind = 'chat' | 'vision_projector' | 'lora_adapter' | 'reranker' | 'embedding'

export function classifyGgufKind(
  metadata: GgufMetadata,
  architecture: string | null,
  generalType: string | null,
): GgufKind {
  const type = generalType?.toLowerCase() ?? ''
  // Keys often begin with the architecture's name, as in `bert.pooling_type`, so they are searched
  // by their ending.
  const entries = [...metadata]
  const has = (isMeant: (key: string) => boolean) => entries.some(([key]) => isMeant(key))
  const pooling = entries.filter(([key]) => key.endsWith('.pooling_type')).map(([, value]) => value)

  const isProjector = architecture?.toLowerCase() === 'clip' || type === 'mmproj' || type === 'projector'
  if (isProjector || has((key) => key.startsWith('clip.'))) return 'vision_projector'

  const adapterType = metadata.get('adapter.type')
  const isLora = typeof adapterType === 'string' && adapterType.toLowerCase() === 'lora'
  if (type === 'adapter' || isLora || has((key) => key.startsWith('adapter.lora'))) return 'lora_adapter'

  const ranks =
    metadata.has('tokenizer.chat_template.rerank') || has((key) => key.endsWith('.classifier.output_labels'))
  // Has to precede the embedding test: a file with pooling type 4 and `attention.causal` false is
  // a reranker.
  if (ranks || pooling.includes(RANK)) return 'reranker'

  const looksAhead = entries.some(([key, value]) => key.endsWith('.attention.causal') && value === false)
  return looksAhead || pooling.some((value) => EMBEDDING.includes(value)) ? 'embedding' : 'chat'
}

/** Ways in which a model makes one answer of all its tokens. */
const RANK = 4
/**
 * Typed as unknown so that `includes` takes whatever value the metadata holds.
 */
const EMBEDDING: readonly unknown[] = [1, 2, 3]

/** Why a file of this kind can't be used to chat. */
export function ggufRefusalReason(kind: GgufKind, architecture: string | null): string | null {
  const described = architecture ? ` (architecture '${architecture}')` : ''
  // A function as the replacement keeps a `$&` in the architecture's name from being read as a
  // pattern. `chat` has no entry and gives null.
  return REFUSALS[kind]?.replace('%', () => described) ?? null
}

const REFUSALS: Partial<Record<GgufKind, string>> = {
  vision_projector:
    'This GGUF is a multimodal vision projector (mmproj)%, not a standalone chat model. Attach it in the Vision Companion slot instead.',
  lora_adapter:
    'This GGUF is a LoRA adapter overlay%, not a base chat checkpoint. Attach it in the Adapter Overlay slot alongside a compatible base model.',
  embedding: 'This GGUF is a non-causal embedding model% and cannot run interactive chat completions.',
  reranker: 'This GGUF is a cross-encoder reranker model% and cannot run interactive chat completions.',
}
