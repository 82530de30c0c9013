import type { StreamingFigures } from '../figures.ts'
import { answer, longConversation } from './conversation.ts'
import { FrameWork } from './frame-work.ts'
import { installHost } from './host.ts'

declare global {
  /** Opens a conversation of 2,000 messages and streams a reply of 100 deltas a second into it. */
  var measureStreaming: (seconds: number) => Promise<StreamingFigures>
}

const MESSAGES = 2000
const DELTA_MS = 10

const push = installHost({ Short: longConversation(2), Long: longConversation(MESSAGES) })
await import('../../../renderer/app/program/main.tsx')

globalThis.measureStreaming = async (seconds) => {
  const row = await find('[data-testid="app-sidebar-conv-Long-hit"]')
  await untilIdle()
  const opening = new FrameWork()
  const start = performance.now()
  opening.count(() => row.click())
  await find(`[data-message-id="message-${MESSAGES - 1}"]`)
  await painted()
  const openMs = performance.now() - start
  await waitFor(() => document.querySelectorAll('[data-message-id]').length === MESSAGES)
  await painted()
  const wholeMs = performance.now() - start
  const { works: openingWorks } = opening.end()

  await untilIdle()
  const work = new FrameWork()
  const delays = keyDelays()
  const words = `${answer}\n\n`.split(/(?<=\s)/)
  push({ kind: 'turn_started', sessionId: 'ses_1', autonomous: true, conversationId: 'Long' })
  let sent = 0
  const began = performance.now()
  const timer = setInterval(() => {
    // A late timer makes up for what it missed.
    for (const due = (performance.now() - began) / DELTA_MS; sent < due; sent++) {
      const text = words[sent % words.length] ?? ''
      work.count(() => push({ kind: 'reply', text, conversationId: 'Long' }))
    }
  }, DELTA_MS)
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000))
  clearInterval(timer)
  const { frames, works } = work.end()
  return {
    openMs,
    wholeMs,
    longestOpeningFrameMs: Math.max(...openingWorks),
    frameMs: portion(frames, 0.5),
    workMs: portion(works, 0.5),
    slowWorkMs: portion(works, 0.95),
    keyMs: portion(delays(), 0.5),
  }
}

/** From each key that is pressed until what it changed is painted. */
function keyDelays(): () => readonly number[] {
  const delays: number[] = []
  const listen = ({ timeStamp }: KeyboardEvent) => {
    painted().then(() => delays.push(performance.now() - timeStamp))
  }
  addEventListener('keydown', listen, { capture: true })
  return () => {
    removeEventListener('keydown', listen, { capture: true })
    return delays
  }
}

const painted = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => resolve()
      port2.postMessage(null)
    })
  })

const untilIdle = () => new Promise((resolve) => requestIdleCallback(() => setTimeout(resolve, 500)))

async function waitFor(isSo: () => boolean): Promise<void> {
  while (!isSo()) await new Promise(requestAnimationFrame)
}

async function find(selector: string): Promise<HTMLElement> {
  await waitFor(() => document.querySelector(selector) !== null)
  return document.querySelector<HTMLElement>(selector)!
}

const portion = (times: readonly number[], part: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * part)] ?? Number.NaN
