import { expect, test, vi } from 'vitest'
import { ConvexAccess } from '../convex-browser-client.ts'
import { LeftChanges } from './left-changes.ts'
import { LocalCache } from './local-cache.ts'
import { TurnWrites } from './turn-writes.ts'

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
  expect(await writes.add('c', begin)).toBe(false)

  await changes.keep('ada', 'c', { archived: true })
  await changes.sendAll()
  expect(changes.showIn([{ externalId: 'c' }])).toEqual([{ externalId: 'c', archived: true }])
  expect(refused).not.toHaveBeenCalled()
})
