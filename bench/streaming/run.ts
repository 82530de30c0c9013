import path from 'node:path'
import { chromium } from 'playwright-core'
import { build, type InlineConfig, preview } from 'vite'
import type { OpeningFigures, StreamingFigures } from './figures.ts'

const built: InlineConfig = {
  configFile: false,
  root: path.join(import.meta.dirname, 'page'),
  logLevel: 'error',
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  build: { outDir: path.join(import.meta.dirname, '../../dist/bench/streaming'), emptyOutDir: true, target: 'esnext' },
  preview: { host: '127.0.0.1' },
}

/** Measures the page of the program in a browser of its own. While the reply streams, someone types. */
export async function measureStreaming(
  executablePath: string,
  seconds = 5,
): Promise<OpeningFigures & StreamingFigures> {
  await build(built)
  const server = await preview(built)
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage()
    await page.goto(server.resolvedUrls?.local[0] ?? '')
    await page.waitForFunction('globalThis.measureStreaming')
    const opening = await page.evaluate<OpeningFigures>('measureOpening()')
    const streaming = page.evaluate<StreamingFigures>(`measureStreaming(${seconds})`)
    for (let key = 0; key < seconds * 8; key++) await page.keyboard.press('a', { delay: 100 })
    return { ...opening, ...(await streaming) }
  } finally {
    await browser.close()
    await server.close()
  }
}
