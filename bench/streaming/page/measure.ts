/*
 * Runs the real page against a host in memory and offers two measurements as globals. The opening
 * is timed from a click on the long conversation; the streaming pushes a reply into that
 * conversation, so it has to be opened first. Frames, key delays and long tasks are collected by
 * observers that start before the work and hand over their numbers when they are stopped.
 */
import type { OpeningFigures, StreamingFigures } from '../figures.ts'
import { answer, longConversation } from './conversation.ts'
import { FrameWork } from './frame-work.ts'
import { installHost } from './host.ts'

declare global {
  /** Opens a conversation of 2,000 messages. */
  var measureOpening: () => Promise<OpeningFigures>
  /** Streams a reply of 100 deltas a second into it. */
  var measureStreaming: (seconds: number) => Promise<StreamingFigures>
}

const MESSAGES = 2000
const DELTA_MS = 10

const push = installHost({ Short: longConversation(2), Long: longConversation(MESSAGES) })
// Imported dynamically, because a static import would run before the host is installed.
await import('../../../renderer/program/main.tsx')

globalThis.measureOpening = async () => {
  const row = await find('[data-testid="app-sidebar-conv-Long-hit"]')
  const long = longTasks()
  const start = performance.now()
  row.click()
  await find(`[data-message-id="message-${MESSAGES - 1}"]`)
  await painted()
  const openMs = performance.now() - start
  // Looks every 50 ms, so wholeMs can be late by about that much.
  while (document.querySelectorAll('[data-message-id]').length < MESSAGES) {
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  const wholeMs = performance.now() - start
  return { openMs, wholeMs, longestTaskMs: Math.max(...long()) }
}

globalThis.measureStreaming = async (seconds) => {
  const work = new FrameWork(await find('[data-testid="app-thread"]'))
  const delays = keyDelays()
  // Cuts after each white space and keeps it, so the joined pieces give the same text again.
  const words = `${answer}\n\n`.split(/(?<=\s)/)
  push({ kind: 'turn_started', sessionId: 'ses_1', autonomous: true, conversationId: 'Long' })
  let sent = 0
  const start = performance.now()
  // After 35 ms due is 3.5, so 4 deltas have been sent by then.
  const timer = setInterval(() => {
    // A late timer makes up for what it missed.
    for (const due = (performance.now() - start) / DELTA_MS; sent < due; sent++) {
      const text = words[sent % words.length] ?? ''
      // Pushing happens outside a frame; counting adds its time to the frame that is painted next.
      work.count(() => push({ kind: 'reply', text, conversationId: 'Long' }))
    }
  }, DELTA_MS)
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000))
  clearInterval(timer)
  push({ kind: 'ended', ending: 'finished', text: '', conversationId: 'Long' })
  const works = work.end()
  return {
    workMs: portion(works, 0.5),
    slowWorkMs: portion(works, 0.95),
    keyMs: portion(delays(), 0.5),
  }
}

/** How long the page was busy at a stretch. */
function longTasks(): () => readonly number[] {
  // The 0 keeps Math.max from giving -Infinity when there was no long task.
  const durations = [0]
  const observer = new PerformanceObserver((list) => {
    durations.push(...list.getEntries().map(({ duration }) => duration))
  })
  observer.observe({ type: 'longtask' })
  return () => {
    observer.disconnect()
    return durations
  }
}

/** From each key that is pressed until what it changed is painted. */
function keyDelays(): () => readonly number[] {
  const delays: number[] = []
  const listen = ({ timeStamp }: KeyboardEvent) => {
    painted().then(() => delays.push(performance.now() - timeStamp))
  }
  // Capturing on the window hears a key even if the page stops it further down.
  addEventListener('keydown', listen, { capture: true })
  return () => {
    removeEventListener('keydown', listen, { capture: true })
    return delays
  }
}

const painted = () =>
  new Promise<void>((resolve) => {
    // The callback runs before layout and painting, and the message arrives as a task after them.
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => resolve()
      port2.postMessage(null)
    })
  })

async function find(selector: string): Promise<HTMLElement> {
  for (;;) {
    const element = document.querySelector<HTMLElement>(selector)
    if (element) return element
    await new Promise(requestAnimationFrame)
  }
}

/**
 * Of 100 times, a part of 0.95 takes the 96th smallest. No times give NaN.
 */
const portion = (times: readonly number[], part: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * part)] ?? Number.NaN
