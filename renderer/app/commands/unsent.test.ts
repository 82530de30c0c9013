/*
 * Plays several windows of one program by opening several `UnsentRecords` over one `LocalCache`.
 * The tests steer them through the first argument of `keep`: the same value again means that
 * missing records were deleted, while a new value lets them go and leaves them stored. Another
 * window, or the same one, can then claim them with `take`, `takeFollowUps` or `lastChat`.
 */
import { expect, test, vi } from 'vitest'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { LocalCache } from '../../cloud/sync/local-cache.ts'
import type { Unsent } from '../model/unsent.ts'
import { type Found, UnsentRecords } from './unsent.ts'

const draft = (conversationId: string, text: string, more: Partial<Unsent> = {}): Unsent => ({
  id: crypto.randomUUID(),
  accountId: 'ada',
  conversationId,
  state: 'draft',
  text,
  createdAtMs: 1,
  ...more,
})
const image = { id: 'i', name: 'a.png', mimeType: 'image/png' as const, data: 'AAAA' }

/** A window at the store that all share. */
function open(cache: LocalCache) {
  const records = new UnsentRecords(cache)
  // Gathers what both calls of `tell` bring. A draft that the page doesn't know yet comes first
  // with its text, then again with its files and an empty text, so one record can appear twice in
  // the result.
  const take = async (conversationId: string, owners = ['ada', '']) => {
    const told: Found[] = []
    await records.take(owners, conversationId, (found) => told.push(found), new AbortController().signal)
    return told.flatMap(({ unsent }) => unsent)
  }
  // An empty text becomes an empty list, which `flatMap` drops. That leaves out the second telling
  // of a draft.
  const textsOf = async (conversationId: string, owners?: string[]) =>
    (await take(conversationId, owners)).flatMap(({ text }) => text || [])
  return { records, take, textsOf }
}

test('the draft of a new chat goes along into another folder', async () => {
  const { records, take } = open(new LocalCache())
  const words = draft('', 'Tidy up', { cwd: '/api' })
  for (const cwd of ['/api', '/shop']) await records.keep('1', [{ ...words, cwd }])
  // The new chat value frees the record without deleting it. With '1' the empty list would have
  // removed the draft from the store.
  await records.keep('2', [])
  expect((await take(''))[0]).toMatchObject({ text: 'Tidy up', cwd: '/shop' })
})

test('what was written in a chat is with one window at a time, and with the next once that has left it', async () => {
  const cache = new LocalCache()
  const [one, two] = [open(cache), open(cache)]
  await one.records.keep('1', [draft('a', 'Half', { attachments: [image] })])
  expect(await two.textsOf('a')).toEqual([])
  await two.records.keep('1', [draft('a', 'a thought')])
  // Moving on to '2' gives up the lock on 'Half' but keeps the record. Once the other window has
  // left too, both drafts can be claimed and joined into one.
  await one.records.keep('2', [draft('b', 'Other')])
  await two.records.keep('2', [])
  const found = await one.take('a')
  // The text comes first.
  expect(found).toMatchObject([{ text: 'Half\n\na thought' }, { text: '', attachments: [image] }])
  expect(await two.textsOf('a')).toEqual([])
  const id = found[0]!.id
  // Writing under the id that was found changes the joined record instead of adding one. The next
  // call has the same chat value without that record, which deletes it, so the other window finds
  // nothing in 'a' afterwards.
  await one.records.keep('3', [draft('a', 'Whole', { id })])
  await one.records.keep('3', [])
  await one.records.keep('4', [])
  expect(await two.take('a')).toEqual([])
  expect(await two.textsOf('b')).toEqual(['Other'])
})

test('a window that is about to show something doesn’t lose it', async () => {
  const cache = new LocalCache()
  const [before, after] = [open(cache), open(cache)]
  await before.records.keep('1', [draft('a', 'Half', { attachments: [image] })])
  await before.records.keep('2', [])
  // Sets the chat to '1' before anything is taken. Otherwise the next `keep` would count as a
  // change of chat, which never deletes, and the test would not reach the case it is for.
  await after.records.keep('1', [])
  const [found] = await after.take('a')
  // The found draft is missing from this list, but the page hasn't written it back yet, so it is
  // not shown and must not count as deleted.
  await after.records.keep('1', [draft('a', 'typed')])
  await after.records.keep('2', [])
  expect((await before.take('a')).map(({ text }) => text)).toEqual(['Half\n\ntyped', ''])
  expect(found?.text).toBe('Half')
})

test('a file is stored once, whatever is found out of it later', async () => {
  const cache = new LocalCache()
  const change = vi.spyOn(cache, 'change')
  const { records } = open(cache)
  const pdf = { id: 'f', name: 'a.pdf', mimeType: 'application/pdf', sizeBytes: 6e6, category: 'pdf', status: 'ready' }
  const written = draft('a', 'Sum up', { fileAttachments: [pdf as FileAttachment] })
  await records.keep('1', [written])
  const measured = { ...(pdf as FileAttachment), pageCount: 12 }
  await records.keep('1', [{ ...written, text: 'Sum up this', fileAttachments: [measured] }])
  await records.keep('1', [{ ...written, text: 'Sum up this', fileAttachments: [measured, { ...measured, id: 'g' }] }])
  // Gives one list of kinds for each call of `change`. The note of the last chat is left out,
  // since it can be stored along with a text. The page count alone stores no files again, but a
  // second file does.
  const stored = change.mock.calls.map(([come]) => come.flatMap(({ kind }) => (kind === 'lastChat' ? [] : kind)))
  expect(stored).toEqual([['unsent', 'unsentFiles'], ['unsent'], ['unsentFiles']])
})

test('words go along into an account, and the next person finds none of them', async () => {
  const { records, textsOf } = open(new LocalCache())
  const words = draft('', 'Mend the roof')
  // The id stays the same while the account changes, so the record moves: it is removed from its
  // old place and stored whole in the new one. That is why bob, who also looks among the records
  // of nobody, finds nothing.
  for (const accountId of ['', 'ada']) await records.keep('1', [{ ...words, accountId }])
  await records.keep('2', [])
  // The empty string is the new chat, which differs from an empty list, where nothing is left to
  // go back to.
  expect(await records.lastChat('ada')).toEqual([''])
  expect(await textsOf('', ['bob', ''])).toEqual([])
  expect(await textsOf('', ['ada', ''])).toEqual(['Mend the roof'])
})

test('the next start begins where something was written last, also with a prompt that may not have arrived', async () => {
  const cache = new LocalCache()
  const lastOf = async (unsent: readonly Unsent[]) => {
    const { records } = open(cache)
    await records.keep('1', unsent)
    // Lets the record go first, because `lastChat` gives an empty list while another window holds
    // it.
    await records.keep('2', [])
    return open(cache).records.lastChat('ada')
  }
  expect(await lastOf([draft('a', 'Half')])).toEqual(['a'])
  // A sent prompt that begins a chat names that chat first and the new chat second, for the case
  // that 'b' isn't there.
  expect(await lastOf([draft('', 'Begin', { state: 'sent', begins: 'b' })])).toEqual(['b', ''])
  const { records } = open(cache)
  await records.keep('1', [draft('c', 'Half')])
  await records.lastChat('')
  await records.keep('1', [])
  expect(await records.lastChat('ada')).toEqual([])
})

test('follow-ups of a closed window go to one of the others', async () => {
  const cache = new LocalCache()
  const closed = open(cache)
  await closed.records.keep('1', [draft('a', 'Then this', { state: 'waiting' }), draft('a', 'Half')])
  const [one, two] = [open(cache).records, open(cache).records]
  expect(await one.takeFollowUps(['ada'], 'a')).toEqual([])
  await closed.records.keep('2', [])
  // Both windows ask at the same time and may both read the record, but one lock decides. The
  // flattened result must hold a single entry; the draft 'Half' is not wanted here and stays where
  // it is.
  const found = await Promise.all([one, two].map((records) => records.takeFollowUps(['ada'], 'a')))
  expect(found.flat()).toMatchObject([{ text: 'Then this' }])
})

test('what older programs have kept is there', async () => {
  const cache = new LocalCache()
  const queue = [{ id: 'q', conversationId: 'a', text: 'Then this', createdAtMs: 1 }]
  await cache.set('ada', 'draft', { sessionId: 'new', text: 'Could you', attachments: [], updatedAtMs: 1 }, 'new')
  await cache.set('ada', 'leftDrafts', { a: 'Half' })
  await cache.set('ada', 'promptStash', queue)
  const { records, textsOf } = open(cache)
  // This first question already brings the older records of 'ada' into the present form. The draft
  // stored under 'new' is found in the chat with the empty id from then on, and its old entry is
  // gone by the last check.
  expect(await records.lastChat('ada')).toEqual([''])
  expect(await textsOf('')).toEqual(['Could you'])
  expect(await textsOf('a')).toEqual(['Half', 'Then this'])
  expect(await cache.list('ada', 'draft')).toEqual([])
})
