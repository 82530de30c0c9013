import { isLoopbackHost } from '#shared/net/loopback.ts'

export const defaultFireworksBaseUrl = 'https://api.fireworks.ai/inference/v1'

/** Where chat completions are, whatever part of the address is given. Fails where a key would travel in the clear. */
export function assertFireworksBaseUrl(base?: string | null): string {
  const address = (base?.trim() || defaultFireworksBaseUrl).replace(/\/+$/, '')
  const url = URL.parse(address)
  if (!url) throw new Error(`Invalid Fireworks API base URL: ${address}`)
  const { protocol, hostname, origin } = url
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopbackHost(hostname))) {
    throw new Error(`Fireworks API base URL must use https:// (got ${protocol}).`)
  }
  const path = url.pathname.replace(/\/+$/, '') || '/inference/v1'
  return origin + (path.endsWith('/chat/completions') ? path : `${path}/chat/completions`)
}

export const fireworksModelsUrl = (base?: string | null): string =>
  assertFireworksBaseUrl(base).replace(/\/chat\/completions$/, '/models')
