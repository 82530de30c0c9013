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
    if (isAway) throw new TypeError('Failed to fetch')
    return Response.json({ error: 'No credits.' }, { status: 400 })
  })
  const [access, cache] = [new ConvexAccess(), new LocalCache()]
  const outbox = new OfflineOutbox(cache)
  const heard = vi.fn()
  onTestFinished(new AccountLive(access, new AppConvexSyncService(access, cache), outbox).follow('ada', heard))
  await vi.waitFor(() => outbox.enqueue(startTurn('s', { task: 'Paint the shed' })))
  isAway = false
  dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(heard).toHaveBeenCalled(), 5000)
  expect(heard).toHaveBeenCalledWith({ _tag: 'CloudRefused', notice: 'Paint the shed: No credits.' })
})
