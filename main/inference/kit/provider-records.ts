import { defaultModel, emptyProvider, type ModelRecord, type ProviderRecord } from '#platform/engine/index.ts'

/** What the engine is told of a provider. */
export function buildProviderInfo(
  id: string,
  name: string,
  baseURL: string,
  apiKey: string,
  models: readonly ModelRecord[],
): ProviderRecord {
  return { ...emptyProvider(id), name, settings: { baseURL, apiKey }, models }
}

export interface ProviderModel {
  readonly providerID: string
  readonly id: string
  readonly name: string
  readonly contextLimit: number
  readonly outputLimit: number
  /** Nobody has told the context. */
  readonly isGuess?: boolean
  readonly supportsTools?: boolean
  readonly supportsTemperature?: boolean
  readonly supportsImages?: boolean
  readonly compatibility?: ModelRecord['compatibility']
  /** Nothing, unless it's given. */
  readonly cost?: ModelRecord['cost']
}

export function buildProviderModelInfo(model: ProviderModel): ModelRecord {
  const { providerID, id, name, contextLimit, outputLimit, isGuess, compatibility } = model
  return {
    ...defaultModel(providerID, id),
    name,
    capabilities: {
      tools: model.supportsTools ?? true,
      temperature: model.supportsTemperature ?? true,
      input: model.supportsImages ? ['text', 'image'] : ['text'],
      output: ['text'],
    },
    ...(compatibility && { compatibility }),
    limit: { context: contextLimit, output: outputLimit, ...(isGuess && { isGuess }) },
    cost: model.cost ?? [{ input: 0, output: 0, cache: { read: 0, write: 0 } }],
  }
}
