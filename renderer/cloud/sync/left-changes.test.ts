/*
 * Runs `LeftChanges` with a real cache and real turn writes against a mocked `fetch`, so that a
 * change takes its whole way up to the request. One test has the cloud refuse both a chat's words
 * and its change. The other moves the clock during a write and collects what reaches `/meta`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ConvexAccess } from '../convex-browser-client.ts'
import { LeftChanges } from './left-changes.ts'
import { LocalCache } from './local-cache.ts'
import { TurnWrites } from './turn-writes.ts'

afterEach(() => void vi.useRealTimers())

test('a chat that the cloud has refused to keep can leave the list all the same', async () => {
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
    if (String(url).endsWith('/meta')) return Response.json({ error: 'No such conversation.' }, { status: 404 })
    const token = { token: 't', accountId: 'acct_1', expiresAtMs: Date.now() + 3_600_000 }
    return Response.json(String(url).endsWith('/sync-token') ? token : { status: 'error' })
  })
  const cache = new LocalCache()
  const writes = new TurnWrites(new ConvexAccess(), cache)
  const changes = new LeftChanges(cache, writes)
  const refused = vi.fn()
  changes.onRefused(refused)
  writes.enter('ada')
  const begin = async () => ({ operation: 'o', conversationId: 'c', writes: [{ title: 'Hi' }] })
  // The refused words go on waiting here. Because of them, the 404 from `/meta` neither drops the
  // change nor reaches the listeners.
  expect(await writes.add('c', begin)).toBe(false)

  await changes.keep('ada', 'c', { archived: true })
  await changes.sendAll()
  expect(changes.showIn([{ externalId: 'c' }])).toEqual([{ externalId: 'c', archived: true }])
  expect(refused).not.toHaveBeenCalled()
})

test('what was said offline brings its chat back, unless it was archived here', async () => {
  // Only `Date` is faked, as the wait in `say` needs a real `setTimeout`.
  vi.useFakeTimers({ toFake: ['Date'] })
  const told: unknown[] = []
  let delayMs = 0
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const token = { token: 't', accountId: 'acct_1', expiresAtMs: Date.now() + 3_600_000 }
    if (String(url).endsWith('/sync-token')) return Response.json(token)
    if (String(url).endsWith('/meta')) told.push(JSON.parse(String(init?.body)))
    else vi.setSystemTime(Date.now() + delayMs)
    return Response.json({ status: 'success', value: null })
  })
  const cache = new LocalCache()
  const writes = new TurnWrites(new ConvexAccess(), cache)
  const changes = new LeftChanges(cache, writes)
  writes.enter('eve')
  const say = async (conversationId: string, afterMs: number) => {
    delayMs = afterMs
    const operation = `${conversationId}${afterMs}`
    await writes.add(conversationId, async () => ({ operation, conversationId, writes: [{ title: 'Hi' }] }))
    // Nobody awaits the sending that a write sets off, so it gets 20 ms to reach `told`.
    await new Promise((resolve) => setTimeout(resolve, 20))
    return told.splice(0)
  }
  expect([await say('c', 10), await say('c', 60_000)]).toEqual([[], [{ archived: false }]])
  await changes.keep('eve', 'c', { archived: true })
  // The first write sends the kept change, which then leaves the cache. At the second, the page
  // still remembers that it archived the chat, so being late doesn't send `archived: false`.
  expect([await say('c', 70_000), await say('c', 80_000)]).toEqual([[{ archived: true }], []])
})
