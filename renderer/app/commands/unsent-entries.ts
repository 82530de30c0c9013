import { Schema } from 'effect'
import { same } from '#platform/page/same.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { NOBODY } from '../../cloud/sync/local-cache.ts'
import type { Unsent } from '../model/unsent.ts'

const Place = Schema.Struct({
  accountId: Schema.String,
  kind: Schema.Literals(['unsent', 'unsentFiles', 'lastChat']),
  id: Schema.optional(Schema.String),
})

/**
 * How what is unsent lies in the browser's store. Files have a record of their own beside that of the text, which changes with
 * each letter.
 */
const Entry = Schema.Struct({ ...Place.fields, value: Schema.Unknown })
export interface Entry extends Schema.Schema.Type<typeof Entry> {}

/** What comes into the store, and what goes. */
export const EntriesChange = Schema.Struct({
  come: Schema.Array(Entry),
  gone: Schema.Array(Place),
  /** All is sent. This goes, too, unless another window has written somewhere since. */
  lastChat: Schema.optional(Entry),
})
export interface EntriesChange extends Schema.Schema.Type<typeof EntriesChange> {}

export const entriesOf = (unsent: Unsent): readonly Entry[] => [textEntry(unsent), filesEntry(unsent)]

export const placesOf = (unsent: Unsent): EntriesChange['gone'] => [
  { ...placeOf(unsent), kind: 'unsent' },
  { ...placeOf(unsent), kind: 'unsentFiles' },
]

export function textEntry({ attachments: _, fileAttachments: __, editing: ___, ...text }: Unsent): Entry {
  return { ...placeOf(text), kind: 'unsent', value: text }
}

export function filesEntry(unsent: Unsent): Entry {
  const { attachments, fileAttachments, editing } = unsent
  return { ...placeOf(unsent), kind: 'unsentFiles', value: { attachments, fileAttachments, editing } }
}

/** Says in which chats to look for it. The one that it begins may not be there. */
export const lastChatEntry = ({ accountId, begins, conversationId, id }: Unsent): Entry => ({
  accountId: accountId || NOBODY,
  kind: 'lastChat',
  value: { id, chats: begins ? [begins, ''] : [conversationId] },
})

const placeOf = ({ accountId, conversationId, id }: Unsent) => ({
  accountId: accountId || NOBODY,
  id: chatKey(conversationId) + id,
})

/** So the ids of a conversation's entries begin. */
export const chatKey = (conversationId: string) => `${encodeURIComponent(conversationId)}:`

/** Invites to other computers aren't kept. A follow-up that lacks one would do something else than it says. */
export function toKeep(unsent: Unsent): readonly Unsent[] {
  const text = redactCloudTunnelInvites(unsent.text)
  if (text === unsent.text) return [unsent]
  return unsent.state === 'waiting' ? [] : [{ ...unsent, text }]
}

export const isSamePlace = (a: Unsent, b: Unsent) =>
  a.accountId === b.accountId && a.conversationId === b.conversationId && a.id === b.id

export const hasSameText = (a: Unsent, b: Unsent) =>
  a.text === b.text && a.state === b.state && a.begins === b.begins && a.cwd === b.cwd && same(a.chips, b.chips)

/**
 * Files are never changed, only replaced. What is found out of one later, such as how many pages it has, is looked up again: it
 * isn't worth storing megabytes anew while somebody types.
 */
export const hasSameFiles = (a: Unsent, b: Unsent) =>
  same(idsOf(a.attachments), idsOf(b.attachments)) &&
  same(idsOf(a.fileAttachments), idsOf(b.fileAttachments)) &&
  a.editing === b.editing

const idsOf = (files: readonly { readonly id: string }[] = []) => files.map(({ id }) => id)
