/*
 * Draws chosen pages of a PDF as PNG images by running pdftoppm once per page, one after another,
 * in a temporary folder. The first run that fails ends the job with a reason, and the images made
 * so far are dropped. A cancellation throws instead of giving a reason.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { inTemporaryFolder, PdfToolError, type PdfToolLimits, runPdfTool } from './run-pdf-tool.ts'

export interface RenderedPage {
  readonly page: number
  readonly base64: string
}

const usualDpi = 150

/** PNG images of pages, or the reason why there are none. */
export async function renderPdfPages(
  file: string,
  pages: readonly number[],
  { dpi: wanted = usualDpi, ...limits }: PdfToolLimits & { readonly dpi?: number } = {},
): Promise<
  | { readonly ok: true; readonly dpi: number; readonly pages: readonly RenderedPage[] }
  | { readonly ok: false; readonly reason: string }
> {
  // NaN or 0 falls back to 150, and the rest is held between 72 and 200, so 300 becomes 200.
  const dpi = Math.min(Math.max(Math.round(wanted) || usualDpi, 72), 200)
  const rendered: RenderedPage[] = []
  return inTemporaryFolder(async (folder, signal) => {
    for (const page of pages) {
      const range = ['-f', String(page), '-l', String(page)]
      try {
        const args = ['-png', '-r', String(dpi), ...range, file, path.join(folder, `page-${page}`)]
        await runPdfTool('pdftoppm', args, { ...limits, signal })
      } catch (error) {
        // A cancelled run lands here too and would otherwise be reported as a failed page.
        signal.throwIfAborted()
        const isMissing = error instanceof PdfToolError && error.isMissing
        const reason = isMissing
          ? 'pdftoppm (poppler-utils) is not installed in this runtime.'
          : `pdftoppm failed on page ${page}: ${messageOf(error)}`
        return { ok: false, reason }
      }
      // The program adds the page's number once more, with as many digits as the last one has.
      const image = (await readdir(folder)).sort().find((name) => name.startsWith(`page-${page}-`))
      // A page without a file is left out, so callers must go by `page`, not by position.
      if (image) rendered.push({ page, base64: await readFile(path.join(folder, image), 'base64') })
    }
    return rendered.length > 0
      ? { ok: true, dpi, pages: rendered }
      : { ok: false, reason: 'pdftoppm produced no PNG output.' }
  }, limits.signal)
}
