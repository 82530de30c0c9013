import type { ErgoStatus } from '#shared/contracts/status.ts'
import { type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type ForeignModel, findChatModel, listedModels } from '../../local-servers/qwen4/chat-model.ts'
import { parseQwen4Health } from '../../local-servers/qwen4/health.ts'
import { type ServedModel, servedModel } from '../../local-servers/qwen4/served-model.ts'
import { buildUpstreamHeaders } from '../kit/upstream-headers.ts'
import { assertErgoServerUrl, ergoHealthUrl } from '../quorlix/server-urls.ts'
import { askEndpoint, type EndpointAnswer } from './ask-endpoint.ts'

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
  contextTokens: null,
  takesTools: true,
  latencyMs: null,
  error: null,
  refusesKey: false,
  hasApiKey,
  checkedAtMs: 0,
})

/** With what requests to the server have to know. */
export interface ErgoServer extends ErgoStatus {
  /** Absent for an Ergo server. Any other one takes only names that it knows itself. */
  readonly served?: ServedModel
}

const timeLimitMs = 2500
/** Only a server that is there is asked for its models, and many need long to list them all. */
const listTimeLimitMs = 10_000
/** Room for an agent's instructions and tools, and for some work. Many servers tell more only once they have answered. */
const likelyContext = 32_768

/** The server that a person has named. What was `known` of it still holds where it's too busy to tell. */
export async function probeErgoEndpoint(url: string, apiKey: string | null, known?: ErgoServer): Promise<ErgoServer> {
  const status = makeDefaultErgoEndpointStatus(url, Boolean(apiKey))
  if (!status.configured) return status
  const before = known?.url === status.url ? known : undefined
  const findModelsUrl = () => assertErgoServerUrl(url).replace(/chat\/completions$/, 'models')
  const wrongKey = apiKey ? 'The server refuses the API key' : 'The server wants an API key'
  const ask = (findUrl: () => string, timeoutMs = timeLimitMs) => askEndpoint({ findUrl, apiKey, timeoutMs, wrongKey })
  const unreachable = ({ body, ...answer }: EndpointAnswer) => {
    const { hasApiKey } = status
    return { ...(before ?? status), ...answer, reachable: false, hasApiKey }
  }

  // LiteLLM asks all its models something when it is asked how it is, which takes long and may cost money.
  const alive = await ask(() => `${ergoHealthUrl(url)}/liveliness`)
  const isProxy = /\balive\b/i.test(textOf(alive.body) ?? '')
  const health = isProxy ? alive : await ask(() => ergoHealthUrl(url))
  // Many servers with this interface tell only of their models.
  const isSilent = health.error?.startsWith('HTTP 404 ')
  if (health.error && !isSilent) return unreachable(health)
  const { body, ...answer } = { ...health, error: null }
  const told = recordOf(body) ?? {}
  const reached = { ...status, ...answer, reachable: told.ok !== false }
  const ergo = ergoFigures(told)
  if (ergo) return { ...reached, ...ergo }

  const former = before?.served?.foreign
  const headers = Object.fromEntries(buildUpstreamHeaders(new Headers(), { apiKey }))
  const find = () => findChatModel(assertErgoServerUrl(url), former?.name, headers).catch(() => former)
  let foreign = importedModel(told) ?? (await find())
  if (!foreign?.name) {
    const list = await ask(findModelsUrl, listTimeLimitMs)
    // Whoever may ask how such a server is may still need a key for its models.
    if (list.error && (isSilent || list.refusesKey)) return unreachable(list)
    foreign = listedModels(list.body, former?.name)[0] ?? former ?? unknownModel
  }
  const { name } = foreign
  const contextTokens = foreign.contextTokens ?? (former?.name === name ? before?.contextTokens : null) ?? null
  return {
    ...reached,
    model: name ?? usualModel,
    maxCtx: contextTokens ?? likelyContext,
    contextTokens,
    takesTools: foreign.takesTools,
    served: servedModel({}, { ...foreign, contextTokens }, url),
  }
}

const usualModel = 'ergo-1.1t'
const unknownModel: ForeignModel = { contextTokens: null, takesTools: true }

/** Undefined for a server of another make. */
function ergoFigures(told: JsonRecord): Partial<ErgoStatus> | undefined {
  const [model, backend] = [trimmedTextOf(told.model), trimmedTextOf(told.backend)]
  if (told.architecture !== undefined || !(model || backend)) return
  const contextTokens = numberOf(told.max_ctx) ?? numberOf(told.maxCtx) ?? null
  return {
    model: model ?? usualModel,
    backend: backend ?? null,
    gpus: numberOf(told.gpus) ?? null,
    specK: numberOf(told.spec_k) ?? numberOf(told.specK) ?? null,
    maxCtx: contextTokens,
    contextTokens,
  }
}

/** What our own server answers with, if it is one. It alone tells of which architecture its model is. */
function importedModel(told: JsonRecord): ForeignModel | undefined {
  const health = told.architecture === undefined ? null : parseQwen4Health(told)
  if (!health?.model) return
  return { name: health.model, contextTokens: health.ctx, takesTools: health.takesTools ?? true, writesCalls: true }
}
