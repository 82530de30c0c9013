import { listOf } from '#shared/json/fields.ts'
import { number, recordReader, text } from '#shared/json/readers.ts'

/** Where a message waits: for the running turn, or for the time after it. */
export type Lane = 'up_now' | 'up_next'

interface WaitingItem {
  item_id: string
  text: string
}

/** What waits for a session in the cloud, also from other devices. A change names the revision that it was made on. */
export interface WaitingSnapshot {
  readonly revision: number
  readonly lanes: Readonly<Record<Lane, readonly WaitingItem[]>>
}

export const emptyQueue: WaitingSnapshot = { revision: 0, lanes: { up_now: [], up_next: [] } }

export const readWaitingSnapshot = (told: {
  readonly waiting_revision?: unknown
  readonly up_now?: unknown
  readonly up_next?: unknown
}): WaitingSnapshot => ({
  revision: number()(told.waiting_revision),
  lanes: { up_now: listOf(told.up_now, readItem), up_next: listOf(told.up_next, readItem) },
})

function readItem(value: unknown): WaitingItem | null {
  const item = readItemFields(value)
  return item.item_id ? item : null
}

const readItemFields = recordReader<WaitingItem>({ item_id: text(), text: text() })
