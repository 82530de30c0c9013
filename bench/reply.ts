/*
 * Sets the figures of a long conversation with a streaming reply beside those of a bare page. The
 * two are measured one after the other in the same browser program, so they don't compete for the
 * processor. The plain page gives two references: the time to draw its text, for the figures about
 * opening, and the time of a frame while text grows, for those about streaming.
 */
import { chromium } from 'playwright-core'
import { findBrowser } from '#platform/shell/browser/find.ts'
import type { Figure } from './figure.ts'
import { measureStreaming } from './streaming/run.ts'

/** A conversation of 2,000 messages: how it opens, and how a reply of 100 deltas a second grows in it. */
export async function measureReply(): Promise<Figure[]> {
  const browser = findBrowser()!
  const { openMs, wholeMs, longestTaskMs, restMs, emptyRestMs, workMs, keyMs } = await measureStreaming(browser)
  const plain = await measurePlainText(browser)
  const drawing = { what: 'plain text that appears', value: plain.openMs }
  const growing = { what: 'plain text that grows', value: plain.workMs }
  return [
    { what: 'A long conversation shows its end', value: openMs, reference: drawing },
    { what: 'All of it is there', value: wholeMs, reference: drawing },
    { what: 'Longest wait meanwhile', value: longestTaskMs, reference: drawing },
    { what: 'A second of it at rest', value: restMs, reference: { what: 'an empty page', value: emptyRestMs } },
    { what: 'A frame of a streaming reply', value: workMs, reference: growing },
    { what: 'A key that is pressed meanwhile', value: keyMs, reference: growing },
  ]
}

/** The same pace and length without Markdown, components or styles. */
async function measurePlainText(executablePath: string): Promise<{ openMs: number; workMs: number }> {
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage()
    // Reading offsetHeight forces the layout, which openMs would otherwise miss. In each frame a
    // message is posted to the page itself; it is handled as a task of its own after the frame's
    // callbacks, so the time since start can take in the layout and painting between them. The
    // timer adds a word every 10 ms, about 300 in the three seconds. The result is the middle of
    // the sorted times: of 180 frames, the one at index 90.
    return await page.evaluate(`(async () => {
      const began = performance.now()
      document.body.innerHTML = '<p>Keep the list in order when a row is renamed.</p>'.repeat(2000)
      document.body.offsetHeight
      const openMs = performance.now() - began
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
      return { openMs, workMs: works.sort((a, b) => a - b)[works.length >> 1] }
    })()`)
  } finally {
    await browser.close()
  }
}
