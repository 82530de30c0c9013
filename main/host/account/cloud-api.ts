import { apiHttpClientFacade } from '#shared/http/api-http-client.ts'
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { CLOUD_ORIGIN, STAGING_ORIGIN } from '#shared/net/cloud-origins.ts'
import { isLoopbackHost } from '#shared/net/loopback.ts'

const requestLimit = 25_000

export interface CloudAnswer {
  /** 0 when none came. */
  readonly status: number
  /** Null when it isn't a JSON object. */
  readonly json: JsonRecord | null
}

export interface CloudRequest {
  readonly body?: JsonRecord
  /** Of the account that asks. */
  readonly token?: string
  /** The cloud does what is asked with one key only once. */
  readonly idempotencyKey?: string
  /** Milliseconds. */
  readonly limit?: number
}

/** The cloud's HTTP interface. A request never fails: without an answer its status is 0. */
export class CloudApi {
  readonly origin: string

  constructor(origin: string) {
    this.origin = origin
  }

  async request(
    method: string,
    path: string,
    { body, token, idempotencyKey, limit = requestLimit }: CloudRequest = {},
  ): Promise<CloudAnswer> {
    try {
      const { status, json } = await apiHttpClientFacade.request({
        method,
        url: this.origin + path,
        headers: {
          accept: 'application/json',
          ...(token && { authorization: `Bearer ${token}` }),
          ...(idempotencyKey && { 'idempotency-key': idempotencyKey }),
        },
        jsonBody: body,
        cache: 'no-store',
        timeoutMs: limit,
      })
      return { status, json: recordOf(json()) ?? null }
    } catch {
      return { status: 0, json: null }
    }
  }

  /** Why a request has failed, for the person. `advice` ends the sentence that the cloud can't be reached. */
  reasonOf({ status, json }: CloudAnswer, fallback: string, advice = '.'): string {
    const { hostname } = new URL(this.origin)
    if (status === 0 && hostname.endsWith('.example')) return 'This build has no account service.'
    if (status === 0) return `Could not reach ${hostname}${advice}`
    return trimmedTextOf(json?.error) ?? trimmedTextOf(json?.message) ?? fallback
  }
}

export const isGood = ({ status }: CloudAnswer): boolean => status >= 200 && status < 300

/**
 * The cloud says no, and will say it again. Without an answer, or with too much to do, it has said nothing. Nor has it where a
 * page comes instead: that is of a network which lets nobody through.
 */
export const isRefusal = ({ status, json }: CloudAnswer): boolean =>
  status === 401 || (json !== null && status >= 400 && status < 500 && status !== 408 && status !== 429)

/** The maker's cloud, or for development the staging one or a server on this machine. */
export function resolveApiOrigin(env: NodeJS.ProcessEnv = process.env): string {
  const chosen = URL.parse(env.VANTREL_API_ORIGIN?.trim() ?? '')
  const isLocal = chosen?.protocol === 'http:' && isLoopbackHost(chosen.hostname)
  return chosen && (isLocal || chosen.origin === STAGING_ORIGIN) ? chosen.origin : CLOUD_ORIGIN
}
