/** How many bytes become text at a time: an argument list can't be of any length. */
const CHUNK = 32_768

/** New browsers can do it themselves, and much quicker. */
const canEncode = (bytes: Uint8Array) => typeof bytes.toBase64 === 'function'

/** Standard base64 with "=" at its end. */
export function base64Encode(bytes: Uint8Array): string {
  if (canEncode(bytes)) return bytes.toBase64()
  let binary = ''
  for (let start = 0; start < bytes.length; start += CHUNK) {
    binary += String.fromCharCode(...bytes.subarray(start, start + CHUNK))
  }
  return btoa(binary)
}

/** Reads standard base64, white space anywhere. Fails when it isn't whole. */
export function base64Decode(text: string): Uint8Array<ArrayBuffer> {
  const plain = text.replace(/\s+/g, '')
  if (plain.length % 4 !== 0) throw new Error('Invalid base64 string length.')
  if (!/^[A-Za-z0-9+/]*={0,2}$/.test(plain)) throw new Error('Invalid base64 character.')
  const binary = atob(plain)
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  return bytes
}

/** The form for addresses and tokens: "-" and "_", nothing at its end. */
export function base64UrlEncode(bytes: Uint8Array): string {
  if (canEncode(bytes)) return bytes.toBase64({ alphabet: 'base64url', omitPadding: true })
  return base64Encode(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Reads base64url without its padding; null when the text is none. */
export function base64UrlDecode(text: string): Uint8Array<ArrayBuffer> | null {
  if (!/^[\w-]*$/.test(text) || text.length % 4 === 1) return null
  const standard = text.replaceAll('-', '+').replaceAll('_', '/')
  return base64Decode(standard.padEnd(Math.ceil(text.length / 4) * 4, '='))
}
