import { readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { inTemporaryFolder, runPdfTool } from './run-pdf-tool.ts'

/** In pixels. Models look at nothing larger, and can still read the small print of a letter. */
const longerSide = 1600

/** JPEG pictures of all pages, in base64. Fails when Poppler isn't installed. */
export const picturePdf = (pdf: Uint8Array): Promise<string[]> =>
  inTemporaryFolder(async (folder, signal) => {
    const file = path.join(folder, 'scan.pdf')
    await writeFile(file, pdf, { mode: 0o600 })
    await runPdfTool('pdftoppm', ['-jpeg', '-scale-to', `${longerSide}`, file, path.join(folder, 'page')], { signal })
    const pictures = (await readdir(folder)).filter((name) => name.endsWith('.jpg')).sort()
    return Promise.all(pictures.map((name) => readFile(path.join(folder, name), 'base64')))
  })
