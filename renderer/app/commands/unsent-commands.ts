import { Effect, Layer } from 'effect'
import { StoreUnsent, TakeFollowUps } from '../model/commands/unsent.ts'
import { AppMsg } from '../model/messages.ts'
import { loadFromCloud, loadKnown, takeUpWrites } from './conversations.ts'
import { withUnsent } from './unsent.ts'

/** A window that is closed as its turn ends lets go of what it has a moment later. */
const PAUSE_MS = 1000

export const unsentCommands = Layer.mergeAll(
  StoreUnsent.layer((unsent) => withUnsent(undefined, (store) => store.put(unsent))),
  TakeFollowUps.layer(
    Effect.fnUntraced(function* ({ accountId, owners, conversationId }) {
      yield* Effect.sleep(PAUSE_MS)
      const followUps = yield* withUnsent([], (store) => store.takeFollowUps(owners, conversationId))
      if (followUps.length === 0) return null
      // Of the reply that ran in the closed window the cloud has no more than the beginning.
      if (accountId) yield* takeUpWrites(accountId)
      const loaded = yield* accountId ? loadFromCloud(conversationId, accountId) : loadKnown(conversationId, 0)
      const { messages = [], earlier = '', lastEventSeq = 0 } = loaded ?? {}
      const thread = { conversationId, messages, earlier, lastSyncedSeq: lastEventSeq }
      return AppMsg.FoundFollowUps({ accountId, followUps, thread })
    }),
  ),
)
