/** Runs beside the pages of the web. Files that never change come from its cache, so a later start doesn't wait for them. */

const CACHE_FAMILY = 'vx-static-assets-'
/** With another name, all that is kept is fetched anew. */
const ASSET_CACHE = `${CACHE_FAMILY}v1`

/** A hash in its name says that a file is always the same. */
const hashedFile = /^\/assets\/.*\.[\w-]{8,}\.(?:js|css|woff2?|svg|png|wasm)$/

// The types of pages don't know these two events.
interface WorkerEvent extends Event {
  waitUntil(done: Promise<unknown>): void
}
interface FetchEvent extends WorkerEvent {
  readonly request: Request
  respondWith(answer: Promise<Response>): void
}
interface WorkerScope {
  readonly clients: { claim(): Promise<void> }
  skipWaiting(): Promise<void>
}
const scope = globalThis as unknown as WorkerScope

const on = <Heard extends WorkerEvent>(type: string, hear: (event: Heard) => void) =>
  addEventListener(type, hear as (event: Event) => void)

on('install', (event) => event.waitUntil(scope.skipWaiting()))

on('activate', (event) => event.waitUntil(forgetOldCaches().then(() => scope.clients.claim())))

on<FetchEvent>('fetch', (event) => {
  const { method, url } = event.request
  const { origin, pathname } = new URL(url)
  if (method !== 'GET' || origin !== location.origin || !hashedFile.test(pathname)) return
  // A cache that the browser can't open any more must not cost the page its file.
  event.respondWith(load(event).catch(() => fetch(event.request)))
})

async function forgetOldCaches() {
  const old = (await caches.keys()).filter((name) => name.startsWith(CACHE_FAMILY) && name !== ASSET_CACHE)
  await Promise.all(old.map((name) => caches.delete(name)))
}

async function load(event: FetchEvent): Promise<Response> {
  const cache = await caches.open(ASSET_CACHE)
  const kept = await cache.match(event.request)
  if (kept) return kept
  const response = await fetch(event.request)
  // A full disk must not cost the page its file.
  if (response.ok) event.waitUntil(cache.put(event.request, response.clone()).catch(() => {}))
  return response
}
