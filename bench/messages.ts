/*
 * Times messages between a page and the main process in an app that does nothing else, and the
 * same payloads through a bare echo process. Invokes are timed one by one with the page's clock,
 * pushes as one batch with the clock of the main process. The page is opened first, because both
 * measurements run scripts in it that use the port its bridge script leaves on the window.
 */
import path from 'node:path'
import { type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { startEcho } from './echo.ts'
import { type Figure, median } from './figure.ts'

/** With nothing else to do, so that only the messages are measured. */
const emptyProgram = path.join(import.meta.dirname, '../platform/shell/testing/empty-program.ts')
const text = 'x'.repeat(200)
const invokes = 2000
const pushes = Array.from({ length: 20_000 }, (_, number) => ({ number, text }))

/** Messages between a page and the main process, beside the same ones to a bare process and back. */
export async function measureMessages(): Promise<Figure[]> {
  const app = await launchApp({ script: emptyProgram })
  const echo = startEcho()
  try {
    const page = await openPage(app)
    const invoke = await measureInvokes(app, page)
    const answer = median(await timesOf(invokes, () => echo.exchange([text])))
    const push = await measurePushes(page)
    const [stream] = await timesOf(1, () => echo.exchange(pushes))
    return [
      { what: 'Invoke and its answer', value: invoke, reference: { what: 'a bare process', value: answer } },
      { what: '20,000 pushes in order', value: push, reference: { what: 'a bare process', value: stream! } },
    ]
  } finally {
    echo.end()
    await app.close()
  }
}

/**
 * The scheme needs its handler before the page is loaded from it. The bridge names the channels in
 * use, so a new message in this benchmark has to be added there too.
 */
async function openPage({ schemes, windows }: LaunchedApp): Promise<ShellPage> {
  const html = { headers: { 'content-type': 'text/html' } }
  schemes.handle('vantrel', () => new Response('<!doctype html><title>Bench</title>', html))
  const channels = { send: [], invoke: ['bench:echo'], push: ['bench:push'] }
  const bridge = { script: 'window.port = shellPort', args: [], channels }
  const { page } = windows.create({ title: 'Bench', width: 800, height: 600, bridge })
  page.load('vantrel://app/')
  await new Promise<void>((resolve) => page.on('load-finished', resolve))
  return page
}

async function measureInvokes({ ipc }: LaunchedApp, page: ShellPage): Promise<number> {
  ipc.handle('bench:echo', (_, payload) => payload)
  // Each invoke waits for the answer to the one before, so the times hold no queueing.
  const times = await page.run<number[]>(`(async () => {
    const times = []
    for (let i = 0; i < ${invokes}; i++) {
      const start = performance.now()
      await port.invoke('bench:echo', '${text}')
      times.push(performance.now() - start)
    }
    return times
  })()`)
  return median(times)
}

async function measurePushes(page: ShellPage): Promise<number> {
  // The listener has to be in place before the first push. Without void the script's value would
  // be the promise itself, and waiting for it here would block the pushes that settle it. A push
  // must carry the number that next holds: if 5 arrives where 4 is due, the promise settles as out
  // of order, and later calls of resolve change nothing. After number 19,999 next is 20,000 and
  // all have arrived.
  await page.run(`void (window.arrived = new Promise((resolve) => {
    let next = 0
    port.on('bench:push', ({ number }) => {
      if (number !== next++) resolve('out of order')
      if (next === ${pushes.length}) resolve('in order')
    })
  }))`)
  const [time] = await timesOf(1, async () => {
    // Sent without waiting in between; the time ends when the page has told the outcome.
    for (const push of pushes) page.send('bench:push', push)
    const outcome = await page.run<string>('arrived')
    if (outcome !== 'in order') throw new Error(`The pushes arrived ${outcome}.`)
  })
  return time!
}

async function timesOf(count: number, work: () => Promise<void>): Promise<number[]> {
  const times: number[] = []
  while (times.length < count) {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  return times
}
