/*
 * Checks the composer's pure helpers for names, follow-ups and the voice meter, without drawing
 * anything.
 */
import { expect, test } from 'vitest'
import { queuedTurnSummary } from './queued-runs-bar.tsx'
import { truncateMiddle } from './truncate-middle.ts'
import { voiceBarHeights } from './voice.tsx'

// Of 30 characters the tail gets 8, four for ".pdf" and four before it, the ellipsis one and the
// head 21.
test('long names keep their ends', () => {
  expect(truncateMiddle('quarterly-financial-report-2025-final.pdf', 30)).toBe('quarterly-financial-r…inal.pdf')
  expect(truncateMiddle('short.pdf', 30)).toBe('short.pdf')
})

test('a follow-up without words says what it holds', () => {
  const image = { id: 'i', name: 'a.png', mimeType: 'image/png' as const, data: '' }
  const chip = { id: 'c', kind: 'file' as const, label: 'a' }
  // The text is a space, not empty, so the trimming is tested too.
  const queued = { id: 'q', text: ' ', createdAtMs: 0, updatedAtMs: 0 }
  expect(queuedTurnSummary({ ...queued, attachments: [image, image], contextChips: [chip] })).toBe(
    '(2 images, 1 context chip)',
  )
  expect(queuedTurnSummary(queued)).toBe('(empty follow-up)')
})

// "thinking" ignores the full level and stays at the low heights.
test('the meter moves only while there is something to hear', () => {
  expect(voiceBarHeights({ voiceState: 'listening', voiceLevel: 1 })).toEqual([8, 12, 10, 13])
  expect(voiceBarHeights({ voiceState: 'thinking', voiceLevel: 1 })).toEqual([4, 5, 4, 5])
})
