/*
 * Describes SubQ to `ownKeyProvider`, which does the actual work: two models, the text for a
 * missing key, and the functions that find the address and shape the body.
 */
import { type EnginePlugin, engineNames } from '#platform/engine/index.ts'
import { buildProviderModelInfo } from '../kit/provider-records.ts'
import { type OwnKeyOptions, ownKeyProvider } from './own-key-provider.ts'
import { defaultSubqModel, shapeSubqRequest } from './subq-request.ts'
import { subqApiBaseUrl, subqChatCompletionsUrl } from './subq-urls.ts'

/**
 * Both models share limits, abilities and prices. Temperature is declared unsupported here, in
 * step with `shapeSubqRequest`, which drops any value but 1.
 */
const model = (id: string, name: string) =>
  buildProviderModelInfo({
    providerID: 'subq',
    id,
    name,
    contextLimit: 4_000_000,
    outputLimit: 128_000,
    supportsTemperature: false,
    supportsImages: true,
    compatibility: { reasoningField: 'reasoning', maxTokensField: 'max_tokens' },
    cost: [{ input: 0.1, output: 0.5, cache: { read: 0.01, write: 0 } }],
  })

/**
 * `baseUrl` is the default address, for the provider's record. An address of the person's own
 * comes in later through `chatUrl`, at each request.
 */
export const SubqProvider = (options: OwnKeyOptions): EnginePlugin =>
  ownKeyProvider(
    {
      id: 'subq',
      name: 'SubQ',
      baseUrl: subqApiBaseUrl(),
      models: [model(defaultSubqModel, 'SubQ Savant'), model('subq-savant-1.4', 'SubQ Savant 1.4')],
      missingKey: 'SubQ API key is not configured. Add your SubQ API key in Settings or set SUBQ_API_KEY.',
      chatUrl: subqChatCompletionsUrl,
      shape: shapeSubqRequest,
      headers: { clientHeader: engineNames.clientID },
    },
    options,
  )
