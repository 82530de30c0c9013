/**
 * The application's own addresses, `vantrel://app/index.html`, and the form in which a browser loads them:
 * `https://app.vantrel.localhost/index.html`. Pages use this module too, so it needs neither Node nor a document.
 */

const webSchemes = new Set(['http', 'https', 'ws', 'wss', 'ftp', 'file', 'chrome', 'devtools'])
const appAddress = /^([a-z][a-z0-9-]*):\/\/([a-z0-9-]+)(?=[/?#]|$)/i
const browserAddress = /^https:\/\/([a-z0-9-]+)\.([a-z][a-z0-9-]*)\.localhost(?::443)?(?=[/?#]|$)/i
const schemeSource = /^([a-z][a-z0-9-]*):$/i
const schemesOfPolicies = new Set(['blob', 'data', 'filesystem', 'mediastream', 'about', ...webSchemes])

/** `vantrel://app/x` becomes `https://app.vantrel.localhost/x`; other addresses stay as they are. */
export function toBrowserUrl(url: string): string {
  return url.replace(appAddress, (whole, scheme: string, host: string) =>
    webSchemes.has(scheme.toLowerCase()) ? whole : `https://${host}.${scheme}.localhost`,
  )
}

/** `https://app.vantrel.localhost/x` becomes `vantrel://app/x`; other addresses stay as they are. */
export function toAppUrl(url: string): string {
  return url.replace(browserAddress, '$2://$1')
}

/** Translates the sources of a Content-Security-Policy. Everything else stays byte for byte. */
export function toBrowserPolicy(policy: string): string {
  return policy.replace(/[^\s;,]+/g, (source) => {
    const scheme = schemeSource.exec(source)?.[1]
    if (scheme && !schemesOfPolicies.has(scheme.toLowerCase())) return `https://*.${scheme}.localhost`
    return toBrowserUrl(source)
  })
}

/** The page's own address in the application's form. Pages ask this, never `location`. */
export function pageUrl(): string {
  const { location } = globalThis as { location?: { href: string } }
  return location ? toAppUrl(location.href) : ''
}
