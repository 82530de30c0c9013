import { findFault, isCheckedMime, sniffMediaMime } from './file-structure.ts'

/** A medium that stands in a request as base64 text. */
export type MediaCheckResult =
  | {
      readonly ok: true
      /** What it really is. */
      readonly mime: string
      /** It was said to be something else. */
      readonly repairedMime: boolean
    }
  | { readonly ok: false; readonly reason: string; readonly declaredMime: string }

const MAX_INLINE_MEDIA_BYTES = 20 * 1024 ** 2
/** A recording that is shorter can't be one. */
const leastMediaBytes = 16

export function validateInlineMedia(declared: string, base64: string): MediaCheckResult {
  const declaredMime = normalizeDeclaredMime(declared) || 'application/octet-stream'
  const fault = (reason: string) => ({ ok: false, reason, declaredMime }) as const
  const bytes = decodeInlineBase64(base64)
  if (!bytes) return fault('invalid or empty base64 data')
  const mime = sniffMediaMime(bytes) ?? declaredMime
  if (isCheckedMime(mime)) {
    const reason = findFault[mime](bytes)
    return reason ? fault(reason) : { ok: true, mime, repairedMime: mime !== declaredMime }
  }
  // Sound and film come in too many formats to look into.
  if (!/^(audio|video)\//.test(mime)) return fault(`unsupported or unrecognized media format (${declaredMime})`)
  return bytes.length < leastMediaBytes ? fault('truncated media file') : { ok: true, mime, repairedMime: false }
}

/** Null for what is no base64, for nothing, and for more than a request should hold. */
export function decodeInlineBase64(text: string): Buffer | null {
  const bytes = decodeWhole(text) ?? decodeWhole(withoutSpace(text))
  return bytes && bytes.length > 0 && bytes.length <= MAX_INLINE_MEDIA_BYTES ? bytes : null
}

/** Node leaves out what is no base64, and takes the form for addresses, too. To test each character first takes longer. */
function decodeWhole(data: string): Buffer | undefined {
  const bytes = Buffer.from(data, 'base64')
  const padding = /={0,2}$/.exec(data.slice(-2))![0].length
  const isWhole = bytes.length === (data.length / 4) * 3 - padding && !data.includes('-') && !data.includes('_')
  return isWhole ? bytes : undefined
}

function normalizeDeclaredMime(mime: string): string {
  const name = mime.split(';')[0]!.trim().toLowerCase()
  return name === 'image/jpg' ? 'image/jpeg' : name
}

export type RepairedUrl = { readonly ok: true; readonly url: string } | Extract<MediaCheckResult, { ok: false }>

export const isDataUrl = (url: string): boolean => /^\s*data:/i.test(url)

/** Names the right type in a data URL. Other addresses are left to whoever fetches them. */
export function repairMediaDataUrl(url: string): RepairedUrl {
  if (!isDataUrl(url)) return { ok: true, url }
  const start = url.indexOf(',')
  const [, mime] = /^\s*data:([^;,\s]*)(?:;.*)?;base64$/is.exec(url.slice(0, start)) ?? []
  if (mime === undefined) {
    return { ok: false, reason: 'malformed data URL (expected base64 encoding)', declaredMime: 'unknown' }
  }
  const data = url.slice(start + 1)
  const check = validateInlineMedia(mime, data)
  if (!check.ok) return check
  return { ok: true, url: check.repairedMime ? `data:${check.mime};base64,${withoutSpace(data)}` : url }
}

export const withoutSpace = (text: string): string => text.replace(/\s+/g, '')
