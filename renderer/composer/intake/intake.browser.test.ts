/*
 * Runs the intake of images and documents in a real browser, since it needs canvases and image
 * decoding. Files are made in memory, and the tests compare the attachments and the one error text
 * that come back together. No session is given, so documents are read in the page and nothing is
 * uploaded.
 */
import { expect, test } from 'vitest'
import { imageDataUrl } from '../../base/images.ts'
import { intakeDocuments } from './documents.ts'
import { intakeImageFiles } from './images.ts'

/** A picture with noise in its left half, so that it isn't small, and nothing in the right one. */
async function drawPng(name: string, width: number, height: number, type = 'image/png'): Promise<File> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const noise = context.createImageData(width / 2, height)
  for (let index = 0; index < noise.data.length; index++) {
    // Every fourth byte is the opacity, kept full. The others come from a fixed formula, so each
    // run draws the same noise.
    noise.data[index] = index % 4 === 3 ? 255 : (index * 7919) % 251
  }
  context.putImageData(noise, 0, 0)
  return new File([await canvas.convertToBlob({ type })], name, { type })
}

/** The colour of the last pixel. */
async function lastPixel(url: string): Promise<readonly number[]> {
  const image = new Image()
  image.src = url
  await image.decode()
  const { width, height } = image
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.drawImage(image, 0, 0)
  // Spread into a plain array, as `toEqual` would tell a typed one from the expected list.
  return [...context.getImageData(width - 1, height - 1, 1, 1).data]
}

// The PNG of 40 × 20 passes through unchanged. The WebP is as small, but is redrawn for its format
// and keeps its width, because scaling never enlarges.
test('small images stay as they are; larger ones become JPEG, on white and with a preview', async () => {
  const files = [await drawPng('icon.png', 40, 20), await drawPng('shot.png', 2000, 1500)]
  const webp = await drawPng('icon.webp', 40, 20, 'image/webp')
  const { attachments, error } = await intakeImageFiles([...files, webp], 0)
  const [icon, shot, fromWebp] = attachments
  expect([error, attachments.length]).toEqual([null, 3])
  expect(fromWebp).toMatchObject({ mimeType: 'image/jpeg', width: 40 }) // few servers read the other
  expect(icon).toMatchObject({ name: 'icon.png', mimeType: 'image/png', width: 40, sizeBytes: files[0]!.size })
  expect(icon!.previewData).toBeUndefined()
  expect(shot).toMatchObject({ name: 'shot.png', mimeType: 'image/jpeg' })
  // Both sides are rounded to whole pixels, so the ratio is compared to one decimal.
  expect(shot!.width! / shot!.height!).toBeCloseTo(4 / 3, 1)
  expect(shot!.data.length).toBeLessThanOrEqual(180_000)
  expect(shot!.previewData!.length).toBeLessThanOrEqual(24_000)
  // The last pixel lies in the half that was left transparent. White shows that the ground was
  // painted before the image; without it, this would be black.
  expect(await lastPixel(imageDataUrl(shot!))).toEqual([255, 255, 255, 255])
})

test('what is wrong with one file keeps out no other', async () => {
  const good = await drawPng('good.png', 10, 10)
  const refuse = async (...files: File[]) => (await intakeImageFiles(files, 0)).error
  expect(await refuse(new File(['x'], 'a.txt'))).toBe(
    'Unsupported file "a.txt". Choose a PNG, JPEG, WebP, or GIF image.',
  )
  // Each refused file adds its own sentence, in the order of the files.
  expect(await refuse(new File([], 'a.png'), new File([], 'b.png'))).toBe('"a.png" is empty. "b.png" is empty.')
  // The name passes as an image, but the content can't be decoded and no type is known to send it
  // under.
  expect(await intakeImageFiles([new File(['x'], 'a.heic'), good], 0)).toMatchObject({
    attachments: [{ name: 'good.png' }],
    error: 'Could not decode "a.heic". Try PNG, JPEG, WebP, or GIF.',
  })
  // Three are there already, so one more fits. The second file is cut off before it is read, which
  // is why nothing says that it is empty.
  expect(await intakeImageFiles([good, new File([], 'a.png')], 3)).toMatchObject({
    attachments: [{ name: 'good.png' }],
    error: 'Only the first 4 images can be attached per message.',
  })
  // With no place left the text is another one than when some of the files still fit.
  expect((await intakeImageFiles([good], 4)).error).toBe('You can attach up to 4 images per message.')
})

test('of a notebook the results are read, not the data of its plots', async () => {
  // The picture has 39,996 characters, so a result under 500 proves that it was left out.
  const outputs = [{ data: { 'image/png': 'iVBO'.repeat(9999), 'text/plain': '<Figure>' } }, { text: 'Loss: 0.1' }]
  const notebook = JSON.stringify({ cells: [{ cell_type: 'code', source: 'plot()', outputs }] })
  // Without its last brace the second notebook is no JSON. It must come through as it was written,
  // picture included.
  const files = [new File([notebook], 'a.ipynb'), new File([notebook.slice(0, -1)], 'broken.ipynb')]
  const { attachments } = await intakeDocuments(files, 0)
  const [read, broken] = attachments.map(({ extractedText = '' }) => extractedText)
  expect(read).toContain('Loss: 0.1')
  expect(read!.length).toBeLessThan(500)
  expect(broken).toBe(notebook.slice(0, -1))
})

test('texts and PDFs are read; what only the cloud can read is refused', async () => {
  // The cases cover an ending that outweighs a misleading type, an ending in capitals, and types
  // used where the name tells nothing. `prices.csv` is UTF-16 with its byte order mark; `old.csv`
  // has the single byte 0xf6 for ö, which isn't valid UTF-8, so its encoding has to be guessed.
  const files = [
    new File(['let a = 1'], 'main.ts', { type: 'video/mp2t' }),
    new File(['%PDF'], 'Report.PDF'),
    new File(['plain'], 'notes', { type: 'text/plain; charset=utf-8' }),
    new File(['1\t2'], 'data', { type: 'text/tab-separated-values' }),
    new File([new Uint8Array([0xff, 0xfe, 0xe9, 0, 0x3b, 0])], 'prices.csv'),
    new File([new Uint8Array([0x4f, 0xf6, 0x3b])], 'old.csv'),
    new File(['FROM scratch'], 'Dockerfile'),
    new File(['PK'], 'letter.docx'),
  ]
  const { attachments, error } = await intakeDocuments(files, 0)
  expect(error).toBe('Could not attach "letter.docx". Save it as PDF, and attach that.')
  // The refused letter leaves no gap: the others keep their order.
  expect(attachments).toMatchObject([
    { name: 'main.ts', category: 'code', mimeType: 'text/typescript', extractedText: 'let a = 1', extractedChars: 9 },
    { name: 'Report.PDF', category: 'pdf', mimeType: 'application/pdf', dataBase64: btoa('%PDF') },
    { name: 'notes', category: 'text', mimeType: 'text/plain' },
    { name: 'data', category: 'csv', mimeType: 'text/csv' },
    { name: 'prices.csv', extractedText: 'é;' },
    { name: 'old.csv', extractedText: 'Oö;' },
    { name: 'Dockerfile', category: 'code' },
  ])

  const refuse = async (file: File) => (await intakeDocuments([file], 0)).error
  // The leading dot doesn't make `env` an ending here, so the file has no known kind.
  expect(await refuse(new File(['KEY=1'], '.env'))).toBe('Unsupported file format ".env".')
  expect(await refuse(new File(['x'], 'archive.tar.gz'))).toBe('Unsupported file format "archive.tar.gz".')
  const saveAsCsv = 'Could not attach "Prices.XLS". Save it as CSV, and attach that.'
  // `xls` is in no table, so the file is `binary`; the advice comes from its name, whose capitals
  // don't matter.
  expect(await refuse(new File(['x'], 'Prices.XLS', { type: 'application/vnd.ms-excel' }))).toBe(saveAsCsv)
  expect(await refuse(new File([], 'a.pdf'))).toBe('"a.pdf" is empty.')
  // One byte more than 16 × 1024 × 1024. The size is checked before any text is read.
  expect(await refuse(new File([new Uint8Array(2 ** 24 + 1)], 'a.log'))).toBe('"a.log" exceeds the 16 MB upload limit.')
})
