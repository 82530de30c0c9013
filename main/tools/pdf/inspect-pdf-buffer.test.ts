import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { inspectPdfBuffer } from './inspect-pdf-buffer.ts'
import { pdf } from './pdf.fixture.ts'

const limits = { maxPages: 50, maxChars: 60_000 }

const prices = `BT /F1 12 Tf
  1 0 0 1 72 700 Tm (Tea) Tj  1 0 0 1 300 700 Tm (3.50) Tj
  1 0 0 1 72 720 Tm (Price) Tj  1 0 0 1 105 720 Tm (list) Tj
  1 0 0 1 72 640 Tm (All of them \\(today\\)) Tj
ET`
const pricesText = 'Price list\nTea  3.50\n\nAll of them (today)'

test('text stands in lines, columns and paragraphs as on its page', async () => {
  const read = { engine: 'library', truncated: false, likelyVisualOrScanned: false }
  const long = `BT /F1 8 Tf 72 720 Td (${'Plant trees. '.repeat(10)}) Tj ET`
  const text = `--- Page 1 ---\n${pricesText}\n\n--- Page 2 ---\n[no extractable text on this page]\n\n--- Page 3 ---\n`
  expect(await inspectPdfBuffer(pdf([prices, '', long]), limits)).toEqual({
    ...read,
    pageCount: 3,
    text: text + 'Plant trees. '.repeat(10).trim(),
  })
  expect(await inspectPdfBuffer(pdf([prices]), limits)).toMatchObject({ text: pricesText, pageCount: 1 })
})

test('what was filled in stands beside its label', async () => {
  const label = (text: string, y: number) => `1 0 0 1 72 ${y} Tm (${text}) Tj`
  const labels = ['Name', 'Code', 'Land', 'Paid', 'Left', 'Note'].map((text, index) => label(text, 700 - 20 * index))
  const field = (y: number, entries: string) => `<< /Subtype /Widget /Rect [150 ${y - 4} 350 ${y + 12}] ${entries} >>`
  const more = [
    field(700, '/FT /Tx /V (Ada)'),
    field(680, '/FT /Tx /V (secret) /Ff 8192'),
    field(660, '/FT /Ch /V (gb) /Opt [[(gb) (Britain)]]'),
    field(640, '/FT /Btn /AS /On /V /On /AP << /N << /On 4 0 R >> >>'),
    field(620, '/FT /Btn /AS /Off /V /Off /AP << /N << /On 4 0 R >> >>'),
    field(600, '/FT /Tx /V (hidden) /F 2'),
    '<< /Subtype /FreeText /Rect [300 560 400 580] /Contents (Thanks!) >>',
    '<< /Subtype /Widget /Rect 5 /FT /Tx /V 5 >>',
  ]
  const page = `/Annots [${more.map((_, index) => `${7 + index} 0 R`).join(' ')}]`
  const { text } = await inspectPdfBuffer(pdf([`BT /F1 12 Tf ${labels.join(' ')} ET`], { page, more }), limits)
  expect(text).toBe('Name  Ada\nCode\nLand  Britain\nPaid  [x]\nLeft\nNote\n\nThanks!')
})

test('a page is read in the order that its file tells', async () => {
  const text = (mark: number, x: number, y: number, words: string) =>
    `/P << /MCID ${mark} >> BDC BT /F1 12 Tf ${x} ${y} Td (${words}) Tj ET EMC`
  // Its table of marks, then the order of the parts, of which two are fields.
  const more = [
    '<< /Type /StructTreeRoot /K 8 0 R /ParentTree << /Nums [0 [9 0 R 10 0 R] 1 11 0 R 2 12 0 R] >> >>',
    '<< /Type /StructElem /S /Document /P 7 0 R /K [10 0 R 11 0 R 9 0 R 12 0 R] >>',
    ...[0, 1].map((mark) => `<< /Type /StructElem /S /P /P 8 0 R /Pg 5 0 R /K ${mark} >>`),
    ...[13, 14].map((field) => `<< /S /Form /P 8 0 R /Pg 5 0 R /K << /Type /OBJR /Obj ${field} 0 R >> >>`),
    '<< /Subtype /Widget /Rect [72 678 200 694] /FT /Tx /V (Ada) /StructParent 1 >>',
    '<< /Subtype /Widget /Rect [300 678 400 694] /FT /Tx /V (1815) /StructParent 2 >>',
  ]
  const page = `${text(0, 300, 700, 'Born')} ${text(1, 72, 700, 'Name')}`
  const options = { catalog: '/StructTreeRoot 7 0 R', page: '/StructParents 0 /Annots [13 0 R 14 0 R]', more }
  expect((await inspectPdfBuffer(pdf([page], options), limits)).text).toBe('Name\nAda\nBorn\n1815')
})

test('Hindi has all its letters, and an English page that names it stays as it is', async () => {
  // "B" and "L" draw "बल" (strength). Beside them stands that they mean "बिल" (bill).
  const letters = '3 beginbfchar <42> <092C> <4C> <0932> <55> <0941> endbfchar'
  const codes = `begincmap 1 begincodespacerange <00> <FF> endcodespacerange ${letters} endcmap`
  const more = [`<< /Length ${codes.length} >>\nstream\n${codes}\nendstream`]
  const bill = '/Span << /ActualText <FEFF092C093F0932> >> BDC (BL) Tj EMC'
  const bird = '[(BU) -101 (LBUL)] TJ' // with a gap that only Poppler takes for a blank
  const pages = [
    `BT /F1 12 Tf 72 700 Td ${bill} ( ) Tj ${bird} ET`,
    `BT /F1 12 Tf 72 700 Td (Read it in English or ) Tj ${bill} ET`,
  ]
  const { text } = await inspectPdfBuffer(pdf(pages, { font: '/ToUnicode 9 0 R', more }), limits)
  expect(text).toBe('--- Page 1 ---\nबिल बुलबुल\n\n--- Page 2 ---\nRead it in English or बल')

  // Poppler doesn't tell what was ticked.
  const ticked = '<< /Subtype /Widget /Rect [150 696 170 712] /FT /Btn /AS /On /V /On /AP << /N << /On 4 0 R >> >> >>'
  const form = { font: '/ToUnicode 7 0 R', page: '/Annots [8 0 R]', more: [...more, ticked] }
  expect((await inspectPdfBuffer(pdf(pages.slice(0, 1), form), limits)).text).toBe('बल बुलबुल  [x]')
})

test('a reader learns that there is more', async () => {
  const book = pdf([prices, prices])
  const cut = await inspectPdfBuffer(book, { ...limits, maxChars: 20 })
  expect(cut).toMatchObject({
    truncated: true,
    text: expect.stringMatching(/^--- Page 1 ---\nPrice\n\n\[Truncated at 20 /),
  })
  const onePage = await inspectPdfBuffer(book, { ...limits, maxPages: 1 })
  expect(onePage).toMatchObject({ truncated: true, pageCount: 2, text: `--- Page 1 ---\n${pricesText}` })
})

test('what the library does not read is read by others, and no file is left', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-pdf-'))
  vi.stubEnv('TMPDIR', folder)
  try {
    const large = pdf([prices], { filling: 48 * 1024 * 1024 })
    expect(await inspectPdfBuffer(large, limits)).toMatchObject({
      engine: 'poppler',
      text: expect.stringMatching(/^Price list\nTea +3\.50\n+All of them \(today\)$/),
    })
    const damaged = Buffer.from(pdf([prices]).toString().replaceAll('/Pages', '/Papes'))
    expect(await inspectPdfBuffer(damaged, limits)).toMatchObject({
      engine: 'fallback',
      text: 'Tea\n3.50\nPrice\nlist\nAll of them (today)',
    })
    expect(await readdir(folder)).toEqual([])
  } finally {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  }
})

const lock = `/Filter /Standard /V 1 /R 2 /P -4 /O <${'00'.repeat(32)}> /U <${'00'.repeat(32)}>`
test.each([
  ['PDF buffer is empty.', 'invalid_pdf', Buffer.of()],
  ['Invalid PDF file: missing %PDF- header.', 'invalid_pdf', Buffer.from('<html>')],
  ['PDF inspection failed: The file is damaged or incomplete.', 'extraction_failed', pdf([prices]).subarray(0, 99)],
  ['PDF exceeds 100 MiB limit.', 'oversized', Buffer.alloc(100 * 1024 * 1024 + 1)],
  ['Encrypted PDF files are not supported.', 'encrypted', pdf([prices], { trailer: `/Encrypt << ${lock} >>` })],
  [
    'Encrypted PDF files require a password and cannot be extracted.',
    'encrypted',
    pdf([prices], { trailer: `/Encr#79pt << ${lock} >> /ID [<00> <00>]` }),
  ],
])('%s', async (message, code, file) => {
  await expect(inspectPdfBuffer(file, limits)).rejects.toMatchObject({ code, message })
})
