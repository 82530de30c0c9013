import { isIPv4 } from 'node:net'

/** An address that may be told secrets: HTTPS, or HTTP on this computer, and no password in it. */
export function parseSecureOAuthUrl(text: string | undefined): URL | null {
  const url = URL.parse(text?.trim() ?? '')
  if (!url || url.username || url.password) return null
  return url.protocol === 'https:' || (url.protocol === 'http:' && isThisComputer(url.hostname)) ? url : null
}

export function isThisComputer(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/^\[|\]$/g, '')
  return (
    host === 'localhost' || host.endsWith('.localhost') || host === '::1' || (isIPv4(host) && host.startsWith('127.'))
  )
}
