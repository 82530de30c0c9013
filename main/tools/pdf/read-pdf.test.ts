/*
 * Runs the PDF reader on small documents that a fixture builds, and checks the text, files and
 * metadata that a model would get. `save` writes a document into a temporary folder, and `read`
 * calls the reader with that folder as its working directory and flattens the answer.
 * `withPrograms` swaps `PATH`, so that tests can take outside programs away or fake them. Changes
 * to the environment are undone after each test, while saved documents stay until all tests have
 * run.
 */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { parsePdfPageRange } from './page-range.ts'
import { pdf } from './pdf.fixture.ts'
import { type PdfSession, pdfReader } from './read-pdf.ts'

const cwd = mkdtempSync(path.join(tmpdir(), 'vantrel-read-'))
afterAll(() => rmSync(cwd, { recursive: true }))
afterEach(() => vi.unstubAllEnvs())

const page = (text: string) => `BT /F1 12 Tf 72 700 Td (${text}) Tj ET`
const lines = Array.from({ length: 50 }, (_, index) => `Chapter ${index + 1} tells how to brew tea in rain and snow.`)
/**
 * One grey pixel with the single byte `a` as its data, drawn 99 points wide and high. It has no
 * text, so a page of it looks scanned.
 */
const image = 'q 99 0 0 99 0 0 cm BI /W 1 /H 1 /CS /G /BPC 8 ID a EI Q'
const save = (name: string, file: Uint8Array) => writeFileSync(path.join(cwd, name), file)
save('book.pdf', pdf(lines.map(page)))
save('scan.pdf', pdf([image, image]))

const read = async (input: object, providerID = 'tavik', budget?: PdfSession['budget']) => {
  const { content, metadata } = await pdfReader.read(
    { ...input },
    { cwd, providerID, signal: new AbortController().signal, budget },
  )
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
  const [text = ''] = parts.flatMap((part) => (part.type === 'text' ? [part.text] : []))
  const files = parts.flatMap((part) => (part.type === 'file' ? [part] : []))
  return { text, metadata, files }
}

/** Only these outside programs, given by what their shell does. */
function withPrograms(programs: Readonly<Record<string, string>>) {
  // It lies within `cwd`, so the last clean-up removes it too. The scripts name their shell by its
  // full path, but can use just what that has built in, as `PATH` holds nothing else.
  const folder = mkdtempSync(path.join(cwd, 'bin-'))
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(path.join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(path.join(folder, name), 0o755)
  }
  vi.stubEnv('PATH', folder)
}

test('a long text is read in parts, and searched as a whole', async () => {
  const { metadata, text } = await read({ path: 'book.pdf' })
  expect(text).toMatch(/^PDF: book.pdf \(pages 1-20 of 50, \d+ KB, engine=library\)\nShowing first 20 of 50 pages\. /)
  expect(text).toContain('Pass `pages: "21-40"`')
  expect(metadata).toMatchObject({ pageCount: 50, truncated: false })
  expect((await read({ path: 'book.pdf', pages: '50' })).text).toMatch(/\n\n--- Page 50 ---\nChapter 50 tells.*\.$/)
  // One page of about 2,500 characters. The wish for 1 is raised to the least limit of 1000, so
  // the text is still cut.
  save('long.pdf', pdf([`BT /F1 12 Tf 72 700 Td ${lines.map((line) => `(${line}) Tj 0 -14 Td`).join(' ')} ET`]))
  expect((await read({ path: 'long.pdf', maxChars: 1 })).text).toContain('[Truncated at 1000 chars.')

  // Blanks around the query go, and case doesn't count. Chapter 4 and chapters 40 to 49 make 11
  // matches, so the second is page 40.
  const found = JSON.parse((await read({ path: 'book.pdf', mode: 'search', query: ' CHAPTER 4' })).text)
  expect(found).toMatchObject({ query: 'CHAPTER 4', totalMatches: 11 })
  expect(found.matches[1]).toEqual({ page: 40, count: 1, snippets: [lines[39]] })

  // A phrase is found across line ends: the first counts as a blank, while at the second the
  // hyphen goes and the word is joined.
  save('lines.pdf', pdf(['BT /F1 12 Tf 72 700 Td (The thermal) Tj 0 -14 Td (conduc-) Tj 0 -14 Td (tivity) Tj ET']))
  const broken = await read({ path: 'lines.pdf', mode: 'search', query: 'thermal conductivity' })
  expect(JSON.parse(broken.text).totalMatches).toBe(1)
})

test('only pages that the model gets to their end count as read', async () => {
  const budget = { thresholdChars: 1000, thresholdLines: 1800 }
  const first = await read({ path: 'book.pdf' }, 'tavik', budget)
  const { pagesReturned } = first.metadata as { readonly pagesReturned: readonly number[] }
  const last = pagesReturned.length
  expect(first.text).toMatch(
    new RegExp(`pages 1-${last} of 50.*\\n.* Pass .pages: "${last + 1}-${last + 20}".*[\\s\\S]*${lines[last - 1]}$`),
  )
  expect(first.text.length).toBeLessThanOrEqual(1000)
  // 21 pages are asked for, but six lines leave room for page 2 alone; the rest is offered for the
  // next call.
  const others = await read({ path: 'book.pdf', pages: '2,21-40' }, 'tavik', { ...budget, thresholdLines: 6 })
  expect(others.text).toMatch(/pages 2-2 of 50.*\nShowing 1 of 21 requested pages. Pass `pages: "21-40"`/)
  // Else nobody would get on.
  const tiny = await read({ path: 'book.pdf', pages: '3-4' }, 'tavik', { ...budget, thresholdChars: 10 })
  expect(tiny.text).toMatch(/Pass `pages: "4"`[\s\S]*Chapter 3/)
})

test('a document tells what it is', async () => {
  // The objects of `more` take the numbers 7 to 10 in their order: the root of the outline, its
  // two entries and the facts that the trailer names. Moving one breaks these references.
  const catalog = '/Outlines 7 0 R'
  const more = [
    '<< /First 8 0 R >>',
    '<< /Title (Start) /Dest [5 0 R /Fit] /First 9 0 R >>',
    '<< /Title (Deeper) >>',
    '<< /Title (Tea  Book) /Producer (Figma) >>',
  ]
  save('facts.pdf', pdf([`${page('Tea.')} ${image}`], { catalog, more, trailer: '/Info 10 0 R' }))
  expect(JSON.parse((await read({ path: 'facts.pdf', mode: 'info' })).text)).toMatchObject({
    metadata: { title: 'Tea Book', producer: 'Figma' },
    outline: [
      { title: 'Start', depth: 0, page: 1 },
      { title: 'Deeper', depth: 1 },
    ],
    pageStats: [{ page: 1, chars: 4, images: 1 }],
    hint: expect.stringContaining('mode="visual"'),
  })
  const summary = await pdfReader.summarize(path.join(cwd, 'facts.pdf'), {
    maxPages: 12,
    maxChars: 6000,
    timeoutMs: 6000,
  })
  expect(summary).toMatch(/^PDF: facts.pdf \(1 page, .*\nTitle: Tea Book\nOrigin: Figma\nVisual.*\n\nTea\.$/)
})

test('a scan is shown as images, or as a file where they cannot be made', async () => {
  const show = (providerID?: string, name = 'scan.pdf') => read({ path: name, mode: 'visual', pages: '2' }, providerID)
  const drawn = await show()
  expect(drawn.text).toMatch('Rendered 1 of 2 pages from scan.pdf at 150 DPI (pages: 2).\n')
  expect(drawn.files).toMatchObject([{ mime: 'image/png', name: 'scan-page-2.png' }])
  expect(drawn.files[0]?.uri).toMatch(/^data:image\/png;base64,iVBOR/)
  expect(await show('fireworks')).toMatchObject({ files: [], metadata: { visualAttached: false } })

  // With no program to draw pages, the whole document goes along, though page 2 alone was asked
  // for.
  withPrograms({})
  expect((await show()).files).toMatchObject([{ mime: 'application/pdf', name: 'scan.pdf' }])
  save('large.pdf', pdf([image, image], { filling: 19 * 1024 * 1024 }))
  expect((await show(undefined, 'large.pdf')).text).toMatch(
    /^Visual rendering unavailable \(pdftoppm .* is not installed/,
  )
  // The loop leaves the last argument in `last`, and the fake writes its fourth argument to that
  // path. The attached file thus shows which pages were asked for: `2` and a line break.
  withPrograms({ qpdf: 'for last; do :; done; echo "$4" > "$last"' })
  expect((await show(undefined, 'large.pdf')).files).toEqual([
    {
      type: 'file',
      mime: 'application/pdf',
      name: 'large-pages-2.pdf',
      uri: `data:application/pdf;base64,${btoa('2\n')}`,
    },
  ])
})

test('without Poppler, what is small is read all the same', async () => {
  withPrograms({})
  expect((await read({ path: 'book.pdf', pages: '3' })).text).toContain('Chapter 3')
  save('huge.pdf', pdf([image], { filling: 48 * 1024 * 1024 }))
  await expect(read({ path: 'huge.pdf' })).rejects.toThrow(/^Large PDF \(\d+ bytes\) requires Poppler/)
})

test('a model reads why it gets nothing, and no file is left', async () => {
  const temporary = path.join(cwd, 'temporary')
  mkdirSync(temporary)
  // `tmpdir()` looks at `TMPDIR` on each call, so what is put there from now on lands in this
  // empty folder, where leftovers show.
  vi.stubEnv('TMPDIR', temporary)
  save('locked.pdf', pdf([page('Secret')], { trailer: '/Encrypt << >>' }))
  await expect(read({ path: 'locked.pdf' })).rejects.toThrow('Encrypted PDF files are not supported.')
  await expect(read({ path: 'none.pdf' })).rejects.toThrow(`PDF file not found: ${cwd}/none.pdf`)
  await expect(read({ path: '.' })).rejects.toThrow('Path is not a file')
  await expect(read({ path: 'book.pdf', mode: 'search' })).rejects.toThrow('requires a non-empty `query`')
  await read({ path: 'scan.pdf', mode: 'visual' })
  expect(readdirSync(temporary)).toEqual([])
})

// A range that runs backwards gives its first page, an open one goes on to page 10, and what lies
// beyond the last page is cut. Text that names none of the ten pages falls back to the first four.
test.each([
  ['5-2', [5]],
  ['8-', [8, 9, 10]],
  ['2,2,3', [2, 3]],
  ['9-20', [9, 10]],
  ['abc', [1, 2, 3, 4]],
  ['12-14', [1, 2, 3, 4]],
  ['All', [1, 2, 3, 4]],
])('pages "%s" of ten, at most four', (text, pages) => {
  expect(parsePdfPageRange(text, 10, 4)).toEqual(pages)
})
