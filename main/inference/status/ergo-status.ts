import type { ErgoStatus } from '#shared/contracts/status.ts'
import { listOf, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { assertErgoServerUrl, ergoHealthUrl } from '../quorlix/server-urls.ts'
import { askEndpoint } from './ask-endpoint.ts'

/** Before the server was asked. */
export const makeDefaultErgoEndpointStatus = (url: string, hasApiKey: boolean): ErgoStatus => ({
  url: url.trim(),
  configured: url.trim() !== '',
  reachable: false,
  model: null,
  backend: null,
  gpus: null,
  specK: null,
  maxCtx: null,
  latencyMs: null,
  error: null,
  hasApiKey,
  checkedAtMs: 0,
})

/** The server that a person has named. */
export async function probeErgoEndpoint(url: string, apiKey: string | null): Promise<ErgoStatus> {
  const status = makeDefaultErgoEndpointStatus(url, Boolean(apiKey))
  if (!status.configured) return status
  const { body, ...answer } = await askEndpoint({
    findUrl: () => ergoHealthUrl(url),
    // Many servers with this interface tell only of their models.
    findOtherUrl: () => assertErgoServerUrl(url).replace(/chat\/completions$/, 'models'),
    apiKey,
    timeoutMs: 2500,
    wrongKey: 'The server refuses the API key',
  })
  if (answer.error) return { ...status, ...answer }
  const told = recordOf(body) ?? {}
  const [listed] = listOf(told.data, (model) => trimmedTextOf(recordOf(model)?.id))
  return {
    ...status,
    ...answer,
    reachable: told.ok !== false,
    model: trimmedTextOf(told.model) ?? listed ?? 'ergo-1.1t',
    backend: trimmedTextOf(told.backend) ?? null,
    gpus: numberOf(told.gpus) ?? null,
    specK: numberOf(told.spec_k) ?? numberOf(told.specK) ?? null,
    maxCtx: numberOf(told.max_ctx) ?? numberOf(told.maxCtx) ?? null,
  }
}
