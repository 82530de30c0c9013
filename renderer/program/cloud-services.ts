/*
 * Builds the cloud services of the account and offers them as one layer. A single cache lies under
 * both the outbox and the sync service, and a single sync service under both the commands and the
 * live feeds, so all of them work on the same state. `CloudSync` is a thin object that passes its
 * calls on to these instances. The Convex client and the security service are needed to build them
 * and stay available in the finished layer.
 */
import { Context, Effect, Layer } from 'effect'
import { CloudLive } from '../app/subscriptions/cloud-live.ts'
import { ConvexBrowserClient } from '../cloud/convex-browser-client.ts'
import { AppConvexSyncService } from '../cloud/sync/app-convex-sync.ts'
import { CloudSync } from '../cloud/sync/cloud-sync.ts'
import { e2eeRegistryOf } from '../cloud/sync/e2ee-transport.ts'
import { CloudCopies, LocalCache } from '../cloud/sync/local-cache.ts'
import { clearLocalWorkspaceState } from '../cloud/sync/local-workspace.ts'
import { OfflineOutbox, Outbox } from '../cloud/sync/offline-outbox.ts'
import { StreamDeltaUpload } from '../cloud/sync/stream-delta-upload.ts'
import { E2eeRegistry } from '../e2ee/devices/registry.ts'
import { E2eeSecurity, e2eeSecurityLayer } from '../e2ee/devices/security-service.ts'
import { AccountLive } from './account-live.ts'

/** The account's cloud as the page's commands and subscriptions use it. */
export const cloudServices: Layer.Layer<
  CloudSync | CloudLive | CloudCopies | ConvexBrowserClient | Outbox | E2eeSecurity
> = Layer.effectContext(
  Effect.map(Effect.all([ConvexBrowserClient, E2eeSecurity]), ([access, security]) => {
    const cache = new LocalCache()
    const outbox = new OfflineOutbox(cache)
    const sync = new AppConvexSyncService(access, cache)
    const live = new AccountLive(access, sync, outbox)
    // Buffered deltas leave through the same `sync` that saves whole turns; nothing waits for
    // their result.
    const deltas = new StreamDeltaUpload((delta) => void sync.appendStreamDelta(delta))
    const cloudSync: CloudSync = {
      loadLatestConversation(accountId, places) {
        // The load below takes no account, so the account is entered first, each time.
        sync.enter(accountId)
        return sync.loadLatestConversation(places)
      },
      loadConversationSnapshot(accountId, id) {
        sync.enter(accountId)
        return sync.loadConversationSnapshot(id)
      },
      // The saves here don't call `enter`; they leave the account that `sync` already has in
      // place.
      saveUserMessage: (message) => sync.saveUserMessage(message),
      saveAssistantTurn: (turn, readWhole) => sync.saveAssistantTurn(turn, readWhole),
      changeEntry: (...change) => sync.changeEntry(...change),
      saveLeftWrites(accountId, ...wanted) {
        sync.enter(accountId)
        return sync.saveLeftWrites(...wanted)
      },
      bufferStreamDelta: (...delta) => deltas.buffer(...delta),
      discardStreamDeltas: (conversationId) => deltas.drop(conversationId),
      refresh: () => live.refresh({ force: true }),
      forget() {
        // The buffer goes before `sync` forgets, because it would hand its deltas to `sync`.
        deltas.drop()
        sync.forget()
        security.forget()
        void outbox.setAccountId('')
        access.clearAuthCache()
        clearLocalWorkspaceState()
      },
    }
    // This is the same `live` that `refresh` above uses, so forced and unforced refreshes share
    // one clock.
    return Context.make(CloudSync, cloudSync).pipe(
      Context.add(CloudLive, live),
      Context.add(CloudCopies, cache),
      Context.add(Outbox, outbox),
    )
  }),
).pipe(
  Layer.provideMerge(e2eeSecurityLayer),
  Layer.provide(Layer.effect(E2eeRegistry, Effect.map(ConvexBrowserClient, e2eeRegistryOf))),
  Layer.provideMerge(ConvexBrowserClient.layer),
)
