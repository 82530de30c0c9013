/*
 * Checks what reaches the listener given to `AccountLive`, with the cache, outbox and sync classes
 * as they are and only `fetch` replaced. One test has the cloud refuse work queued offline; the
 * other has it report another device's message while it won't take the local one.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ConvexAccess } from '../cloud/convex-browser-client.ts'
import { AppConvexSyncService } from '../cloud/sync/app-convex-sync.ts'
import { LocalCache } from '../cloud/sync/local-cache.ts'
import { OfflineOutbox } from '../cloud/sync/offline-outbox.ts'
import { startTurn } from '../cloud/sync/outbox-requests.ts'
import { AccountLive } from './account-live.ts'

test('a person hears what the cloud has refused of what they did without a network', async () => {
  let isAway = true
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
    // A TypeError is how `fetch` reports a lost network; the 400 below is an answer, and so a
    // refusal.
    if (isAway) throw new TypeError('Failed to fetch')
    return Response.json({ error: 'No credits.' }, { status: 400 })
  })
  const [access, cache] = [new ConvexAccess(), new LocalCache()]
  const outbox = new OfflineOutbox(cache)
  const heard = vi.fn()
  onTestFinished(new AccountLive(access, new AppConvexSyncService(access, cache), outbox).follow('ada', heard))
  // `waitFor` repeats the enqueue for as long as it fails.
  await vi.waitFor(() => outbox.enqueue(startTurn('s', { task: 'Paint the shed' })))
  // The network must be back before the event is sent, or a retry it sets off would fail again.
  isAway = false
  dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(heard).toHaveBeenCalled(), 5000)
  expect(heard).toHaveBeenCalledWith({ _tag: 'CloudRefused', notice: 'Paint the shed: No credits.' })
})

test('what other devices say is heard while the cloud doesn’t take what was said here', async () => {
  const told: Record<string, unknown> = {
    'snapshots:getSessionSnapshot': {
      conversation: { externalId: 'c', lastEventSeq: 1 },
      events: [{ sequence: 1, turnId: 'p', kind: 'user_message', text: 'From the phone', createdMs: 1 }],
    },
  }
  const token = { token: 't', accountId: 'ben', expiresAtMs: Date.now() + 3_600_000, convexUrl: 'http://127.0.0.1:1' }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (String(url).endsWith('/sync-token')) return Response.json(token)
    const { path } = JSON.parse(String(init?.body ?? '{}'))
    // Only the snapshot query is answered; every other path gets a 503, the saving of the message
    // included.
    return path in told ? Response.json({ status: 'success', value: told[path] }) : new Response('', { status: 503 })
  })
  const [access, cache] = [new ConvexAccess(), new LocalCache()]
  const sync = new AppConvexSyncService(access, cache)
  const live = new AccountLive(access, sync, new OfflineOutbox(cache))
  const heard = vi.fn()
  onTestFinished(live.follow('ben', heard))
  // Not awaited, since the cloud won't take this message during the test.
  void sync.saveUserMessage({ conversationId: 'c', turnId: 't', cwd: '/work', text: 'From here' })
  live.watchConversation('c')
  live.refresh({ force: true })
  // The phone's message comes first, then the local one, though the cloud knows only the first.
  // The match below also demands that the listener was called exactly once.
  const messages = [{ text: 'From the phone' }, { text: 'From here' }]
  await vi.waitFor(
    () => expect(heard.mock.calls).toMatchObject([[{ snapshot: { conversationId: 'c', messages } }]]),
    5000,
  )
})
