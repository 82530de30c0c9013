/*
 * Asks the Driftmark catalogue for its categories and builds from them the pyramid that a page
 * draws. The address is checked first, then asked for JSON under one time limit, and
 * buildSwarmPyramid decides whether the parsed value has a usable shape. Trouble on the way to the
 * JSON and trouble with its shape end in two different tagged errors, while a bad or absent
 * address throws a plain Error.
 */
import { Data } from 'effect'
import { isLoopbackHost } from '#shared/net/loopback.ts'
import { buildSwarmPyramid, type SwarmPyramid } from '#shared/swarm/pyramid.ts'
import { messageOf } from '#shared/text/message-of.ts'

export class DriftmarkUnreachableError extends Data.TaggedError('DriftmarkUnreachableError')<{
  readonly message: string
  readonly statusCode?: number
  readonly cause?: unknown
}> {}

export class DriftmarkUnreadableError extends Data.TaggedError('DriftmarkUnreadableError')<{
  readonly message: string
}> {}

/** Asks the Driftmark catalogue what is shared all over the world. */
export async function fetchDriftmarkPyramid({
  baseUrl = process.env.DRIFTMARK_URL,
  lookupTimeoutMs = 10_000,
}: {
  baseUrl?: string
  lookupTimeoutMs?: number
} = {}): Promise<SwarmPyramid> {
  const address = `${normalizeDriftmarkBaseUrl(baseUrl)}/api/swarm/categories`
  // The signal also limits the reading of the body. A body that isn't JSON fails here and counts
  // as unreachable, whereas '{}' parses and is refused below as unreadable.
  const told = await askForJson(address, AbortSignal.timeout(lookupTimeoutMs)).catch((cause) => {
    if (cause instanceof DriftmarkUnreachableError) throw cause
    throw new DriftmarkUnreachableError({ message: messageOf(cause), cause })
  })
  const pyramid = buildSwarmPyramid(told)
  if (pyramid) return pyramid
  throw new DriftmarkUnreadableError({ message: 'Driftmark /api/swarm/categories returned non-array JSON' })
}

async function askForJson(address: string, signal: AbortSignal): Promise<unknown> {
  const response = await fetch(address, { headers: { Accept: 'application/json' }, signal })
  if (response.ok) return response.json()
  // An unread body can keep its connection busy, so it is dropped before the throw.
  await response.body?.cancel()
  const { status: statusCode } = response
  const message = `Driftmark swarm categories request failed with HTTP ${statusCode}`
  throw new DriftmarkUnreachableError({ message, statusCode })
}

const notSet = 'No Driftmark catalogue is set. DRIFTMARK_URL gives its address.'

/** What a page gets that wants to draw it. */
export async function answerWithPyramid() {
  // A missing address is an ordinary answer that the page can show; a request that fails still
  // rejects.
  if (!process.env.DRIFTMARK_URL?.trim()) return { ok: false, error: notSet, hasCatalogue: false }
  return { ok: true, view: await fetchDriftmarkPyramid() }
}

/** The address without slashes at its end. Throws when it isn't safe to ask there. */
export function normalizeDriftmarkBaseUrl(given?: string): string {
  const text = given?.trim()
  if (!text) throw new Error(notSet)
  const url = URL.parse(text)
  if (!url) throw new Error(`Invalid Driftmark base URL "${text}"`)
  if (url.username || url.password || url.search || url.hash) {
    throw new Error(`Driftmark base URL must not carry credentials, query, or fragment: "${text}"`)
  }
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopbackHost(url.hostname))) {
    throw new Error(`Driftmark base URL must use https:// (or loopback http:// in tests): "${text}"`)
  }
  return url.origin + url.pathname.replace(/\/+$/, '')
}
