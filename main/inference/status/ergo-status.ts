import type { ErgoStatus } from '#shared/contracts/status.ts'
import { listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type ForeignModel, findChatModel } from '../../local-servers/qwen4/chat-model.ts'
import { type ServedModel, servedModel } from '../../local-servers/qwen4/served-model.ts'
import { buildUpstreamHeaders } from '../kit/upstream-headers.ts'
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

/** With what requests to the server have to know. */
export interface ErgoServer extends ErgoStatus {
  /** Absent for an Ergo server. Any other one takes only names that it knows itself. */
  readonly served?: ServedModel
}

/** Room for an agent's instructions and tools, and for some work. Many servers tell more only once they have answered. */
const likelyContext = 32_768
const wrongKey = 'The server refuses the API key'

/** The server that a person has named. What was `known` of it still holds where it's too busy to tell. */
export async function probeErgoEndpoint(url: string, apiKey: string | null, known?: ErgoServer): Promise<ErgoServer> {
  const status = makeDefaultErgoEndpointStatus(url, Boolean(apiKey))
  if (!status.configured) return status
  const before = known?.url === status.url ? known : undefined
  const findModelsUrl = () => assertErgoServerUrl(url).replace(/chat\/completions$/, 'models')
  const ask = (findUrl: () => string, findOtherUrl?: () => string) =>
    askEndpoint({ findUrl, findOtherUrl, apiKey, timeoutMs: 2500, wrongKey })

  // LiteLLM asks all its models something when it is asked how it is, which takes long and may cost money.
  const alive = await ask(() => `${ergoHealthUrl(url)}/liveliness`)
  const isProxy = /\balive\b/i.test(textOf(alive.body) ?? '')
  // Many servers with this interface tell only of their models.
  const { body, ...answer } = isProxy ? alive : await ask(() => ergoHealthUrl(url), findModelsUrl)
  const { hasApiKey } = status
  if (answer.error) return { ...(before ?? status), ...answer, reachable: false, hasApiKey }
  const told = recordOf(body) ?? {}
  const [model, backend] = [trimmedTextOf(told.model), trimmedTextOf(told.backend)]
  if (model || backend) {
    return {
      ...status,
      ...answer,
      reachable: told.ok !== false,
      model: model ?? 'ergo-1.1t',
      backend: backend ?? null,
      gpus: numberOf(told.gpus) ?? null,
      specK: numberOf(told.spec_k) ?? numberOf(told.specK) ?? null,
      maxCtx: numberOf(told.max_ctx) ?? numberOf(told.maxCtx) ?? null,
    }
  }

  // Whoever may ask how such a server is may still need a key for its models.
  const { body: list, error } = await ask(findModelsUrl)
  if (error?.startsWith(wrongKey)) return { ...status, ...answer, error }
  const foreign = await findForeignModel(url, apiKey, before?.served?.foreign)
  const [first] = listOf(recordOf(list)?.data, (entry) => trimmedTextOf(recordOf(entry)?.id))
  const name = foreign.name ?? first
  const size = foreign.contextTokens ?? (before?.served?.foreign?.name === name ? before?.maxCtx : null)
  return {
    ...status,
    ...answer,
    reachable: told.ok !== false,
    model: name ?? 'ergo-1.1t',
    maxCtx: size ?? likelyContext,
    served: servedModel({}, { ...foreign, ...(name && { name }) }),
  }
}

function findForeignModel(url: string, apiKey: string | null, known: ForeignModel = unknownModel) {
  const headers = Object.fromEntries(buildUpstreamHeaders(new Headers(), { apiKey }))
  return findChatModel(ergoHealthUrl(url).replace(/\/health$/, ''), known.name, headers).catch(() => known)
}

const unknownModel: ForeignModel = { contextTokens: null, takesTools: true }
