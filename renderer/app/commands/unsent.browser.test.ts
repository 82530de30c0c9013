/*
 * Checks what one page leaves for the next when its last changes never reach the browser's store.
 * The first page has a change to the cache that stays pending, so its later writes queue up behind
 * it and `leave` must hand them over by another way. A second `UnsentRecords` over a fresh
 * `LocalCache` then looks through the three chats.
 */
import { expect, test, vi } from 'vitest'
import { LocalCache } from '../../cloud/sync/local-cache.ts'
import type { Unsent } from '../model/unsent.ts'
import { UnsentRecords } from './unsent.ts'

const draft = (conversationId: string, text: string): Unsent => ({
  id: crypto.randomUUID(),
  accountId: 'ada',
  conversationId,
  state: 'draft',
  text,
  createdAtMs: 1,
})

test('a page that ends leaves its last words to the next one, but no prompt that was just sent', async () => {
  const cache = new LocalCache()
  const ending = new UnsentRecords(cache)
  const [typed, sent] = [draft('a', 'Half'), draft('b', 'Send this')]
  await ending.keep('1', [typed, sent])
  // The page has its key.
  await navigator.locks.request('vantrel/last-words-key', () => {})
  await import('../../e2ee/primitives/ciphers.ts')
  await new Promise((resolve) => setTimeout(resolve))

  // From here on the browser stores nothing more of it, and its locks end.
  vi.spyOn(cache, 'change').mockReturnValue(new Promise(() => {}))
  // This change hangs in the store and blocks the turn of the `keep` below, whose state `leave`
  // therefore has to work out itself. The record missing from that state counts as deleted,
  // because the chat is still '1'.
  void ending.put(draft('c', 'Read for another chat'))
  void ending.keep('1', [{ ...typed, text: 'Half a thought' }])
  ending.leave()
  expect(JSON.stringify(localStorage)).not.toContain('thought')
  // A lock that is still held would make the next page pass over these two records.
  for (const { id } of [typed, sent]) await navigator.locks.request(`vantrel/unsent:${id}`, { steal: true }, () => {})

  const next = new UnsentRecords(new LocalCache())
  const found: string[] = []
  for (const chat of ['a', 'b', 'c']) {
    const tell = ({ unsent }: { unsent: readonly Unsent[] }) => void found.push(...unsent.map(({ text }) => text))
    await next.take(['ada'], chat, tell, new AbortController().signal)
  }
  // A draft is told twice, the second time with empty text, so the empty ones are dropped here.
  expect(found.filter(Boolean)).toEqual(['Half a thought', 'Read for another chat'])
})
