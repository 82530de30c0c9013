import { expect, test } from 'vitest'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { findPartsRead } from './above-area.tsx'
import { queuedTurnSummary } from './queued-runs-bar.tsx'
import { truncateMiddle } from './truncate-middle.ts'
import { voiceBarHeights } from './voice.tsx'

test('long names keep their ends', () => {
  expect(truncateMiddle('quarterly-financial-report-2025-final.pdf', 30)).toBe('quarterly-financial-r…inal.pdf')
  expect(truncateMiddle('short.pdf', 30)).toBe('short.pdf')
})

const document = (told: Partial<FileAttachment>): FileAttachment => ({
  id: 'd',
  name: 'a',
  mimeType: '',
  sizeBytes: 9,
  category: 'pdf',
  status: 'ready',
  ...told,
})
const text = (length: number) => document({ extractedText: 'x'.repeat(length) })
const pdf = (extractedChars: number, told = {}) => document({ extractedChars, ...told })

test.each([
  // A scan has no text, and costs the others no room.
  ['PDFs', [pdf(0), pdf(30_000), pdf(30_000), pdf(9)], 'all all beginning nothing'],
  ['texts and PDFs', [text(48_000), pdf(48_000), text(1), pdf(1)], 'all all nothing nothing'],
  ['what the host reads only in part', [pdf(9, { truncated: true }), document({})], 'beginning all'],
])('the chips tell what is read of %s', (_, files, parts) => {
  expect(findPartsRead(files).join(' ')).toBe(parts)
})

test('whoever reads PDFs itself gets two of them whole, unless they are large', () => {
  const files = [pdf(60_000, { sizeBytes: 2 ** 23 }), pdf(60_000, { truncated: true }), pdf(60_000), pdf(60_000)]
  expect(findPartsRead(files, true)).toEqual(['beginning', 'all', 'all', 'nothing'])
  expect(findPartsRead([pdf(0, { error: 'It has a password.' })], true)).toEqual(['nothing'])
})

test('a follow-up without words says what it holds', () => {
  const image = { id: 'i', name: 'a.png', mimeType: 'image/png' as const, data: '' }
  const chip = { id: 'c', kind: 'file' as const, label: 'a' }
  const queued = { id: 'q', text: ' ', createdAtMs: 0, updatedAtMs: 0 }
  expect(queuedTurnSummary({ ...queued, attachments: [image, image], contextChips: [chip] })).toBe(
    '(2 images, 1 context chip)',
  )
  expect(queuedTurnSummary(queued)).toBe('(empty follow-up)')
})

test('the meter moves only while there is something to hear', () => {
  expect(voiceBarHeights({ voiceState: 'listening', voiceLevel: 1 })).toEqual([8, 12, 10, 13])
  expect(voiceBarHeights({ voiceState: 'thinking', voiceLevel: 1 })).toEqual([4, 5, 4, 5])
})
