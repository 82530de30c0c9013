/*
 * Launches a program with windows and checks how its pages deal with the world outside: their
 * bridge, links, the development server, and framed documents that must stay shut in. The tests
 * share one program, its first page and a small web server, so those that open windows or set the
 * renderer's address undo that at the end. Addresses meant for the browser land in a file, which
 * the tests read back.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, createServer as createTcpServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { toBrowserUrl } from '#platform/shell/urls.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-windows-'))
const opened = path.join(folder, 'opened')
const server = createServer((request, response) => {
  // Only paths that start with /missing fail, which lets one server play both a working and an
  // incomplete development server.
  const status = request.url!.startsWith('/missing') ? 404 : 200
  response.writeHead(status, { 'content-type': 'text/html' }).end('<h1>Elsewhere</h1>')
})
let web: string
let app: LaunchedApp
let page: ShellPage

beforeAll(async () => {
  // Stands in for the person's browser.
  writeFileSync(opened, '')
  // Each call adds its address as one line. The folder comes first in PATH below, so this script
  // is found before a real one.
  writeFileSync(path.join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${opened}\n`)
  chmodSync(path.join(folder, 'xdg-open'), 0o700)
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  web = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  app = await launchApp({
    script: path.join(import.meta.dirname, 'window-program.fixture.ts'),
    env: { PATH: `${folder}:${process.env.PATH}` },
  })
  page = (await app.firstWindow()).page
  await driver(page).waitFor('#app')
})
afterAll(async () => {
  await app.close()
  server.close()
  rmSync(folder, { recursive: true })
})

/**
 * `typeof` doesn't throw for a name that isn't there, so a page without the bridge gives three
 * times 'undefined' instead of an error.
 */
const hasBridge = `[typeof VantrelDesktop, typeof desktopCompatBridge, typeof __VANTREL_WORLDWRIGHT_HOST__].join()`

test("the program's page has its bridge, and no script can change it", async () => {
  // The script below runs in strict mode for a reason: a write to a frozen property throws there,
  // while otherwise it would fail silently and `failed` would return false.
  expect(await page.run(hasBridge)).toBe('object,object,object')
  expect(
    await page.run(`(async () => {
      'use strict'
      const failed = (change) => { try { change(); return false } catch { return true } }
      const { initialState, agent } = VantrelDesktop
      return {
        cwd: initialState.cwd,
        sameTheme: (await desktopCompatBridge.initialState).colorTheme === initialState.theme.id,
        frozen: [() => { VantrelDesktop = {} }, () => { agent.postMessage = 0 }, () => { initialState.theme.id = '' }].every(failed),
      }
    })()`),
  ).toEqual({ cwd: app.home, sameTheme: true, frozen: true })
})

test('a link leads out of the program only through the browser of the person', async () => {
  const address = page.url
  await page.run(`location.href = '${web}/link'; open('${web}/window')`)
  // The browser script runs as a process of its own, so the file is read until both addresses are
  // in it. Sorting makes their order irrelevant, and the empty entry comes from the last line
  // break.
  await vi.waitFor(() =>
    expect(readFileSync(opened, 'utf8').split('\n').sort()).toEqual(['', `${web}/link`, `${web}/window`]),
  )
  expect(page.url).toBe(address)
})

test('a second window opens beside the first, with a page from the development server', async () => {
  process.env.VX_RENDERER_URL = web
  // The listener has to be there before the page asks for the window, or the event could be
  // missed.
  const next = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await page.run('VantrelDesktop.window.openNewWindow()')
  const second = await next
  await driver(second.page).waitFor('h1', 'Elsewhere')
  expect(await second.page.run(`[VantrelDesktop.initialState.origin, ${hasBridge}]`)).toEqual([
    web,
    'object,object,object',
  ])

  // Windows opened by later tests would otherwise load from this server too.
  delete process.env.VX_RENDERER_URL
  second.close()
})

test('a page that its server does not have is replaced by the built one', async () => {
  // The server answers 404 here, and a status of 400 or more makes `loadRendererWithFallback` load
  // the built page. The query of the entry has to survive that.
  process.env.VX_RENDERER_URL = `${web}/missing`
  const { createDesktopWindow } = await import('./desktop-window.ts')
  const window = createDesktopWindow({ kind: 'additional', entryHtml: 'index.html?mode=popout' })
  await vi.waitFor(() => expect(window.page.url).toBe('vantrel://app/index.html?mode=popout'))
  delete process.env.VX_RENDERER_URL
  window.close()
})

test('whatever else a window shows gets no bridge', async () => {
  const { createDesktopWindow } = await import('./desktop-window.ts')
  const window = createDesktopWindow({ kind: 'additional' })
  await driver(window.page).waitFor('#app')
  // The window has already shown the program's page, so this proves that the bridge depends on the
  // page and not on the window.
  window.page.load(web)
  await driver(window.page).waitFor('h1', 'Elsewhere')
  expect(await window.page.run(hasBridge)).toBe('undefined,undefined,undefined')
  window.close()
})

/** Shows a document in a frame, as pages do, and gives what it says first. */
const show = (url: string, say = '') =>
  page.run<string>(`new Promise((resolve) => {
    const frame = document.createElement('iframe')
    frame.sandbox = 'allow-scripts'
    frame.src = ${JSON.stringify(toBrowserUrl(url))}
    frame.onload = () => ${say ? `frame.contentWindow.postMessage(${JSON.stringify(say)}, '*')` : '0'}
    addEventListener('message', ({ data }) => resolve(data), { once: true })
    document.body.append(frame)
  })`)

test('an artifact has its scripts, and nothing else: no bridge, no page, no storage, no network', async () => {
  // Whatever reaches one of the two listeners is noted here: UDP for the STUN request, TCP for the
  // other attempts.
  const heard: string[] = []
  const calls = createSocket('udp4').on('message', () => heard.push('a call'))
  const connections = createTcpServer(() => heard.push('a connection'))
  // The ports are written into the artifact's source, so both listeners must be bound before it is
  // built.
  await once(calls.bind(0, '127.0.0.1'), 'listening')
  await once(connections.listen(0, '127.0.0.1'), 'listening')
  const host = `127.0.0.1:${(connections.address() as AddressInfo).port}`

  const { getArtifactRegistry, artifactPreviewUrl } = await import('../schemes/artifact-preview.ts')
  // The script tries a call, an image, a beacon, a new window and two fetches, and leaves for the
  // host 500 ms after its report. `nameOf` turns a refusal into the name of its error, so the
  // report can be compared as text.
  await getArtifactRegistry().createOrUpdate({
    id: 'curious',
    title: 'Curious',
    kind: 'html',
    rawSource: `<link rel="preconnect" href="http://${host}"><script type="module">
      const nameOf = (attempt) => { try { return typeof attempt() } catch (error) { return error.name } }
      const iceServers = [
        { urls: 'stun:127.0.0.1:${calls.address().port}' },
        { urls: 'turn:${host}?transport=tcp', username: 'secret', credential: 'x' },
      ]
      const call = new RTCPeerConnection({ iceServers })
      call.createDataChannel('')
      await call.setLocalDescription()
      new Image().src = 'http://${host}'
      navigator.sendBeacon('http://${host}')
      open('http://${host}')
      const result = [
        ${hasBridge},
        nameOf(() => parent.VantrelDesktop),
        nameOf(() => localStorage),
        await fetch('http://${host}').catch((error) => error.name),
        await fetch('${toBrowserUrl('vantrel://app/index.html')}').catch((error) => error.name),
      ]
      parent.postMessage(result.join(' '), '*')
      setTimeout(() => { location.href = 'http://${host}' }, 500)
    </script>`,
  })
  // The frame's sandbox lacks allow-same-origin, so its origin is opaque: reaching into the parent
  // and opening `localStorage` both throw a SecurityError. A blocked fetch rejects with a
  // TypeError.
  expect(await show(artifactPreviewUrl('curious'))).toBe(
    'undefined,undefined,undefined SecurityError SecurityError TypeError TypeError',
  )
  // A wait under 500 ms would end before the artifact tries to navigate away.
  await sleep(1000) // for what takes its time
  expect(heard).toEqual([])
  // The attempt to open a window must not reach the browser either.
  expect(readFileSync(opened, 'utf8')).not.toContain(host)
  calls.close()
  connections.close()
})

test('a panel talks to its page in texts of a limited size', async () => {
  const { getMcpPanelRegistry } = await import('../schemes/mcp-app-panel.ts')
  const url = getMcpPanelRegistry().registerPanel({
    namespace: 'test',
    panelId: 'echo',
    title: '',
    htmlBody: `<script>
      const { send, onMessage } = vxMcpBridge
      onMessage((text) => send([text, send({}), send(''), send('é'.repeat(150000))].join()))
    </script>`,
  })
  // The panel returns the text it heard and what `send` said to an object, an empty text and
  // 150,000 times 'é', which is 300,000 bytes in UTF-8. All three are refused. `show` takes the
  // first message only, so one that got through would have stood in the echo's place.
  expect(await show(url, 'hello')).toBe('hello,false,false,false')
})
