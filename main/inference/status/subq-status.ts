/*
 * Asks the SubQ service for its models and turns the answer into a status. A default record is the
 * base of both outcomes: without a key it goes back at once with only the time of the check, and
 * with one the fields of the answer are laid over it.
 */
import type { SubqStatus } from '#shared/contracts/status.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { defaultSubqModel } from '../byok/subq-request.ts'
import { subqApiBaseUrl, subqModelsUrl } from '../byok/subq-urls.ts'
import { askEndpoint } from './ask-endpoint.ts'

/** Before the service was asked. */
export const makeDefaultSubqEndpointStatus = (configured: boolean, baseUrl?: string): SubqStatus => ({
  baseUrl: subqApiBaseUrl(baseUrl),
  configured,
  reachable: false,
  model: defaultSubqModel,
  latencyMs: null,
  error: null,
  refusesKey: false,
  checkedAtMs: 0,
})

export async function probeSubqEndpoint(apiKey: string | null, baseUrl?: string): Promise<SubqStatus> {
  const status = makeDefaultSubqEndpointStatus(Boolean(apiKey), baseUrl)
  if (!apiKey) return { ...status, checkedAtMs: Date.now() }
  const { body, ...answer } = await askEndpoint({
    findUrl: () => subqModelsUrl(baseUrl),
    apiKey,
    timeoutMs: 4000,
    wrongKey: 'SubQ rejected the API key',
  })
  const models = listOf(recordOf(body)?.data, (model) => textOf(recordOf(model)?.id))
  // The default model stays if the service lists it. Otherwise the first id that begins with
  // subq-savant replaces it, and without such an id the default stays after all.
  const model = models.includes(defaultSubqModel) ? undefined : models.find((id) => id.startsWith('subq-savant'))
  return { ...status, ...answer, reachable: answer.error === null, ...(model && { model }) }
}
