/*
 * Takes two transcripts through saving, listing, searching, marking, replacing and deleting, once
 * with a key and once without, because the store searches differently in the two cases. The steps
 * build on each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { LocalTranscriptsStore } from './local-transcripts-store.ts'

const said = { source: 'meeting', modelTier: 'on-device', text: 'We drink Tea.' } as const
const segments = [{ startMs: 0, endMs: 900, text: 'And coffee.', speaker: 'Ann' }]

test.each([
  ['sealed', Buffer.alloc(32, 7), 1],
  ['open', undefined, 0], // segments aren't searched
])('%s transcripts are listed and found', (_, key, foundInSegments) => {
  const store = new LocalTranscriptsStore(':memory:', key)
  // Blank language, negative duration and fractional time show the clean-up on saving. A creation
  // time of 1 also makes this one older than the second, which gets the current time.
  const first = store.saveTranscript({ ...said, language: ' ', durationMs: -5, createdMs: 1.9, segments })
  expect(first).toMatchObject({ language: 'auto', durationMs: 0, createdMs: 1, syncState: 'local_only' })
  expect(store.getTranscript(first.transcriptId)).toEqual(first)
  const second = store.saveTranscript({ ...said, text: 'Milk.', syncState: 'pending_sync' })

  const ids = (found: readonly { transcriptId: string }[]) => found.map(({ transcriptId }) => transcriptId)
  expect(ids(store.listTranscripts())).toEqual([second.transcriptId, first.transcriptId])
  // A limit of 0 is raised to 1, which leaves the newest.
  expect(ids(store.listTranscripts({ limit: 0 }))).toEqual([second.transcriptId])
  expect(ids(store.listTranscripts({ syncState: 'local_only' }))).toEqual([first.transcriptId])
  expect(ids(store.searchTranscripts(' TEA '))).toEqual([first.transcriptId])
  expect(store.searchTranscripts('coffee')).toHaveLength(foundInSegments)

  expect(store.markSyncState(first.transcriptId, 'synced')).toMatchObject({ syncState: 'synced' })
  expect(store.markSyncState('none', 'synced')).toBeNull()
  // Saving under a known id replaces the whole row: segments left out here become an empty list.
  store.saveTranscript({ ...said, transcriptId: first.transcriptId, text: 'New.' })
  expect(store.getTranscript(first.transcriptId)).toMatchObject({ text: 'New.', segments: [] })
  expect([1, 2].map(() => store.deleteTranscript(first.transcriptId))).toEqual([true, false])
  store.close()
})
