import { Effect, Semaphore } from 'effect'
import { subscription } from '#platform/page/index.ts'
import { keepDraft, keepLeftDrafts, keepQueue, type UnsentOwner } from '../commands/unsent.ts'
import type { LeftDrafts, QueuedFollowUp } from '../model/composer-fields.ts'
import { type Place, rememberLeftDrafts, rememberPlace, rememberQueue } from '../model/reload-memory.ts'

/** Keeps what the page needs to go on where it was when it is loaded again. */
export const placeMemory = subscription<never, Place>('vantrel/AppPlace', (_, place) => rememberPlace(place))

export const queueMemory = subscription<never, { queue: readonly QueuedFollowUp[] }>(
  'vantrel/AppQueue',
  (_, { queue }) => rememberQueue(queue),
)

export const leftDraftsMemory = subscription<never, { drafts: LeftDrafts }>('vantrel/AppLeftDrafts', (_, { drafts }) =>
  rememberLeftDrafts(drafts),
)

const storing = Semaphore.makeUnsafe(1)

/** While one state is sealed and stored, the newest waits, and those between are never stored. */
const inTurn = (work: Effect.Effect<void>) => storing.withPermits(1)(Effect.uninterruptible(work))

/** Keep the same for the next start of the program. */
export const unsentDraft = subscription<never, { owner: UnsentOwner; conversationId: string; draft: string }>(
  'vantrel/AppUnsentDraft',
  (_, { owner, conversationId, draft }) => inTurn(keepDraft(owner, conversationId, draft)),
)

export const unsentLeftDrafts = subscription<never, { owner: UnsentOwner; drafts: LeftDrafts }>(
  'vantrel/AppUnsentLeftDrafts',
  (_, { owner, drafts }) => inTurn(keepLeftDrafts(owner, drafts)),
)

export const unsentQueue = subscription<never, { owner: UnsentOwner; queue: readonly QueuedFollowUp[] }>(
  'vantrel/AppUnsentQueue',
  (_, { owner, queue }) => inTurn(keepQueue(owner, queue)),
)
