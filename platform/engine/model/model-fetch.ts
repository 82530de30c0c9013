import { networkInterfaces } from 'node:os'
import type { Dispatcher } from 'undici'

/** A connection is opened while the person still writes, and then has to wait for the prompt. */
const keepAliveTimeout = 60_000
/** Whoever corrects a clock does it in smaller steps. */
const shortestSleepMs = 10_000

/** By how many connections they open to a server: null for any number. Large, so the first request loads one. */
const dispatchers = new Map<number | null, Promise<Dispatcher>>()
let addresses = ''
let asleepMs = 0
let askedMs = 0
/** Where one thing is asked at a time. */
const crowded = new Set<string>()

/**
 * `fetch` without time limits. A model on the user's own machine may read a long prompt for many minutes before its
 * first byte, and plain `fetch` gives up after five. The request's abort signal ends it.
 */
export async function modelFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
  // Connections that are open may have died, and nobody would hear of it. Other answers may still come by the old ones.
  if (hasMoved()) dispatchers.clear()
  // On macOS and Windows all clocks go on in a sleep. Where one thing is asked at a time, a long answer may still be coming.
  if (performance.now() - askedMs >= keepAliveTimeout) dispatchers.delete(null)
  askedMs = performance.now()
  const connections = isAskedAlone(input instanceof Request ? input.url : input) ? 1 : null
  const dispatcher = dispatchers.get(connections) ?? openDispatcher(connections)
  dispatchers.set(connections, dispatcher)
  return fetch(input, { ...init, dispatcher: await dispatcher })
}

export const isAskedAlone = (url: string | URL): boolean => crowded.has(new URL(url).origin)

/** For a server that shares its context among all whom it answers at once, and has none left. */
export const askAlone = (url: string): void => void crowded.add(new URL(url).origin)

/** Whether the computer has slept or is in another network since the last request. */
function hasMoved(): boolean {
  const [formerAddresses, formerMs] = [addresses, asleepMs]
  addresses = ownAddresses()
  // The date goes on while the computer sleeps, the other clock stands still.
  asleepMs = Date.now() - performance.now()
  return addresses !== formerAddresses || Math.abs(asleepMs - formerMs) > shortestSleepMs
}

function ownAddresses(): string {
  try {
    const all = Object.values(networkInterfaces()).flatMap((found = []) => found.map(({ address }) => address))
    // Each container that starts brings one of these, which lead nowhere.
    return all.filter((address) => !address.startsWith('fe80:')).join()
  } catch {
    return '' // Some sandboxes forbid to look.
  }
}

async function openDispatcher(connections: number | null): Promise<Dispatcher> {
  const Agent = await loadAgent()
  return new Agent({ headersTimeout: 0, bodyTimeout: 0, keepAliveTimeout, connections })
}

/** A dispatcher of one's own would miss the company's proxy through which Node's `fetch` goes with this variable. */
async function loadAgent() {
  if (process.env.NODE_USE_ENV_PROXY === '1') return (await import('undici')).EnvHttpProxyAgent
  return (await import('undici/lib/dispatcher/agent.js')).default
}
