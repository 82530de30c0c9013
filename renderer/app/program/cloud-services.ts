/*
 * Builds one account client and shares it between the writing side, AppConvexSync, and the live
 * side, AccountLive, then offers both as services. Streamed text takes a detour through a buffer,
 * which hands it to the sync by callback. AccountLive gets the same sync object, so both work on
 * one state.
 */
import { Context, Effect, Layer } from 'effect'
import { ConvexBrowserClient } from '../../cloud/convex-browser-client.ts'
import { AppConvexSync } from '../../cloud/sync/app-convex-sync.ts'
import { CloudSync } from '../../cloud/sync/cloud-sync.ts'
import { StreamDeltaUpload } from '../../cloud/sync/stream-delta-upload.ts'
import { CloudLive } from '../subscriptions/cloud-live.ts'
import { AccountLive } from './account-live.ts'

/** The account's cloud as the page's commands and subscriptions use it. */
export const cloudServices: Layer.Layer<CloudSync | CloudLive> = Layer.effectContext(
  Effect.map(ConvexBrowserClient, (access) => {
    const sync = new AppConvexSync(access)
    const live = new AccountLive(access, sync)
    const deltas = new StreamDeltaUpload((delta) => void sync.appendStreamDelta(delta))
    const cloudSync: CloudSync = {
      loadLatestConversation: (shownBefore) => sync.loadLatestConversation(shownBefore),
      loadConversationSnapshot: (id) => sync.loadConversationSnapshot(id),
      saveUserMessage: (message) => sync.saveUserMessage(message),
      saveAssistantTurn: (turn, readWhole) => sync.saveAssistantTurn(turn, readWhole),
      bufferStreamDelta: (...delta) => deltas.buffer(...delta),
      discardStreamDeltas: (conversationId) => deltas.drop(conversationId),
      refresh: () => live.refresh({ force: true }),
      forget() {
        // The buffer feeds the sync, so it is emptied before the sync forgets; the cached sign-in
        // goes last.
        deltas.drop()
        sync.forget()
        access.clearAuthCache()
      },
    }
    return Context.make(CloudSync, cloudSync).pipe(Context.add(CloudLive, live))
  }),
).pipe(Layer.provide(ConvexBrowserClient.layer))
