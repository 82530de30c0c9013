import { parseRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { HttpJsonError } from './http-json.ts'

const networkFailures = [
  ...['failed to fetch', 'networkerror', 'network request failed', 'load failed', 'offline'],
  ...['mobilebridge unavailable', 'mobilebridge timeout'],
  ...['econnrefused', 'enotfound', 'enetunreach', 'err_internet_disconnected'],
]

/** Only when the browser says so. */
export const isBrowserOffline = (): boolean => globalThis.navigator?.onLine === false

/** The request has never reached the cloud, so it is worth keeping until there is a network. */
export function isTransientNetworkError(error: unknown): boolean {
  if (isBrowserOffline() || error instanceof TypeError) return true
  if (error instanceof HttpJsonError) return error.status === 0
  const message = messageOf(error).toLowerCase()
  return networkFailures.some((failure) => message.includes(failure))
}

/**
 * The same request may be answered later: the network, the cloud or the person's session may be back then. The cloud refuses
 * in JSON. Where a page comes instead, the network lets nobody through.
 */
export const isPassingFailure = ({ body = '', status }: Pick<HttpJsonError, 'body' | 'status'>): boolean =>
  [0, 401, 408, 429, 502, 503, 504].includes(status) || !parseRecord(body)
