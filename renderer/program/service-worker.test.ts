/*
 * Runs the worker's code against stubbed globals with a cache that can't be opened, and expects
 * the file from the network all the same.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => vi.unstubAllGlobals())

test('a browser whose cache is broken still gets the files of the page', async () => {
  const hearers = new Map<string, (event: object) => void>()
  vi.stubGlobal('addEventListener', (type: string, hear: (event: object) => void) => hearers.set(type, hear))
  vi.stubGlobal('location', { origin: 'https://app.test' })
  vi.stubGlobal('caches', { open: () => Promise.reject(new Error('Unexpected internal error.')) })
  vi.stubGlobal('fetch', async () => new Response('code'))
  // Imported only now, because the module registers its listeners while it loads and needs the
  // stubs in place.
  await import('./service-worker.ts')

  const answered = Promise.withResolvers<Response>()
  const request = new Request('https://app.test/assets/main.0123abcd.js')
  hearers.get('fetch')!({ request, respondWith: answered.resolve })
  expect(await (await answered.promise).text()).toBe('code')
})
