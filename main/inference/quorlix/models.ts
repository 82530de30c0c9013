/*
 * Builds the four model records that the engine gets for this provider, each with a context limit
 * and an output limit derived from it. What a server has told goes before the constants here, but
 * a size has to pass `credible` or a clamp first. `isGuess` marks a limit that rests on a default
 * or on a server that tells no size.
 */
import type { ModelRecord } from '#platform/engine/index.ts'
import { clampQwen4ContextLimit } from '../../local-servers/protocol/qwen4-limits.ts'
import { tellsNoSize } from '../../local-servers/qwen4/served-model.ts'
import { buildProviderModelInfo } from '../kit/provider-records.ts'
import type { QuorlixProviderOptions } from './options.ts'

/**
 * Also the prefix in full model names such as `quorlix/ergo-1.1t`, and the id under which the
 * provider's hooks are registered.
 */
export const quorlixProviderId = 'quorlix'

/**
 * The defaults in tokens, used while a server has told no usable size.
 */
const ergoContext = 131_072
const ergoLocalContext = 32_768
const zuzuravContext = 32_768

/** What the engine is told of the models. It asks anew for every turn, as servers may tell other sizes by then. */
export function quorlixModels(options: QuorlixProviderOptions): readonly ModelRecord[] {
  // Unlike the Ergo sizes, a small one isn't thrown away but raised: 500 becomes 1024.
  const zuzurav = Math.max(1024, Math.floor(options.getContextLimit?.() ?? zuzuravContext))
  // Kept apart from the final limit, because undefined also means that the limit is a guess. A
  // told 2048 is below 4096, so the limit becomes 131,072 and `isGuess` is true.
  const toldErgo = credible(options.getErgoContextLimit?.())
  const ergo = toldErgo ?? ergoContext
  const toldErgoLocal = credible(options.getErgoLocalContextLimit?.())
  const ergoLocal = toldErgoLocal ?? ergoLocalContext
  const qwen4 = clampQwen4ContextLimit(options.getQwen4ContextLimit?.())
  // The output limit is a part of the context with a ceiling. For 131,072 and part 2 the half is
  // 65,536, so 16,384 holds; for 32,768 and part 4 it is exactly 8192.
  const share = (context: number, part: number, most: number) => Math.min(most, Math.floor(context / part))
  return [
    model(
      'zuzurav-2-mini',
      options.getModelDisplayName?.() ?? 'Zuzurav 2 Mini (Local)',
      zuzurav,
      share(zuzurav, 4, 8192),
    ),
    model('ergo-1.1t', 'Amazon Zozi 1.1R (Quorlix)', ergo, share(ergo, 2, 16_384), {
      isGuess: !toldErgo || tellsNoSize(options.getErgoModel?.()),
    }),
    model('ergo-e32-maya-s', 'Rudi R32 Ivud-U (Local · $0)', ergoLocal, share(ergoLocal, 4, 8192), {
      isGuess: !toldErgoLocal,
    }),
    model('qwen4-35b-a3b', options.getQwen4ModelDisplayName?.() ?? 'Qwen4 35B-A3B', qwen4, share(qwen4, 4, 16_384), {
      isGuess: tellsNoSize(options.getServedModel?.()),
      supportsImages: options.isQwen4VisionReady?.() ?? false,
      compatibility: { reasoningField: 'reasoning_content', supportsEffortUpdates: true },
    }),
  ]
}

/**
 * `more` is spread last and only one level deep, so a `compatibility` in it replaces the default
 * whole. That is why the Qwen4 entry repeats `reasoningField`.
 */
const model = (id: string, name: string, contextLimit: number, outputLimit: number, more = {}) =>
  buildProviderModelInfo({
    providerID: quorlixProviderId,
    id,
    name,
    contextLimit,
    outputLimit,
    compatibility: { reasoningField: 'reasoning_content' },
    ...more,
  })

/** An Ergo server that tells less hasn't loaded its model yet. */
const credible = (told: number | undefined) =>
  told && told >= 4096 && Number.isFinite(told) ? Math.floor(told) : undefined
