import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'

/** The short-lived credential of the realtime backend. */
export interface SyncToken {
  token: string
  expiresAtMs: number
  accountId: string
  issuer?: string
  audience?: string
  sid?: string
  /** Where the backend is, when the cloud names it. */
  convexUrl: string | null
}

/** Reads a token that the main process or the cloud handed out. */
export function decodeSyncToken(value: unknown): SyncToken | null {
  const grant = recordOf(value)
  const token = textOf(grant?.token)
  const expiresAtMs = numberOf(grant?.expiresAtMs)
  const accountId = textOf(grant?.accountId)
  if (!token || !accountId || expiresAtMs === undefined) return null
  return {
    token,
    expiresAtMs,
    accountId,
    issuer: textOf(grant?.issuer) ?? '',
    audience: textOf(grant?.audience) ?? '',
    sid: textOf(grant?.sid) ?? '',
    convexUrl: normalizeConvexUrl(textOf(grant?.convexUrl) ?? null),
  }
}

/** The address without trailing slashes; null when it is no web address. */
export function normalizeConvexUrl(url: string | null): string | null {
  const plain = url?.trim().replace(/\/+$/, '') ?? ''
  return /^https?:\/\//i.test(plain) ? plain : null
}
