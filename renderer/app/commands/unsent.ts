import { Effect, Option } from 'effect'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { type OfflineOutbox, Outbox } from '../../cloud/sync/offline-outbox.ts'
import type { LeftDrafts, QueuedFollowUp } from '../model/composer-fields.ts'
import { keptDrafts, keptQueue, type Place, readStoredDrafts, readStoredQueue } from '../model/reload-memory.ts'
import { CloudWriter } from './cloud-writer.ts'

/** What was typed and not sent, kept for the next start of the program. */
export interface Unsent {
  readonly place: Place | null
  readonly queue: readonly QueuedFollowUp[]
  readonly leftDrafts: LeftDrafts
}

/** Of a chat without a prompt. */
const NEW_CHAT = 'new'

export const readUnsent = (accountId: string): Effect.Effect<Unsent> =>
  withOutbox({ place: null, queue: [], leftDrafts: {} }, async (outbox) => {
    const [draft, queue, leftDrafts] = await Promise.all([
      outbox.loadDraft('', accountId),
      outbox.loadQueue(accountId),
      outbox.loadLeftDrafts(accountId),
    ])
    const conversationId = draft && draft.sessionId !== NEW_CHAT ? draft.sessionId : ''
    return {
      place: draft && { conversationId, draft: draft.text, turnId: '' },
      queue: readStoredQueue(queue),
      leftDrafts: readStoredDrafts(leftDrafts),
    }
  })

/** Whose it is. It goes along when the person signs in, or works locally for a while. */
export interface UnsentOwner {
  readonly accountId: string
  /** The last one that the person was in without logging out. */
  readonly lastAccountId: string
}

const ownersOf = ({ accountId, lastAccountId }: UnsentOwner) => new Set([accountId, lastAccountId, ''])

/** Of the shown chat, which is the one that opens at the next start. */
export const keepDraft = (owner: UnsentOwner, conversationId: string, draft: string): Effect.Effect<void> =>
  withOutbox(undefined, async (outbox) => {
    const sessionId = conversationId || NEW_CHAT
    const { accountId } = owner
    for (const id of ownersOf(owner)) {
      const last = await outbox.loadDraft('', id)
      if (last && (id !== accountId || last.sessionId !== sessionId)) await outbox.clearDraft(last.sessionId, id)
    }
    await outbox.saveDraft(sessionId, { text: redactCloudTunnelInvites(draft) }, accountId)
  })

export const keepQueue = (owner: UnsentOwner, queue: readonly QueuedFollowUp[]): Effect.Effect<void> =>
  withOutbox(undefined, async (outbox) => {
    for (const id of ownersOf(owner)) await outbox.saveQueue(id === owner.accountId ? keptQueue(queue) : [], id)
  })

export const keepLeftDrafts = (owner: UnsentOwner, drafts: LeftDrafts): Effect.Effect<void> =>
  withOutbox(undefined, async (outbox) => {
    for (const id of ownersOf(owner)) await outbox.saveLeftDrafts(id === owner.accountId ? keptDrafts(drafts) : {}, id)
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
