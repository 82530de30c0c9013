import { Option, Schema } from 'effect'
import { ContextChip, FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import type { LeftDrafts, QueuedFollowUp } from './composer-fields.ts'

/**
 * What a page still knows when it is loaded again, by the person or after a crash: where they were, and what they had
 * typed and not sent. It lasts as long as the window is open; for the next start of the program, `unsent.ts` keeps what
 * wasn't sent. Invites to other computers aren't kept.
 */

/** `conversationId` is empty in a new chat, `turnId` unless a turn runs that the person has begun in this window. */
const Place = Schema.Struct({ conversationId: Schema.String, turnId: Schema.String, draft: Schema.String })
export interface Place extends Schema.Schema.Type<typeof Place> {}

const PLACE_KEY = 'vx.page.place.v1'

export const readPlace = (): Place | null => read(PLACE_KEY, Place)

export const rememberPlace = (place: Place): void =>
  write(PLACE_KEY, { ...place, draft: redactCloudTunnelInvites(place.draft) })

const optionalList = <Item extends Schema.Top>(item: Item) => Schema.optional(Schema.Array(item))
const Queue = Schema.Array(
  Schema.Struct({
    id: Schema.String,
    conversationId: Schema.String,
    text: Schema.String,
    attachments: optionalList(ImageAttachment),
    fileAttachments: optionalList(FileAttachment),
    chips: optionalList(ContextChip),
    createdAtMs: Schema.Number,
  }),
)

const QUEUE_KEY = 'vx.page.queue.v1'

export const readQueue = (): readonly QueuedFollowUp[] => read(QUEUE_KEY, Queue) ?? []

export const rememberQueue = (queue: readonly QueuedFollowUp[]): void => write(QUEUE_KEY, keptQueue(queue))

/** What may be kept of it. */
export const keptQueue = (queue: readonly QueuedFollowUp[]): readonly QueuedFollowUp[] =>
  queue.filter(({ text }) => redactCloudTunnelInvites(text) === text)

/** Empty when it can't be read. */
export const readStoredQueue = (stored: unknown): readonly QueuedFollowUp[] =>
  Option.getOrElse(Schema.decodeUnknownOption(Queue)(stored), () => [])

const StoredDrafts = Schema.Record(Schema.String, Schema.String)
const DRAFTS_KEY = 'vx.page.drafts.v1'

export const readLeftDrafts = (): LeftDrafts => read(DRAFTS_KEY, StoredDrafts) ?? {}

export const rememberLeftDrafts = (drafts: LeftDrafts): void => write(DRAFTS_KEY, keptDrafts(drafts))

export const keptDrafts = (drafts: LeftDrafts): LeftDrafts =>
  Object.fromEntries(Object.entries(drafts).map(([id, text]) => [id, redactCloudTunnelInvites(text)]))

export const readStoredDrafts = (stored: unknown): LeftDrafts =>
  Option.getOrElse(Schema.decodeUnknownOption(StoredDrafts)(stored), () => ({}))

function read<Value>(key: string, schema: Schema.Codec<Value, unknown>): Value | null {
  try {
    return Option.getOrNull(Schema.decodeUnknownOption(Schema.fromJsonString(schema))(sessionStorage.getItem(key)))
  } catch {
    return null
  }
}

function write(key: string, value: object): void {
  try {
    // What was there is old, also when there is no room for the new one.
    sessionStorage.removeItem(key)
    sessionStorage.setItem(key, JSON.stringify(value))
  } catch {
    // It is only lost when the page is loaded again.
  }
}
