import { Effect, Option } from 'effect'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { type OfflineOutbox, Outbox } from '../../cloud/sync/offline-outbox.ts'
import type { QueuedFollowUp } from '../model/composer-fields.ts'
import { keptQueue, type Place, readStoredQueue } from '../model/reload-memory.ts'
import { CloudWriter } from './cloud-writer.ts'

/** What was typed and not sent, kept for the next start of the program. */
export interface Unsent {
  readonly place: Place | null
  readonly queue: readonly QueuedFollowUp[]
}

/** Of a chat without a prompt. */
const NEW_CHAT = 'new'

export const readUnsent = (accountId: string): Effect.Effect<Unsent> =>
  withOutbox({ place: null, queue: [] }, async (outbox) => {
    const [draft, queue] = await Promise.all([outbox.loadDraft('', accountId), outbox.loadQueue(accountId)])
    const conversationId = draft && draft.sessionId !== NEW_CHAT ? draft.sessionId : ''
    return { place: draft && { conversationId, draft: draft.text, turnId: '' }, queue: readStoredQueue(queue) }
  })

/** A window has one draft, which goes along when the person opens another chat or signs in. */
export const keepDraft = (accountId: string, conversationId: string, draft: string): Effect.Effect<void> =>
  withOutbox(undefined, async (outbox) => {
    const sessionId = conversationId || NEW_CHAT
    for (const owner of new Set([accountId, ''])) {
      const last = await outbox.loadDraft('', owner)
      if (last && (owner !== accountId || last.sessionId !== sessionId)) await outbox.clearDraft(last.sessionId, owner)
    }
    await outbox.saveDraft(sessionId, { text: redactCloudTunnelInvites(draft) }, accountId)
  })

export const keepQueue = (accountId: string, queue: readonly QueuedFollowUp[]): Effect.Effect<void> =>
  withOutbox(undefined, async (outbox) => {
    // It goes along like the draft.
    if (accountId) await outbox.saveQueue([], '')
    await outbox.saveQueue(keptQueue(queue), accountId)
  })

/** Of several windows only one keeps what is unsent there: it comes back in the first that opens. */
const withOutbox = <Result>(otherwise: Result, work: (outbox: OfflineOutbox) => Promise<Result>) =>
  Effect.gen(function* () {
    const outbox = yield* Effect.serviceOption(Outbox)
    const writer = yield* Effect.serviceOption(CloudWriter)
    if (Option.isNone(outbox) || Option.isNone(writer)) return otherwise
    yield* Effect.promise(() => writer.value.wasAlone)
    if (!writer.value.isThisWindow()) return otherwise
    return yield* Effect.promise(() => work(outbox.value))
  })
