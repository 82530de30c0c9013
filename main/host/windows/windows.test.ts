import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { toBrowserUrl } from '#platform/shell/urls.ts'

vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 })

const folder = mkdtempSync(path.join(tmpdir(), 'windows-'))
const opened = path.join(folder, 'opened')
/** Everything that anybody asks of the machine itself. */
const requests: string[] = []
const server = createServer((request, response) => {
  response.writeHead(request.url === '/missing' ? 404 : 200, { 'content-type': 'text/html' }).end('<h1>Elsewhere</h1>')
})
server.on('connection', () => requests.push('a connection'))
let web: string
let app: LaunchedApp
let page: ShellPage

beforeAll(async () => {
  // Stands in for the person's browser.
  writeFileSync(path.join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${opened}\n`)
  chmodSync(path.join(folder, 'xdg-open'), 0o700)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  web = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  app = await launchApp({
    script: path.join(import.meta.dirname, 'window-program.fixture.ts'),
    env: { PATH: `${folder}:${process.env.PATH}` },
  })
  page = (await app.firstWindow()).page
  await driver(page).waitFor('h1')
})
beforeEach(() => {
  requests.length = 0
})
afterAll(async () => {
  await app.close()
  server.close()
})

const hasBridge = `[typeof VantrelDesktop, typeof desktopCompatBridge, typeof __VANTREL_WORLDWRIGHT_HOST__].join()`

test("the program's page has its bridge, and no script can change it", async () => {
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
  await vi.waitFor(() =>
    expect(existsSync(opened) && readFileSync(opened, 'utf8').split('\n').sort()).toEqual([
      '',
      `${web}/link`,
      `${web}/window`,
    ]),
  )
  expect([page.url, requests]).toEqual([address, []])
})

test('a second window opens beside the first, with a page from the development server', async () => {
  process.env.VX_RENDERER_URL = web
  const next = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await page.run('VantrelDesktop.window.openNewWindow()')
  const second = await next
  await driver(second.page).waitFor('h1', 'Elsewhere')
  expect(await second.page.run(`[VantrelDesktop.initialState.origin, ${hasBridge}]`)).toEqual([
    web,
    'object,object,object',
  ])

  delete process.env.VX_RENDERER_URL
  second.close()
})

test('a page that its server does not have is replaced by the built one', async () => {
  process.env.VX_RENDERER_URL = `${web}/missing`
  const { createDesktopWindow } = await import('./desktop-window.ts')
  const window = createDesktopWindow({ kind: 'additional', entryHtml: 'index.html?mode=popout' })
  await vi.waitFor(() => expect(window.page.url).toBe('vantrel://app/index.html?mode=popout'), 10_000)
  delete process.env.VX_RENDERER_URL
  window.close()
})

test('whatever else a window shows gets no bridge', async () => {
  const { createDesktopWindow } = await import('./desktop-window.ts')
  const window = createDesktopWindow({ kind: 'additional' })
  await driver(window.page).waitFor('h1', 'Vantrel')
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
  const calls = createSocket('udp4').on('message', () => requests.push('a call'))
  await once(calls.bind(0, '127.0.0.1'), 'listening')
  const { getArtifactRegistry, artifactPreviewUrl } = await import('../schemes/artifact-preview.ts')
  await getArtifactRegistry().createOrUpdate({
    id: 'curious',
    title: 'Curious',
    kind: 'html',
    rawSource: `<link rel="preconnect" href="${web}"><script type="module">
      const nameOf = (attempt) => { try { return typeof attempt() } catch (error) { return error.name } }
      const iceServers = [
        { urls: 'stun:127.0.0.1:${calls.address().port}' },
        { urls: 'turn:${web.slice(7)}?transport=tcp', username: 'secret', credential: 'x' },
      ]
      const call = new RTCPeerConnection({ iceServers })
      call.createDataChannel('')
      const ended = new Promise((done) => {
        call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && done()
      })
      await call.setLocalDescription()
      new Image().src = '${web}/image'
      navigator.sendBeacon('${web}/beacon')
      open('${web}/open')
      const result = [
        ${hasBridge},
        nameOf(() => parent.VantrelDesktop),
        nameOf(() => localStorage),
        await fetch('${web}/fetch').catch((error) => error.name),
        await fetch('${toBrowserUrl('vantrel://app/index.html')}').catch((error) => error.name),
      ]
      await ended
      location.href = '${web}/leave'
      setTimeout(() => parent.postMessage(result.join(' '), '*'), 300)
    </script>`,
  })
  expect(await show(artifactPreviewUrl('curious'))).toBe(
    'undefined,undefined,undefined SecurityError SecurityError TypeError TypeError',
  )
  expect(requests).toEqual([])
  calls.close()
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
  expect(await show(url, 'hello')).toBe('hello,false,false,false')
})
