/*
 * Describes Fireworks as a provider for a person's own key, with a single model, and hands
 * `ownKeyProvider` the function that shapes request bodies. Shaping adds defaults, then settles
 * the model's name and cleans the messages.
 */
import type { EnginePlugin } from '#platform/engine/index.ts'
import { type JsonRecord, textOf } from '#shared/json/fields.ts'
import { FIREWORKS_WIRE_MODEL } from '#shared/models/model-ids.ts'
import { stripGoogleThoughtSignatures } from '../cloud/signatures/request-signatures.ts'
import { buildProviderModelInfo } from '../kit/provider-records.ts'
import { ensureStreamUsage } from '../kit/request-shapers.ts'
import { assertFireworksBaseUrl, defaultFireworksBaseUrl } from './fireworks-urls.ts'
import { type OwnKeyOptions, ownKeyProvider } from './own-key-provider.ts'

/**
 * Serves both as the model's stated limit and as the default for requests that set none.
 */
const outputLimit = 16_000

const model = buildProviderModelInfo({
  providerID: 'fireworks',
  id: 'deepseek-v4p1-flash-1017-ultrafast',
  name: 'DeepSeek V4.1 Flash Ultra-fast',
  contextLimit: 1_048_576,
  outputLimit,
  supportsImages: true,
  compatibility: { reasoningField: 'reasoning_content' },
})

export const FireworksProvider = (options: OwnKeyOptions): EnginePlugin =>
  ownKeyProvider(
    {
      id: 'fireworks',
      name: 'Fireworks AI',
      baseUrl: defaultFireworksBaseUrl,
      models: [model],
      missingKey:
        'Fireworks API key is not configured. Add your Fireworks API key in Settings → Own servers and keys (or set FIREWORKS_API_KEY).',
      chatUrl: assertFireworksBaseUrl,
      shape: shapeFireworksRequest,
    },
    options,
  )

/**
 * The order of the spreads decides: a body with a `top_k` of 10 overrides the 40, while `model`
 * and `messages` come last and replace what the body had.
 */
export function shapeFireworksRequest(body: JsonRecord): JsonRecord {
  // Either name counts, so a body with `max_completion_tokens` doesn't get a second limit.
  const hasLimit = body.max_tokens !== undefined || body.max_completion_tokens !== undefined
  return {
    top_k: 40,
    presence_penalty: 0,
    frequency_penalty: 0,
    ...(!hasLimit && { max_tokens: outputLimit }),
    ...ensureStreamUsage(body),
    model: toFireworksWireModel(textOf(body.model) ?? ''),
    ...(Array.isArray(body.messages) && { messages: stripGoogleThoughtSignatures(body.messages) }),
  }
}

/** A model of the person's own account goes by its full name. */
function toFireworksWireModel(model: string): string {
  // 'fireworks/accounts/me/models/x' becomes 'accounts/me/models/x' and is kept. Any other name,
  // even an empty one, gives the fixed wire model.
  const name = model.trim().replace(/^fireworks\//i, '')
  return name.startsWith('accounts/') ? name : FIREWORKS_WIRE_MODEL
}
