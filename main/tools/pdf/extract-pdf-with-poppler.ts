import { type ExecFileException, execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { PdfDocument } from './pdf-document.ts'

const programLimitMs = 20_000
const largestOutput = 16 * 1024 * 1024

/** Fails when Poppler isn't installed. */
export async function extractPdfWithPoppler(pdf: Uint8Array, { maxPages }: { maxPages: number }): Promise<PdfDocument> {
  const file = path.join(tmpdir(), `vx-pdf-inspect-${randomUUID()}.pdf`)
  const leaving = new AbortController()
  const leave = () => {
    leaving.abort()
    remove(file)
  }
  process.once('exit', leave) // the program may end in the middle of it
  try {
    await writeFile(file, pdf, { mode: 0o600, flag: 'wx' })
    return await readFile(file, maxPages, leaving.signal)
  } finally {
    process.off('exit', leave)
    remove(file)
  }
}

function remove(file: string) {
  try {
    rmSync(file, { force: true })
  } catch (error) {
    logNonFatalError('pdfReader', error, 'cleanup-tmp-pdf')
  }
}

async function readFile(file: string, maxPages: number, signal: AbortSignal): Promise<PdfDocument> {
  const info = parsePdfinfoOutput(await runPdfTool('pdfinfo', [file], signal))
  if (/^yes/i.test(info.encrypted ?? '')) throw new Error('The file is encrypted.')
  const pageCount = Math.max(1, Number(info.pages) || 1)
  const last = Math.min(pageCount, maxPages)
  const options = ['-layout', '-enc', 'UTF-8', '-f', '1', '-l', String(last)]
  const text = await runPdfTool('pdftotext', [...options, file, '-'], signal)
  const pages = text.replace(/\r\n?/g, '\n').split('\f')
  return {
    pageCount,
    pages: Array.from({ length: last }, (_, index) => pages[index]?.trim() ?? ''),
    origin: `${info.creator} ${info.producer}`,
    hasImages: false,
  }
}

/** Each line has a name and a value. */
function parsePdfinfoOutput(output: string): Record<string, string | undefined> {
  const lines = output.split('\n').map((line) => /^([^:]+):(.*)$/.exec(line) ?? [])
  return Object.fromEntries(lines.map(([, name = '', value = '']) => [name.trim().toLowerCase(), value.trim()]))
}

/** Its failure tells what the program wrote about it. */
async function runPdfTool(program: string, args: readonly string[], signal: AbortSignal): Promise<string> {
  const limits = { timeout: programLimitMs, killSignal: 'SIGKILL', maxBuffer: largestOutput, signal } as const
  try {
    return (await promisify(execFile)(program, args, limits)).stdout
  } catch (error) {
    const { code, signal: killedBy, stderr = '' } = error as ExecFileException
    throw new Error(`${program}: ${stderr.trim() || code || killedBy}`)
  }
}
