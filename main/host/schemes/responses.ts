import { APP_ORIGIN } from '#shared/ipc/trusted-origin.ts'
import { CLOUD_ORIGIN, STAGING_ORIGIN } from '#shared/net/cloud-origins.ts'

/** Pages that may show documents of others in a frame; during development they come from this machine. */
const embedders = [APP_ORIGIN, 'http://127.0.0.1:*', 'http://localhost:*', CLOUD_ORIGIN, STAGING_ORIGIN]

/**
 * A document of an agent or of another server, for a sandboxed frame. It runs in a process of its own, and `policy`
 * leaves it no way to the network. The policy also stands in the document itself, but only a header can name embedders.
 */
export function framedDocument(body: string, policy: string, contentType = 'text/html; charset=utf-8'): Response {
  return new Response(body, {
    headers: {
      'Content-Type': contentType,
      'Content-Security-Policy': `${policy}; frame-ancestors ${embedders.join(' ')}`,
      'X-Content-Type-Options': 'nosniff',
      'Cross-Origin-Opener-Policy': 'same-origin',
      'Cross-Origin-Resource-Policy': 'cross-origin',
      'Cache-Control': 'no-store',
      // Calls between browsers and connections made ahead of time heed no policy, only this.
      'Connection-Allowlist': '()',
    },
  })
}

export function refusal(status: 400 | 403 | 404, text: string): Response {
  return new Response(text, { status, headers: { 'X-Content-Type-Options': 'nosniff' } })
}

/** A path as it was meant; undefined when it can't be decoded. */
export function decoded(path: string): string | undefined {
  try {
    return decodeURIComponent(path)
  } catch {
    return undefined
  }
}
