import { Effect } from 'effect'
import { subscription } from '#platform/page/index.ts'
import { type Found, withUnsent } from '../commands/unsent.ts'
import { type Place, rememberPlace } from '../model/place.ts'
import type { Unsent } from '../model/unsent.ts'

/** Keeps what the page needs to go on where it was when it is loaded again. */
export const placeMemory = subscription<never, Place>('vantrel/AppPlace', (_, place) => rememberPlace(place))

/** `chat` is another one when another conversation is shown, or another person is there. */
export const unsentKept = subscription<never, { chat: string; unsent: readonly Unsent[] }>(
  'vantrel/AppUnsentKept',
  (_, { chat, unsent }) => withUnsent(undefined, (store) => store.keep(chat, unsent)),
)

/** Comes after `unsentKept`: a conversation has to be let go before it is taken again. */
export const unsentWanted = subscription<Found, { chat: string; owners: readonly string[]; conversationId: string }>(
  'vantrel/AppUnsentWanted',
  (emit, { owners, conversationId }) => {
    const take = withUnsent(false, async (store, signal) => {
      await store.take(owners, conversationId, emit, signal)
      return true
    })
    return Effect.map(take, (hasStore) => hasStore || emit({ unsent: [], isAll: true }))
  },
)
