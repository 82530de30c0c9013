import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { parsePdfPageRange, runsOf } from './page-range.ts'
import { cleanPdfText, type PdfDocument, type PdfPage, type PdfWish } from './pdf-document.ts'
import { inTemporaryFolder, type PdfToolLimits, runPdfTool } from './run-pdf-tool.ts'

/** Of a file, or of the bytes of one. Fails when Poppler isn't installed. */
export async function extractPdfWithPoppler(
  pdf: Uint8Array | string,
  wish: PdfWish,
  limits: PdfToolLimits = {},
): Promise<PdfDocument> {
  if (typeof pdf === 'string') return readFile(pdf, wish, limits)
  return inTemporaryFolder(async (folder, signal) => {
    const file = path.join(folder, 'inspected.pdf')
    await writeFile(file, pdf, { mode: 0o600 })
    return readFile(file, wish, { ...limits, signal })
  }, limits.signal)
}

async function readFile(file: string, { maxPages, pages }: PdfWish, limits: PdfToolLimits): Promise<PdfDocument> {
  const info = parsePdfinfoOutput(await runPdfTool('pdfinfo', [file], limits))
  if (/^yes/i.test(info.encrypted ?? '')) throw new Error('The file is encrypted.')
  const pageCount = Math.max(1, Number(info.pages) || 1)
  const read: PdfPage[] = []
  for (const { first, last } of runsOf(parsePdfPageRange(pages, pageCount, maxPages))) {
    const options = ['-layout', '-enc', 'UTF-8', '-f', String(first), '-l', String(last)]
    const output = await runPdfTool('pdftotext', [...options, file, '-'], limits)
    const texts = output.replace(directionSigns, '').replace(/\r\n?/g, '\n').split('\f')
    for (let page = first; page <= last; page++) {
      read.push({ page, text: texts[page - first]?.trim() ?? '', imageCount: 0 })
    }
  }
  const { author, creator, producer, subject, title } = info
  return { pageCount, pages: read, metadata: { title, author, subject, creator, producer } }
}

/** Around Hebrew and Arabic. Nobody would find a text that has them between its words. */
const directionSigns = /[\u202a-\u202e]/g

/** Each line has a name and a value. */
function parsePdfinfoOutput(output: string): Record<string, string | undefined> {
  const lines = output.split('\n').map((line) => /^([^:]+):(.*)$/.exec(line) ?? [])
  return Object.fromEntries(lines.map(([, name = '', value]) => [name.trim().toLowerCase(), cleanPdfText(value)]))
}
