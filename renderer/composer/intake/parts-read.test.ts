/*
 * Checks which share of every file `findPartsRead` reports: `all`, `beginning` or `nothing`, in
 * the order of the files. The cases vary the length of the texts, whether PDFs are read directly,
 * and the size of the model.
 */
import { expect, test } from 'vitest'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { findPartsRead } from './parts-read.ts'

const document = (told: Partial<FileAttachment>): FileAttachment => ({
  id: 'd',
  name: 'a',
  mimeType: '',
  sizeBytes: 9,
  category: 'pdf',
  status: 'ready',
  ...told,
})
/**
 * The category stays `pdf` here; what sets these apart from `pdf()` is that they carry their text
 * and not just its length.
 */
const text = (length: number) => document({ extractedText: 'x'.repeat(length) })
const pdf = (extractedChars: number, told = {}) => document({ extractedChars, ...told })

// Room is given out in order: after the second PDF of 30,000 is cut, even 9 characters get
// nothing. Texts and PDFs don't share it, as 48,000 of each are read whole side by side.
test.each([
  // A scan has no text, and costs the others no room.
  ['PDFs', [pdf(0), pdf(30_000), pdf(30_000), pdf(9)], 'all all beginning nothing'],
  ['texts and PDFs', [text(48_000), pdf(48_000), text(1), pdf(1)], 'all all nothing nothing'],
  ['what the host reads only in part', [pdf(9, { truncated: true }), document({})], 'beginning all'],
])('the chips tell what is read of %s', (_, files, parts) => {
  expect(findPartsRead(files).join(' ')).toBe(parts)
})

test('a small model reads only the beginning of what is long, and the rest whole', () => {
  // These are 4800 characters but about 4200 tokens, while the report has four characters to a
  // token. At 8192 they are cut although the text before them, just 800 characters shorter, is
  // whole.
  const figures = document({ extractedText: '12,5; '.repeat(800) }) // each five tokens and a quarter
  const report = pdf(40_000, { extractedTokens: 10_000 })
  const files = [text(4000), figures, report]
  expect(findPartsRead(files)).toEqual(['all', 'all', 'all'])
  expect(findPartsRead(files, false, 32_768)).toEqual(['all', 'all', 'all'])
  expect(findPartsRead(files, false, 16_384)).toEqual(['all', 'all', 'beginning'])
  expect(findPartsRead(files, false, 8192)).toEqual(['all', 'beginning', 'beginning'])
})

test('whoever reads PDFs itself gets two of them whole, unless they are large', () => {
  // The first has 8 MiB and takes neither of the two places, so the next two are whole.
  // `truncated` doesn't matter here, unlike where the host reads the PDF.
  const files = [pdf(60_000, { sizeBytes: 2 ** 23 }), pdf(60_000, { truncated: true }), pdf(60_000), pdf(60_000)]
  expect(findPartsRead(files, true)).toEqual(['beginning', 'all', 'all', 'nothing'])
  expect(findPartsRead([pdf(0, { error: 'It has a password.' })], true)).toEqual(['nothing'])
})
