import { subscription } from '#platform/page/index.ts'
import type { QueuedFollowUp } from '../model/composer-fields.ts'
import { type Place, rememberPlace, rememberQueue } from '../model/reload-memory.ts'

/** Keeps what the page needs to go on where it was when it is loaded again. */
export const placeMemory = subscription<never, Place>('vantrel/AppPlace', (_, place) => rememberPlace(place))

export const queueMemory = subscription<never, { queue: readonly QueuedFollowUp[] }>(
  'vantrel/AppQueue',
  (_, { queue }) => rememberQueue(queue),
)
