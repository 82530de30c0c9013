/*
 * Turns the base address that a person has typed into the addresses that requests go to, or throws
 * an error that says what to change. Loopback addresses are checked here alone, while Ergo ones go
 * through one shared parser, so that chat and health questions accept the same addresses.
 */
import { chatCompletionsPath } from '../../exec/routing/endpoint-urls.ts'

/** Where the chat completions of a server on this computer are. Fails for every other computer. */
export function assertQuorlixLoopbackUrl(base: string): string {
  const address = withoutSlashes(base)
  if (!address) throw new Error('Quorlix provider requires a non-empty loopback base URL.')
  const url = URL.parse(address)
  if (!url) throw new Error(`Invalid Quorlix loopback base URL: ${base}`)
  if (url.protocol !== 'http:') {
    throw new Error(`Quorlix provider only allows http:// loopback URLs (got ${url.protocol}).`)
  }
  if (!['127.0.0.1', 'localhost'].includes(url.hostname)) {
    throw new Error(`Quorlix provider only allows loopback hosts (127.0.0.1 or localhost), got "${url.hostname}".`)
  }
  return address.endsWith('/chat/completions') ? address : `${address}/chat/completions`
}

/** The same for the Ergo server that a person has named, which may be anywhere. */
export function assertErgoServerUrl(base: string): string {
  const { origin, path } = parseErgoUrl(base)
  return origin + chatCompletionsPath(path)
}

export function ergoHealthUrl(base: string): string {
  const { origin, path } = parseErgoUrl(base)
  // Health lies beside /v1, not below it: /proxy/v1/chat/completions leaves /proxy, which gives
  // /proxy/health.
  const root = chatCompletionsPath(path).replace(/(\/v1)?\/chat\/completions$/, '')
  return `${origin}${root}/health`
}

function parseErgoUrl(base: string) {
  const address = withoutSlashes(base)
  if (!address) {
    throw new Error('Quorlix Zozi 1.1R requires a configured server URL (e.g. http://127.0.0.1:8091/v1).')
  }
  const url = URL.parse(address)
  if (!url) throw new Error(`Invalid Quorlix Ergo server URL: ${base}`)
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    throw new Error(`Quorlix Ergo server URL must use http:// or https:// (got ${url.protocol}).`)
  }
  // A query, a fragment or a user name in the address is dropped here.
  return { origin: url.origin, path: withoutSlashes(url.pathname) }
}

/**
 * Slashes alone become empty, so the callers' checks for an empty address catch them too.
 */
const withoutSlashes = (text: string) => text.trim().replace(/\/+$/, '')
