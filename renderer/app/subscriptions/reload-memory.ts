import { Effect } from 'effect'
import { subscription } from '#platform/page/index.ts'
import { keepDraft, keepQueue } from '../commands/unsent.ts'
import type { QueuedFollowUp } from '../model/composer-fields.ts'
import { type Place, rememberPlace, rememberQueue } from '../model/reload-memory.ts'

/** Keeps what the page needs to go on where it was when it is loaded again. */
export const placeMemory = subscription<never, Place>('vantrel/AppPlace', (_, place) => rememberPlace(place))

export const queueMemory = subscription<never, { queue: readonly QueuedFollowUp[] }>(
  'vantrel/AppQueue',
  (_, { queue }) => rememberQueue(queue),
)

/** Sealing and storing each letter would be too much. */
const TYPING_PAUSE_MS = 200

/** Keep the same for the next start of the program. */
export const unsentDraft = subscription<never, { accountId: string; conversationId: string; draft: string }>(
  'vantrel/AppUnsentDraft',
  (_, { accountId, conversationId, draft }) =>
    Effect.delay(keepDraft(accountId, conversationId, draft), TYPING_PAUSE_MS),
)

export const unsentQueue = subscription<never, { accountId: string; queue: readonly QueuedFollowUp[] }>(
  'vantrel/AppUnsentQueue',
  (_, { accountId, queue }) => keepQueue(accountId, queue),
)
