import { apiHttpClientFacade } from '#shared/http/api-http-client.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { buildUpstreamHeaders } from '../kit/upstream-headers.ts'

/** How an endpoint has answered, in the words of the settings. */
export interface EndpointAnswer {
  /** Null when nothing was sent. */
  readonly latencyMs: number | null
  readonly error: string | null
  readonly refusesKey: boolean
  readonly checkedAtMs: number
  /** Null when there is no good answer. */
  readonly body: unknown
}

export interface EndpointQuestion {
  /** Fails for an address that the person has to put right. */
  readonly findUrl: () => string
  readonly apiKey: string | null
  readonly timeoutMs: number
  /** What the person reads when the key is refused. */
  readonly wrongKey: string
}

/** Asks an endpoint once, with the key if there is one. Never fails. */
export async function askEndpoint(question: EndpointQuestion): Promise<EndpointAnswer> {
  const { findUrl, apiKey, timeoutMs, wrongKey } = question
  let start: number | undefined
  const settled = (body: unknown, error: string | null, refusesKey = false) => {
    const latencyMs = start === undefined ? null : Math.max(1, Math.round(performance.now() - start))
    return { latencyMs, error, refusesKey, body, checkedAtMs: Date.now() }
  }
  try {
    const url = findUrl()
    const headers = buildUpstreamHeaders(new Headers({ accept: 'application/json' }), { apiKey })
    start = performance.now()
    const answer = await apiHttpClientFacade.request({ url, headers: Object.fromEntries(headers), timeoutMs })
    const { ok, status } = answer
    if (ok) return settled(answer.json(), null)
    if (status === 401 || status === 403) return settled(null, `${wrongKey} (HTTP ${status}).`, true)
    return settled(null, `HTTP ${status} from ${url}`)
  } catch (error) {
    const reason = messageOf(error)
    return settled(null, withoutEncryption.test(reason) ? takesNoHttps : reason)
  }
}

/** OpenSSL's words for a server that answers so. */
const withoutEncryption = /:SSL routines:.*:(?:wrong version number|packet length too long)/
const takesNoHttps = 'The server takes no https: begin its address with http://'
