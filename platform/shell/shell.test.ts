/*
 * Tests windows, pages, the bridge, schemes and navigation in one launched app. Pages are entries
 * in a map by path, which one handler serves for both schemes, so a test writes its documents
 * there and then opens a window on them. The hook after a test closes the windows and waits until
 * they are gone, but entries of the map and handlers outlive a test, so whoever replaces a handler
 * has to put it back. Loading is not awaited when a window opens; code that is run in the page
 * waits for it.
 */
import { once } from 'node:events'
import { readlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { driver, type LaunchedApp, launchApp } from './testing.ts'
import type { IpcEvent, ShellWindow, WindowOptions } from './types.ts'
import type { Page } from './windows/page.ts'

let app: LaunchedApp
/** The pages of the scheme, by path. */
const pages: Record<string, string> = {}

/**
 * Only the path counts, so both schemes and all hosts share the map. A path without an entry, or
 * with an empty one, gives 404.
 */
const serve = (request: Request) => {
  const { pathname } = new URL(request.url)
  const type = pathname.endsWith('.js') ? 'text/javascript' : 'text/html'
  return new Response(pages[pathname] ?? '', { status: pages[pathname] ? 200 : 404, headers: { 'content-type': type } })
}

beforeAll(async () => {
  app = await launchApp({ script: join(import.meta.dirname, 'testing/empty-program.ts') })
  app.schemes.handle('vantrel', serve)
  app.schemes.handle('vx-artifact', serve)
})
afterEach(async () => {
  for (const window of app.windows.all()) window.close()
  // Closing takes a while, and a later test that counts windows must not find old ones.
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
  // The inline script reads the bridge at once; had it come later, this would throw and first
  // would stay undefined.
  pages['/'] = '<script>window.first = bridge.args[0]</script>'
  const heard: unknown[] = []
  // Adds two entries for each message: the payload, and whether it came from the main frame.
  const off = app.ipc.on('said', (event, payload) => heard.push(payload, event.frame === event.sender.mainFrame))
  app.ipc.handle('ask', (_, payload) => payload)
  app.ipc.handle('fail', () => Promise.reject(new Error('No such thing.')))
  // Has a handler, but is missing from the bridge's channels, so the page must get the same answer
  // as for a channel without one.
  app.ipc.handle('secret', () => 'secret')
  const { page } = open('/', { bridge: bridge({ send: ['said'], invoke: ['ask', 'fail'] }) })

  expect(await page.run('first')).toBe('--state=1')
  const results = await page.run(`
    bridge.send('said', { a: [1, undefined] })
    bridge.send('other', 'never')
    Promise.allSettled(['ask', 'fail', 'secret'].map((channel) => bridge.invoke(channel, undefined)))
      .then((all) => all.map(({ value, reason }) => reason?.message ?? typeof value))`)
  expect(results).toEqual(['undefined', 'No such thing.', 'Nobody answers on the channel secret.'])
  // Undefined inside the array turns into null on the way, as in JSON, and the message on the
  // unlisted channel is absent.
  expect(heard).toEqual([{ a: [1, null] }, true])
  expect(await page.run('[typeof __vxShell, typeof tellShell, typeof vxDeliver].join()')).toBe(
    'undefined,undefined,undefined',
  )
  off()
  // The app is shared, so handlers must not stay for the tests that follow.
  for (const channel of ['ask', 'fail', 'secret']) app.ipc.removeHandler(channel)
})

test('pushes arrive complete and in order, also around a long reply', async () => {
  pages['/'] = `<script>
    window.seen = []
    bridge.on('tick', (n) => seen.push(n))
    bridge.invoke('long').then((text) => { window.long = text })
  </script>`
  // Holds what could break a text that is spliced into script code: a backtick, a template
  // placeholder, a character of two UTF-16 units, a backslash, a quote, a newline and a line
  // separator. It has 11 units, so the reply has 1.1 million.
  const awkward = '`$\x7b\u{1f300}}`\\"\n\u2028'
  const asked = Promise.withResolvers<IpcEvent>()
  app.ipc.handle('long', (event) => {
    // Hands out the sender before the reply goes, so the pushes start around it.
    asked.resolve(event)
    return awkward.repeat(100_000)
  })
  const { page } = open('/', { bridge: bridge({ push: ['tick'], invoke: ['long'] }) })
  // Listens on the same channel, to show that a push reaches only the page of its sender.
  const other = open('/', { bridge: bridge({ push: ['tick'] }) })
  const { sender } = await asked.promise
  for (let n = 0; n < 20_000; n++) sender.send('tick', n)

  // Both the reply and the last push must be there. The value 19999 is truthy, so looking at that
  // place in the list is enough.
  const seen = await page.run('new Promise((done) => setInterval(() => window.long && seen[19999] && done(seen), 10))')
  expect(seen).toEqual(Array.from({ length: 20_000 }, (_, n) => n))
  // Compared inside the page, so the long text need not travel back.
  expect(await page.run(`long === ${JSON.stringify(awkward)}.repeat(100000)`)).toBe(true)
  expect(await other.page.run('seen.length')).toBe(0)
  app.ipc.removeHandler('long')
})

test('a long message of a page arrives whole and in its place, also when the page goes at once', async () => {
  pages['/'] = '<p>Hello</p>'
  const heard: unknown[] = []
  const off = app.ipc.on('said', (_, payload) => heard.push(payload))
  const { page } = open('/', { bridge: bridge({ send: ['said'] }) })
  // It may be gone before it can say that it has done so.
  page
    .run(`
    bridge.send('said', 'x\u{1f300}'.repeat(500_000))
    bridge.send('said', 'after')
    location.reload()`)
    .catch(() => {})
  // The text has three UTF-16 units 500,000 times over. The short message was sent after it and
  // must not overtake it, though the page reloads straight away.
  await expect.poll(() => heard.length).toBe(2)
  // Compared to a boolean, so a failure does not print both long texts.
  expect(heard[0] === 'x\u{1f300}'.repeat(500_000)).toBe(true)
  expect(heard[1]).toBe('after')
  off()
})

test('a frame has no bridge of its own, and a preview no way out', async () => {
  // The sandbox allows scripts but not the same origin, so the preview has an opaque origin: it
  // reports as null and may touch neither the parent's document nor storage.
  pages['/'] = `<iframe id="same" src="/frame"></iframe>
    <iframe id="preview" sandbox="allow-scripts" src="https://preview.vx-artifact.localhost/view"></iframe>
    <script>addEventListener('message', ({ data, origin }) => { window.report = { ...data, origin } })</script>`
  // Shares the origin of its parent and can write to it, yet must not see a bridge.
  pages['/frame'] = '<script>parent.inFrame = [typeof bridge, typeof __vxShell]</script>'
  // Each attempt gives its result as a string or the name of the error, so one failure does not
  // stop the others. Being a module lets the script await at its top level.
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
  expect(
    await page.run(
      'new Promise((done) => setInterval(() => window.report && window.inFrame && done([report, inFrame]), 10))',
    ),
  ).toEqual([
    {
      bridge: 'undefined',
      parent: 'SecurityError',
      storage: 'SecurityError',
      network: 'TypeError',
      top: 'SecurityError',
      origin: 'null',
    },
    ['undefined', 'undefined'],
  ])
})

test('the guard decides where a page goes, and new windows are only reported', async () => {
  // Only /away redirects and only /missing fails; other paths get 200. The location header is sent
  // each time but has an effect only with the 302.
  const server = createServer((request, response) => {
    const status = { '/away': 302, '/missing': 404 }[request.url!] ?? 200
    response.writeHead(status, { location: '/landed', 'content-type': 'text/html' }).end(`<h1>${request.url}</h1>`)
  })
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const web = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  pages['/two'] = '<h1>two</h1>'
  pages['/'] = `<h1>one</h1><a id="two" href="/two">Two</a> <a id="web" href="${web}">Web</a>
    <a id="mail" href="mailto:someone@example.com">Mail</a> <a id="blank" href="/two" target="_blank">New</a>`

  const { page } = open('/')
  const user = driver(page)
  const log: string[] = []
  page.on('navigated', (url, status) => log.push(`${status} ${url}`))
  page.on('load-failed', (url) => log.push(`failed ${url}`))
  page.on('context-menu', ({ linkUrl }) => log.push(`menu ${linkUrl}`))
  // The new length that push returns is above zero, so the line logs the address and then lets the
  // scheme alone decide.
  page.setNavigationGuard((url) => log.push(`guard ${url}`) > 0 && url.startsWith('vantrel:'))
  page.setNewWindowHandler((url) => log.push(`new ${url}`))
  // The log must match exactly and is emptied afterwards. An event that comes too late for its
  // step therefore fails the next one, which matters most for steps that expect nothing.
  const steps = async (act: () => unknown, expected: string[]) => {
    await act()
    await vi.waitFor(() => expect(log).toEqual(expected))
    log.length = 0
  }

  await steps(() => {}, ['200 vantrel://app/'])
  // The guard refuses, so no navigation follows its entry. The address has its closing slash by
  // then.
  await steps(() => user.click('#web'), [`guard ${web}/`])
  await steps(() => user.click('#mail'), ['guard mailto:someone@example.com'])
  await steps(() => page.run('location = "about:blank"'), ['guard about:blank'])
  await steps(() => user.click('#blank'), ['new vantrel://app/two'])
  await steps(() => user.click('#blank', { button: 'right' }), ['menu vantrel://app/two'])
  await steps(() => page.run('open("/three")'), ['new vantrel://app/three'])
  // A frame without our code opens one, which then never runs.
  await steps(
    () => page.run('void document.body.appendChild(document.createElement("iframe")).contentWindow.open("/four")'),
    ['new vantrel://app/four'],
  )
  expect(await user.text('h1')).toBe('one')
  await steps(() => user.click('#two'), ['guard vantrel://app/two', '200 vantrel://app/two'])
  expect([page.canGoBack(), page.canGoForward()]).toEqual([true, false])
  // Going back does not ask the guard, and neither do the loads below that the program itself
  // starts.
  await steps(() => page.goBack(), ['200 vantrel://app/'])
  expect([page.canGoBack(), page.canGoForward()]).toEqual([false, true])

  // Only the fragment changes, so the document stays and nothing is reported.
  await steps(() => page.load('vantrel://app/#end'), [])
  expect(await page.run('location.hash')).toBe('#end')
  // The address after the redirect is reported, not the one that was asked for.
  await steps(() => page.load(`${web}/away`), [`200 ${web}/landed`])
  await steps(() => page.load(`${web}/missing`), [`404 ${web}/missing`])
  // Ends connections that are kept alive as well, so that the load below finds nobody to answer.
  server.closeAllConnections()
  server.close()
  await steps(() => page.load(web), [`failed ${web}/`])
  await steps(() => page.load('vantrel://app/two'), ['200 vantrel://app/two'])
  expect(app.windows.all()).toHaveLength(1)
})

test('requests reach the scheme whole, and answers come with the policy that a browser understands', async () => {
  pages['/'] = '<h1>one</h1>'
  const file = join(app.home, 'sound.bin')
  // Byte n has the value n modulo 251, so the range 250 to 252 must read 250, 0, 1, which shows
  // where it was cut.
  writeFileSync(file, Buffer.from(Array.from({ length: 1000 }, (_, n) => n % 251)))
  // Takes the place of the common handler until the last line of the test.
  app.schemes.handle('vantrel', async (request) => {
    const { pathname } = new URL(request.url)
    if (pathname === '/echo') return new Response(await request.arrayBuffer(), { headers: { 'x-url': request.url } })
    if (pathname === '/file') return app.schemes.fetchFile(file, request.headers.get('range'))
    if (pathname === '/fails') throw new Error('A handler may fail.')
    // Names the frame source by its scheme; the page sees it as an https address under localhost,
    // as the last result shows. The code given to run still works, though the policy forbids the
    // page's scripts.
    const policy = "script-src 'none'; frame-src vx-artifact://preview"
    return new Response('<h1>one</h1>', { headers: { 'content-type': 'text/html', 'content-security-policy': policy } })
  })
  const { page } = open('/')
  // The bytes 0 and 255 would not survive a detour through text. The frame's address is not in
  // frame-src, so adding it sets off the violation that carries the policy; the listener is there
  // before.
  const results = await page.run(`(async () => {
    const echo = await fetch('/echo', { method: 'POST', body: new Uint8Array([0, 255, 10]) })
    const part = await fetch('/file', { headers: { range: 'bytes=250-252' } })
    const blocked = new Promise((done) => addEventListener('securitypolicyviolation', (event) => done(event.originalPolicy)))
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'https://app.vantrel.localhost/' }))
    return [
      echo.headers.get('x-url'), [...new Uint8Array(await echo.arrayBuffer())],
      part.status, part.headers.get('content-range'), [...new Uint8Array(await part.arrayBuffer())],
      (await fetch('/fails')).status,
      await blocked,
    ]
  })()`)
  expect(results).toEqual([
    'vantrel://app/echo',
    [0, 255, 10],
    206,
    'bytes 250-252/1000',
    [250, 0, 1],
    500,
    "script-src 'none'; frame-src https://preview.vx-artifact.localhost",
  ])
  app.schemes.handle('vantrel', serve)
})

test('a dropped file tells its path', async () => {
  // Without preventDefault on dragover the browser would not allow the drop, and the height makes
  // the body cover the point of the events.
  pages['/'] = `<body style="height: 100vh" ondragover="event.preventDefault()"
    ondrop="event.preventDefault(); window.file = event.dataTransfer.files[0]">`
  const path = join(app.home, 'some file.txt')
  writeFileSync(path, 'text')
  const { page } = open('/', { bridge: bridge({}) })
  // Waits for the page, since input sent earlier would find no handlers.
  await page.run('1')
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [] as [], files: [path], dragOperationsMask: 1 }
    await (page as Page).input('Input.dispatchDragEvent', { type, x: 50, y: 50, data })
  }
  // The path may be known later than the drop, so it is asked for until there is one.
  const find =
    'new Promise((done) => setInterval(() => window.file && bridge.pathForFile(file) && done(bridge.pathForFile(file)), 10))'
  expect(await page.run(find)).toBe(path)
})

test('whoever waits for a page hears that its window has been closed', async () => {
  // Never answers, so the page stays in loading and the code given to run stays pending.
  app.schemes.handle('vantrel', () => new Promise(() => {}))
  onTestFinished(() => app.schemes.handle('vantrel', serve))
  const window = open('/')
  // The expectation is attached before the window closes, so the rejection has somebody who
  // handles it.
  const waiting = expect(window.page.run('1')).rejects.toThrow()
  window.close()
  await waiting
})

test('a window closes also while its page gets another document', async () => {
  pages['/'] = '<p>Hello</p>'
  let asked = () => {}
  app.schemes.handle('vantrel', (request) => {
    asked()
    return serve(request)
  })
  onTestFinished(() => app.schemes.handle('vantrel', serve))
  // The delay counts from the request that the reload makes, so the four values close the window
  // at different points of the change of documents.
  for (const ms of [5, 10, 15, 20]) {
    const window = open('/')
    await window.page.run('1')
    asked = () => void setTimeout(() => window.close(), ms)
    window.page.reload()
    await vi.waitUntil(() => window.isDestroyed())
    // The next round's first load must not start the timer again.
    asked = () => {}
  }
})

test('a killed browser comes back with its windows', async () => {
  pages['/'] = '<h1>one</h1>'
  const one = open('/', { x: 20, y: 30 })
  const two = open('/#second')
  await Promise.all([one.page.run('1'), two.page.run('1')])
  expect(one.bounds()).toEqual({ x: 20, y: 30, width: 800, height: 600 })
  pages['/worker.js'] = 'addEventListener("fetch", () => {})'
  // Ends in a plain number, as the registration itself could not be handed back as a value.
  await one.page.run(
    'navigator.serviceWorker.register("/worker.js").then(() => navigator.serviceWorker.ready).then(() => 1)',
  )
  const lost: string[] = []
  one.on('closed', () => lost.push('closed'))

  // The lock is a symbolic link, and its target, not the content of a file, names the browser's
  // process.
  const [, browser] = readlinkSync(join(app.app.userDataPath, 'browser/SingletonLock')).split('-')
  const early = open('/#early')
  early.setBounds({ width: 700 }) // waits for the window, as does what comes next
  // Asked before the kill and awaited only at the end: the question has to outlive the browser.
  const asked = early.page.run('location.hash')
  process.kill(Number(browser), 'SIGKILL')
  // Run may reject while the browser is away, so it is tried again. The fragment shows that the
  // window returned to its own address.
  await vi.waitFor(async () => expect(await two.page.run('location.hash')).toBe('#second'))
  await vi.waitFor(async () => expect(await one.page.run('document.body.innerText')).toBe('one'))
  expect(one.bounds()).toEqual({ x: 20, y: 30, width: 800, height: 600 })
  // For the program the windows lived on, so no closed event may have come.
  expect(lost).toEqual([])

  expect(await asked).toBe('#early')
  early.maximize()
  // The width was set to 700 before the kill, so a larger one shows that the restored window still
  // obeys.
  await vi.waitFor(async () => expect(await early.page.run('innerWidth')).toBeGreaterThan(700))
})
