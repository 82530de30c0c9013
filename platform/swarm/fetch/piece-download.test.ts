/*
 * Checks that a quick source may join a span that already has as many slow racers as are normally
 * let in. The quick one delivers the first span, then claims to have nothing while three slow ones
 * take the second.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { Pace } from '../pace.ts'
import { PieceDownload, type PieceSource } from './piece-download.ts'

/**
 * As large as a span, so each piece is handed out by itself.
 */
const PIECE_BYTES = 1_048_576
const pieces = [0, 1].map((index) => {
  const start = index * PIECE_BYTES
  return { index, bytes: PIECE_BYTES, before: 0, start, end: start + PIECE_BYTES }
})

test('where slow peers are busy with everything, a quick one still helps', async () => {
  const asked: string[] = []
  let isQuickOneThere = true
  const source = (name: string, ms: number, has = () => true): PieceSource => ({
    kind: 'swarm',
    has,
    received: () => 0,
    async fetch(wanted, signal) {
      asked.push(name)
      await sleep(ms, undefined, { signal })
      isQuickOneThere = false
      return wanted.map(({ bytes }) => Buffer.alloc(bytes))
    },
  })
  let length = 0
  const append = async (bytes: Buffer) => {
    length += bytes.length
  }
  const download = new PieceDownload(pieces, append, new Pace())
  const { signal } = new AbortController()
  const quick = download.work(
    source('quick', 1, () => isQuickOneThere),
    signal,
  )
  await vi.waitFor(() => expect(length).toBe(PIECE_BYTES))
  const slow = ['a', 'b', 'c'].map((name) => download.work(source(name, 600_000), signal))
  // One call by the quick source and three by slow ones, which join over a second apart, hence the
  // long wait.
  await vi.waitFor(() => expect(asked).toHaveLength(4), 20_000)
  isQuickOneThere = true
  await Promise.all([quick, ...slow])
  expect(length).toBe(2 * PIECE_BYTES)
})
