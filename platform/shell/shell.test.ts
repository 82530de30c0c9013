import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { driver, type LaunchedApp, launchApp } from './testing.ts'
import type { IpcEvent, ShellWindow, WindowOptions } from './types.ts'

let app: LaunchedApp
/** The pages of the scheme, by path. */
const pages: Record<string, string> = {}

beforeAll(async () => {
  app = await launchApp({ script: join(import.meta.dirname, 'testing/empty-program.ts') })
  const serve = (request: Request) => {
    const page = pages[new URL(request.url).pathname]
    return new Response(page ?? '', { status: page ? 200 : 404, headers: { 'content-type': 'text/html' } })
  }
  app.schemes.handle('vantrel', serve)
  app.schemes.handle('vx-artifact', serve)
}, 20_000)
afterEach(async () => {
  for (const window of app.windows.all()) window.close()
  while (app.windows.all().length > 0) await sleep(5)
})
afterAll(() => app.close())

function open(path: string, options: Partial<WindowOptions> = {}): ShellWindow {
  const window = app.windows.create({ title: 'Test', width: 800, height: 600, ...options })
  window.page.load(`vantrel://app${path}`)
  return window
}

/** A bridge that gives the page all of its port. */
const bridge = (channels: { send?: string[]; invoke?: string[]; push?: string[] }) => ({
  script: 'window.bridge = shellPort',
  args: ['--state=1'],
  channels: { send: [], invoke: [], push: [], ...channels },
})

test('the bridge is there before the first script, and only its channels pass', async () => {
  pages['/'] = '<script>window.first = bridge.args[0]</script>'
  const heard: unknown[] = []
  const off = app.ipc.on('said', (event, payload) => heard.push(payload, event.frame === event.sender.mainFrame))
  app.ipc.handle('ask', (_, payload) => payload)
  app.ipc.handle('fail', () => Promise.reject(new Error('No such thing.')))
  app.ipc.handle('secret', () => 'secret')
  const { page } = open('/', { bridge: bridge({ send: ['said'], invoke: ['ask', 'fail'] }) })

  expect(await page.run('first')).toBe('--state=1')
  const results = await page.run(`
    bridge.send('said', { a: [1, undefined] })
    bridge.send('other', 'never')
    Promise.allSettled(['ask', 'fail', 'secret'].map((channel) => bridge.invoke(channel, undefined)))
      .then((all) => all.map(({ value, reason }) => reason?.message ?? typeof value))`)
  expect(results).toEqual(['undefined', 'No such thing.', 'Nobody answers on the channel secret.'])
  expect(heard).toEqual([{ a: [1, null] }, true])
  expect(await page.run('[typeof __vxShell, typeof tellShell, typeof vxDeliver].join()')).toBe('undefined,undefined,undefined')
  off()
  for (const channel of ['ask', 'fail', 'secret']) app.ipc.removeHandler(channel)
})

test('pushes arrive complete and in order, also around a long reply', async () => {
  pages['/'] = `<script>
    window.seen = []
    bridge.on('tick', (n) => seen.push(n))
    bridge.invoke('long').then((text) => seen.push(text.length))
  </script>`
  const asked = Promise.withResolvers<IpcEvent>()
  const length = 3_000_000
  app.ipc.handle('long', (event) => {
    asked.resolve(event)
    return '`${\u{1f300}}`\\'.repeat(length / 8)
  })
  const one = open('/', { bridge: bridge({ push: ['tick'], invoke: ['long'] }) })
  const other = open('/two')
  const { sender } = await asked.promise
  const t = performance.now()
  for (let n = 0; n < 20_000; n++) {
    sender.send('tick', n)
    sender.send('unknown', n)
    if (n % 1000 === 0) await sleep(1)
  }
  const seen = await one.page.run<number[]>('new Promise((done) => setInterval(() => seen.length > 20000 && done(seen), 10))')
  console.log(performance.now() - t)
  expect(seen.filter((n) => n !== length)).toEqual(Array.from({ length: 20_000 }, (_, n) => n))
  console.log(seen.indexOf(length))
  expect(seen.indexOf(length)).toBeGreaterThan(0)
  expect(await other.page.run('document.title')).toBe('Test')
  app.ipc.removeHandler('long')
})

test('a frame has no bridge of its own, and a preview no way out', async () => {
  pages['/'] = `<iframe id="same" src="/frame"></iframe>
    <iframe id="preview" sandbox="allow-scripts" src="https://preview.vx-artifact.localhost/view"></iframe>
    <script>addEventListener('message', ({ data, origin }) => { window.report = { ...data, origin } })</script>`
  pages['/frame'] = '<script>parent.inFrame = [typeof bridge, typeof __vxShell]</script>'
  pages['/view'] = `<script type="module">
    const attempt = async (act) => { try { return String(await act()) } catch (error) { return error.name } }
    parent.postMessage({
      bridge: typeof bridge,
      parent: await attempt(() => parent.document.title),
      storage: await attempt(() => localStorage.length),
      network: await attempt(() => fetch('https://app.vantrel.localhost/')),
      top: await attempt(() => { top.location = 'https://app.vantrel.localhost/frame' }),
    }, '*')
  </script>`
  const { page } = open('/', { bridge: bridge({}) })
  expect(await page.run('new Promise((done) => setInterval(() => window.report && window.inFrame && done([report, inFrame]), 10))')).toEqual([
    { bridge: 'undefined', parent: 'SecurityError', storage: 'SecurityError', network: 'TypeError', top: 'SecurityError', origin: 'null' },
    ['undefined', 'undefined'],
  ])
})
