/*
 * Stores and reads the figures of replies through `localStorage`, and checks that a reply's words
 * lead to them without being readable there. The store is emptied before each test, since the
 * tests share one key.
 */
import { beforeEach, expect, test } from 'vitest'
import { readMessageStats, rememberMessageStats } from './message-stats.ts'

const key = 'vx.bare.msgStats.v1'
const stats = { model: 'm', ttftMs: 350, decodeMs: 2000, outputTokens: 241, tokPerSec: 120.5 }

beforeEach(() => localStorage.clear())

test('the figures of a reply are found again by its first words', () => {
  rememberMessageStats(' c1 ', ' Hello world\n', stats)
  expect(localStorage.getItem(key)).not.toContain('Hello')
  expect(readMessageStats('c1', 'Hello world')).toEqual(stats)
  expect([readMessageStats('c2', 'Hello world'), readMessageStats('c1', ' ')]).toEqual([null, null])
})

test('words that an older program has stored go with the next reply, their figures stay', () => {
  // The old key splits at its number into `c1`, `9` and `Hello | x`, so a bar within the words is
  // kept. Reading hashes them in memory; the next write puts the hash into the store.
  localStorage.setItem(key, JSON.stringify({ 'c1|9|Hello | x': stats }))
  expect(readMessageStats('c1', 'Hello | x')).toEqual(stats)
  rememberMessageStats('c1', 'Bye', stats)
  expect(localStorage.getItem(key)).not.toContain('Hello')
  expect(readMessageStats('c1', 'Hello | x')).toEqual(stats)
})

test('only the newest replies are kept, and a broken store is replaced', () => {
  localStorage.setItem(key, '{"a":')
  // These are 201 replies for 200 places, so `Reply 0` falls out.
  for (let reply = 0; reply <= 200; reply++) rememberMessageStats('c1', `Reply ${reply}`, stats)
  expect(readMessageStats('c1', 'Reply 0')).toBeNull()
  expect([1, 200].map((reply) => readMessageStats('c1', `Reply ${reply}`))).toEqual([stats, stats])
  localStorage.setItem(key, '["c1"]')
  expect(readMessageStats('c1', 'Reply 1')).toBeNull()
})
