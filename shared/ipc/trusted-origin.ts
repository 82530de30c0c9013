import { CLOUD_ORIGIN, STAGING_ORIGIN } from '../net/cloud-origins.ts'
import { logNonFatalError } from '../text/non-fatal.ts'

/** The origin of the program's own pages. */
export const APP_ORIGIN = 'vantrel://app'

/** Pages of the maker's site that are no part of the program. */
const marketingPaths = [
  '/pricing',
  '/blog',
  '/docs',
  '/changelog',
  '/privacy',
  '/terms',
  '/legal',
  '/security',
  '/about',
  '/careers',
  '/contact',
  '/download',
  '/downloads',
  '/api',
  '/auth',
  '/login',
  '/logout',
  '/signup',
  '/reset',
  '/verify-email',
  '/oauth',
  '/static',
  '/.well-known',
]

export interface OriginTrust {
  /** Only an explicit true counts as packaged. */
  isPackaged?: boolean
  /** Where pages come from during development. Used only when unpackaged. */
  devOrigin?: string
  /** Further origins; only those with https count. */
  allowedOrigins?: readonly string[]
}

/** Whether a page at this address may speak to the main process. */
export function isTrustedOriginUrl(url: string | undefined, trust: OriginTrust = {}): boolean {
  const origin = originOf(url)
  if (!url || !origin) return false
  if (origin === APP_ORIGIN) return true
  // Releases load no page from anywhere else.
  if (trust.isPackaged === true) return false

  if (trust.devOrigin && origin === configuredOrigin(trust.devOrigin)) return true
  if (!origin.startsWith('https://')) return false

  const allowed = [CLOUD_ORIGIN, STAGING_ORIGIN, ...(trust.allowedOrigins ?? []).map(configuredOrigin)]
  return allowed.includes(origin) && !isMarketingPath(new URL(url).pathname)
}

/** The origin of an address, also of the program's own pages; null when there is none. */
export function originOf(url: string | undefined): string | null {
  if (!url || !URL.canParse(url)) return null
  const { protocol, host, origin } = new URL(url)
  if (protocol === 'vantrel:') return host === 'app' ? APP_ORIGIN : null
  return protocol === 'https:' || protocol === 'http:' ? origin : null
}

export function isMarketingPath(path: string): boolean {
  const plain = decodedPath(path).trim().toLowerCase()
  return (
    plain === '' || plain === '/' || marketingPaths.some((known) => plain === known || plain.startsWith(`${known}/`))
  )
}

/** A site serves `/%70ricing` as `/pricing`. What can't be decoded counts as the site's front page. */
function decodedPath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return '/'
  }
}

function configuredOrigin(setting: string): string | null {
  const origin = originOf(setting)
  if (!origin) logNonFatalError('ipc/trusted-origin', new Error(`Not an origin: ${setting}`))
  return origin
}
