/*
 * Builds small PDFs in memory, sends them through readPrompt and readDocuments as a page's message
 * would go, and compares the names and inText marks of what goes along. The PDFs are scans without
 * text, a letter with text and the same letter with a producer entry.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { inspectPdfBuffer } from '../../tools/pdf/inspect-pdf-buffer.ts'
import { pdf } from '../../tools/pdf/pdf.fixture.ts'
import { AttachedPdfs } from './attached-pdfs.ts'
import { readDocuments } from './read-documents.ts'
import { readPrompt } from './read-prompt.ts'

afterEach(() => vi.unstubAllEnvs())

/**
 * One inline image and no text, so that a page of it counts as scanned.
 */
const picture = 'q 99 0 0 99 0 0 cm BI /W 1 /H 1 /CS /G /BPC 8 ID a EI Q'
const scan = (pages: number) => pdf(Array.from({ length: pages }, () => picture))
const words = `BT /F1 12 Tf 72 700 Td ${'(Dear Ada, we have planted your tree.) Tj 0 -20 Td '.repeat(4)} ET`
const letter = pdf([words])
const printed = pdf([words], { more: ['<< /Producer (Skia/PDF m130) >>'], trailer: '/Info 7 0 R' })
const photo = { mimeType: 'image/png', data: 'AAAA' }

/** What goes along besides the text. */
async function along(files: Readonly<Record<string, Buffer>>, photos = 0) {
  const fileAttachments = Object.entries(files).map(([name, file]) => ({
    name,
    mimeType: 'application/pdf',
    dataBase64: file.toString('base64'),
  }))
  const attachments = Array.from({ length: photos }, () => photo)
  const prompt = readPrompt({ id: '', method: 'submit', attachments, fileAttachments }, 'any/model')!
  const read = await readDocuments(prompt, new AttachedPdfs(inspectPdfBuffer))
  return read.attachments.map(({ name, inText }) => [name, inText])
}

test('the pages of a short scan go along as pictures, and a PDF that nobody has read says so', async () => {
  expect(await along({ 'scan.pdf': scan(2), 'letter.pdf': letter })).toEqual([
    ['scan-page-1.jpg', undefined],
    ['scan-page-2.jpg', undefined],
    ['letter.pdf', true],
  ])
  expect(await along({ 'long.pdf': scan(5) })).toEqual([['long.pdf', false]])
  const photos = Array.from({ length: 4 }, () => [undefined, undefined])
  // Four photos leave too little room for three pages, but enough for the PDF as a whole.
  expect(await along({ 'scan.pdf': scan(3) }, 4)).toEqual([...photos, ['scan.pdf', false]])
  // The text has 4 × 36 = 144 letters, over the 120 asked of one page, so its picture is marked
  // inText.
  expect(await along({ 'invoice.pdf': printed })).toEqual([['invoice-page-1.jpg', true]])
  vi.stubEnv('PATH', '')
  expect(await along({ 'scan.pdf': scan(2) })).toEqual([['scan.pdf', false]])
})

test('a short letter in Japanese has told a model without eyes as much as one of three times its length', async () => {
  const isTold = async (extractedText: string) => {
    const fileAttachments = [{ name: 'a.pdf', dataBase64: scan(1).toString('base64') }]
    const prompt = readPrompt({ id: '', method: 'submit', fileAttachments }, 'any/model')!
    // With extractedText set here, readDocuments doesn't read the PDF, and the lengths below are
    // what it judges.
    const files = prompt.files.map((file) => ({ ...file, extractedText, likelyVisualOrScanned: true, pageCount: 1 }))
    const { attachments } = await readDocuments({ ...prompt, files }, new AttachedPdfs(inspectPdfBuffer))
    return attachments[0]?.inText === true
  }
  // Seven of the eight characters count three times, which makes 6 × 22 = 132, enough for 120. The
  // Russian has 6 × 9 = 54.
  expect(await isTold('木を植えました。'.repeat(6))).toBe(true)
  expect(await isTold('Принято. '.repeat(6))).toBe(false)
})
