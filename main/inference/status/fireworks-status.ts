/*
 * Asks Fireworks for its model list to learn whether the key works and how much context the model
 * takes. The probe starts from the default status, lays the endpoint's answer over it, and
 * replaces the usual context limit only with a believable one from the list.
 */
import type { ApiKeySource, FireworksStatus } from '#shared/contracts/status.ts'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { FIREWORKS_WIRE_MODEL } from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { defaultFireworksBaseUrl, fireworksModelsUrl } from '../byok/fireworks-urls.ts'
import { askEndpoint } from './ask-endpoint.ts'

export interface FireworksKey {
  readonly apiKey: string | null
  readonly source: ApiKeySource
}

/** Before the service was asked. */
export const makeDefaultFireworksEndpointStatus = (
  { apiKey, source }: FireworksKey,
  baseUrl = defaultFireworksBaseUrl,
): FireworksStatus => ({
  baseUrl,
  configured: Boolean(apiKey),
  reachable: false,
  model: 'deepseek-v4p1-flash-1017-ultrafast',
  wireModel: FIREWORKS_WIRE_MODEL,
  maxCtx: pickerModels.fireworks.contextLimit,
  latencyMs: null,
  error: null,
  refusesKey: false,
  hasApiKey: Boolean(apiKey),
  keySource: source,
  checkedAtMs: 0,
})

export async function probeFireworksEndpoint(key: FireworksKey, baseUrl?: string): Promise<FireworksStatus> {
  const { apiKey } = key
  const status = makeDefaultFireworksEndpointStatus(key, baseUrl)
  // Without a key nothing is sent. The check time is set all the same, since 0 means that nobody
  // has checked yet.
  if (!apiKey) return { ...status, checkedAtMs: Date.now() }
  const { body, ...answer } = await askEndpoint({
    findUrl: () => fireworksModelsUrl(baseUrl),
    apiKey,
    timeoutMs: 4000,
    wrongKey: 'Invalid Fireworks API key',
  })
  // The first matching model with at least 4096 tokens counts: 262,144 is taken, 2048 is passed
  // over. A failed request has no body, so nothing is found.
  const maxCtx = listOf(recordOf(body)?.data, recordOf)
    .filter(({ id }) => textOf(id)?.toLowerCase().includes('deepseek-v4p1-flash'))
    .map(({ context_length }) => Math.floor(numberOf(context_length) ?? 0))
    .find((context) => context >= 4096)
  // The answer must come after the status, whose empty error and latency it replaces.
  return { ...status, ...answer, reachable: answer.error === null, ...(maxCtx && { maxCtx }) }
}
