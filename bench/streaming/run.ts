/*
 * Builds the benchmark page, serves it locally and drives it in a browser through Playwright. The
 * order matters: rest is measured on a blank page first, then the conversation is opened, rest is
 * measured again with it open, and last the reply streams into it. Browser and server are closed
 * even when a measurement fails.
 */
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Browser, chromium } from 'playwright-core'
import { build, type InlineConfig, preview } from 'vite'
import type { OpeningFigures, RestFigures, StreamingFigures } from './figures.ts'

/**
 * Build and preview share this, so the server finds what was built. Vite empties a folder outside
 * its root only when told to.
 */
const built: InlineConfig = {
  configFile: false,
  root: path.join(import.meta.dirname, 'page'),
  logLevel: 'error',
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  build: { outDir: path.join(import.meta.dirname, '../../dist/bench/streaming'), emptyOutDir: true, target: 'esnext' },
  preview: { host: '127.0.0.1' },
}
const restSeconds = 5

/** Measures the page of the program in a browser of its own. While the reply streams, someone types. */
export async function measureStreaming(
  executablePath: string,
  seconds = 5,
): Promise<OpeningFigures & RestFigures & StreamingFigures> {
  await build(built)
  const server = await preview(built)
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage()
    const emptyRestMs = await measureRest(browser)
    await page.goto(server.resolvedUrls?.local[0] ?? '')
    // This global is assigned last, so measureOpening is there too.
    await page.waitForFunction('globalThis.measureStreaming')
    const opening = await page.evaluate<OpeningFigures>('measureOpening()')
    const restMs = await measureRest(browser)
    // Not awaited yet, so that the keys fall into the streaming. In 5 seconds there are 40, each
    // held for 100 ms.
    const streaming = page.evaluate<StreamingFigures>(`measureStreaming(${seconds})`)
    for (let key = 0; key < seconds * 8; key++) await page.keyboard.press('a', { delay: 100 })
    return { ...opening, restMs, emptyRestMs, ...(await streaming) }
  } finally {
    await browser.close()
    await server.close()
  }
}

/** What all processes of the browser take of a processor in a second, once they have come to rest. */
async function measureRest(browser: Browser): Promise<number> {
  const session = await browser.newBrowserCDPSession()
  const processorTime = async () => {
    // The browser counts in seconds since each process began, hence the factor and the difference
    // of two readings.
    const { processInfo } = await session.send('SystemInfo.getProcessInfo')
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime * 1000, 0)
  }
  await pause(2000)
  const start = await processorTime()
  await pause(restSeconds * 1000)
  return ((await processorTime()) - start) / restSeconds
}
