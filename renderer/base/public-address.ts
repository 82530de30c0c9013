/** Whether an address lies on the public internet, as far as its text tells. No name is looked up. */

const LONGEST_URL = 2048

export type PublicBaseUrl =
  { readonly ok: true; readonly url: string } | { readonly ok: false; readonly message: string }

/** Checks an address that the program is to fetch from for a person. What it gives has no slash at its end. */
export function validatePublicBaseUrl(text: string): PublicBaseUrl {
  const typed = text.trim()
  if (!typed || typed.length > LONGEST_URL || controlOrSpacePattern.test(typed)) return refuse(notValid)
  if (/[?#]/.test(typed)) return refuse('must not contain a query string or fragment.')
  const url = URL.parse(typed)
  if (!url) return refuse(notValid)
  if (url.protocol !== 'https:') return refuse('must use the https:// protocol.')
  if (url.username || url.password) return refuse('must not contain embedded credentials.')
  if (isNonPublicHost(url.hostname)) {
    return refuse('must target a public HTTPS host (private, loopback, and metadata addresses are not allowed).')
  }
  return { ok: true, url: url.origin + url.pathname.replace(/\/+$/, '') }
}

const notValid = 'must be a valid public HTTPS URL.'
const refuse = (reason: string): PublicBaseUrl => ({ ok: false, message: `Base URL ${reason}` })

/** No URL holds one of these, though parsers let some pass. */
export const controlOrSpacePattern = /[\0- \x7f]/

/** Also true for a name that only the local network knows. */
export function isNonPublicHost(hostname: string): boolean {
  const host = hostname.trim().toLowerCase()
  if (/^\[|:/.test(host)) {
    const groups = parseIpv6Literal(host)
    return !groups || isNonPublicIpv6(groups)
  }
  const name = host.replace(/\.+$/, '')
  if (!name.includes('.') || privateNames.test(name)) return true
  const address = parseIpv4Literal(name)
  return address !== null && isNonPublicIpv4(...address)
}

const privateNames = /(?:^|\.)(?:localhost|local|internal|localdomain|home\.arpa)$|^metadata\.goog$/

export type Ipv4 = readonly [a: number, b: number, c: number, d: number]

/** The numbers of `192.0.2.1`, or null. */
export function parseIpv4Literal(text: string): Ipv4 | null {
  const [, ...parts] = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(text) ?? []
  const [a, b, c, d] = parts.map(Number)
  if (a === undefined || b === undefined || c === undefined || d === undefined) return null
  return Math.max(a, b, c, d) <= 255 ? [a, b, c, d] : null
}

export const isNonPublicIpv4 = (a: number, b: number, c: number, d: number): boolean =>
  Math.max(a, b, c, d) > 255 ||
  a === 0 ||
  a === 10 ||
  a === 127 ||
  (a === 100 && b >= 64 && b <= 127) || // behind a carrier's translation
  (a === 169 && b === 254) || // this link, and where clouds tell their machines about themselves
  (a === 172 && b >= 16 && b <= 31) ||
  (a === 192 && b === 0 && c === 0) ||
  (a === 192 && b === 168) ||
  (a === 198 && (b === 18 || b === 19)) || // benchmarks
  a >= 224 // many receivers at once, or reserved

/** The eight numbers of an IPv6 address, with or without its brackets, or null. */
export function parseIpv6Literal(text: string): readonly number[] | null {
  const literal = text.replace(/^\[|\]$/g, '').toLowerCase()
  const lastColon = literal.lastIndexOf(':')
  const embedded = literal.includes('.') ? parseIpv4Literal(literal.slice(lastColon + 1)) : undefined
  if (embedded === null) return null
  const plain = embedded ? literal.slice(0, lastColon + 1) + hexadecimalGroups(embedded) : literal

  const sides = plain.split('::').map((side) => (side ? side.split(':') : []))
  const [before = [], after] = sides
  const left = 8 - sides.flat().length
  if (sides.length > 2 || (after ? left < 1 : left !== 0)) return null
  const groups = after ? [...before, ...Array<string>(left).fill('0'), ...after] : before
  return groups.every((group) => /^[\da-f]{1,4}$/.test(group))
    ? groups.map((group) => Number.parseInt(group, 16))
    : null
}

const hexadecimalGroups = ([a, b, c, d]: Ipv4) => `${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`

export function isNonPublicIpv6(groups: readonly number[]): boolean {
  const [first = 0, second = 0, third = 0] = groups
  const begins = (...start: readonly number[]) => start.every((group, index) => group === groups[index])
  return (
    groups.length !== 8 ||
    begins(0, 0, 0, 0, 0, 0) || // unspecified, loopback, IPv4 in its old form
    begins(0, 0, 0, 0, 0, 0xffff) || // IPv4 mapped
    begins(0, 0, 0, 0, 0xffff, 0) || // IPv4 translated
    begins(0x100, 0, 0, 0) || // thrown away
    (begins(0x64, 0xff9b, 0, 0, 0, 0) && isNonPublicPair(groups[6], groups[7])) ||
    begins(0x64, 0xff9b, 1) ||
    begins(0x2001, 0) || // tunnels through a translation
    begins(0x2001, 2, 0) || // benchmarks
    begins(0x2001, 0xdb8) || // documentation
    (first === 0x2002 && isNonPublicPair(second, third)) ||
    (first & 0xfe00) === 0xfc00 || // this site
    (first & 0xffc0) === 0xfe80 || // this link
    (first & 0xffc0) === 0xfec0 ||
    first >= 0xff00 // many receivers
  )
}

/** Judges an IPv4 address that stands in two groups of an IPv6 address. */
const isNonPublicPair = (high = 0, low = 0) => isNonPublicIpv4(high >> 8, high & 255, low >> 8, low & 255)
