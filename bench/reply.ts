import { chromium } from 'playwright-core'
import { findBrowser } from '#platform/shell/browser/find.ts'
import type { Figure } from './figure.ts'
import { measureStreaming } from './streaming/run.ts'

/** The work of one frame while a reply of 100 deltas a second grows below 2,000 messages. */
export async function measureReply(): Promise<Figure[]> {
  const browser = findBrowser()!
  const { workMs } = await measureStreaming(browser)
  const reference = { what: 'plain text that grows', value: await measurePlainText(browser) }
  return [{ what: 'A frame of a streaming reply', value: workMs, reference }]
}

/** The same pace and length without Markdown, components or styles. */
async function measurePlainText(executablePath: string): Promise<number> {
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage()
    return await page.evaluate<number>(`(async () => {
      document.body.innerHTML = '<p>Keep the list in order when a row is renamed.</p>'.repeat(2000)
      const works = []
      const painted = new MessageChannel()
      let start, running = true
      painted.port1.onmessage = () => works.push(performance.now() - start)
      requestAnimationFrame(function frame() {
        start = performance.now()
        painted.port2.postMessage(null)
        if (running) requestAnimationFrame(frame)
      })
      const timer = setInterval(() => document.body.lastChild.append('word '), 10)
      await new Promise((resolve) => setTimeout(resolve, 3000))
      clearInterval(timer)
      running = false
      return works.sort((a, b) => a - b)[works.length >> 1]
    })()`)
  } finally {
    await browser.close()
  }
}
