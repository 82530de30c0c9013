import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { inTemporaryFolder, type PdfToolLimits, runPdfTool } from './run-pdf-tool.ts'

/** A smaller PDF with some of the pages. Fails when qpdf isn't installed. */
export const slicePdfPages = (file: string, pages: readonly number[], limits: PdfToolLimits = {}): Promise<Buffer> =>
  inTemporaryFolder(async (folder, signal) => {
    const slice = path.join(folder, 'slice.pdf')
    await runPdfTool('qpdf', ['--empty', '--pages', file, pages.join(','), '--', slice], { ...limits, signal })
    return readFile(slice)
  }, limits.signal)
