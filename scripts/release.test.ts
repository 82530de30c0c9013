/*
 * Writes a real release into a temporary folder, checks which package files it kept, then runs it
 * as an installed program would run. The release is built once as rc16 and then relabelled rc15,
 * so that the feed, served from the same folder, offers a newer version to the program under test.
 * A model peer plays the agent's model, and the page is driven through the browser's debugging
 * port. The steps build on each other through the shared `folder`, `release`, `home` and
 * `running`, so their order matters.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import {
  createReadStream,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { claudeSdkLock } from '#main/delegates/claude/sdk-package.ts'
import { pdf } from '#main/tools/pdf/pdf.fixture.ts'
import { findBrowser } from '#platform/shell/browser/find.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { root } from './project.ts'
import { writeRelease } from './release.ts'
import { leftBehind } from './release-packages.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-release-'))
const release = path.join(folder, 'release')
const home = path.join(folder, 'home')
/**
 * Serves whatever `writeRelease` put into `feed`. A file that can't be read ends the connection
 * instead of giving a status. It listens only once the test has asked for a port.
 */
const feed = createServer((request, response) => {
  createReadStream(path.join(release, 'feed', request.url!))
    .on('error', () => response.destroy())
    .pipe(response)
})
let running: ChildProcess | undefined

afterAll(async () => {
  // `exitCode` is null while the child runs, so a test that failed halfway leaves no program
  // behind.
  if (running?.exitCode === null) running.kill('SIGKILL')
  feed.close()
  // Processes that are just ending may still write here, hence the retries.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** All programs of this machine but Node, what comes with it, and those that read PDFs. The browser also has a port. */
function programsOfPeople(): string {
  const bin = path.join(folder, 'bin')
  mkdirSync(bin)
  for (const name of readdirSync('/usr/bin')) {
    // `chromium` must be skipped as well: writing the script below through a link of that name
    // would hit the system's own file.
    if (/^(node|nodejs|npm|npx|corepack|chromium|pdf.*)$/.test(name)) continue
    symlinkSync(path.join('/usr/bin', name), path.join(bin, name))
  }
  // Port 0 lets the browser pick a free one, which it then writes into its profile folder. With
  // `exec`, signals reach the browser and not a shell.
  const browser = `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`
  writeFileSync(path.join(bin, 'chromium'), browser, { mode: 0o755 })
  return bin
}

/** The first window's page. */
async function openPage(): Promise<Page> {
  const portFile = path.join(home, '.config/Vantrel/browser/DevToolsActivePort')
  await vi.waitUntil(() => existsSync(portFile), 60_000)
  // The first line of the file is the port.
  const [port] = readFileSync(portFile, 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const context = browser.contexts()[0]!
  const page = context.pages()[0] ?? (await context.waitForEvent('page', { timeout: 60_000 }))
  await page.waitForFunction('globalThis.VantrelDesktop', undefined, { timeout: 60_000 })
  return page
}

test('a release works without Node and npm, finds a newer one and is that after a restart', async () => {
  // The port has to be known before the release is written, because the build info inside it
  // carries the feed's address.
  feed.listen(0, '127.0.0.1')
  await once(feed, 'listening')
  const address = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`
  const { privateKey } = generateKeyPairSync('ed25519')
  await writeRelease(release, { version: '1.0.0-rc16', channel: 'production', build: 0, feed: address, privateKey })

  const versions = path.join(release, 'vantrel/versions')
  const packages = (folder: string, name: string, pattern: string) =>
    globSync(`{.,platform/quorlix}/node_modules/${name}/${pattern}`, { cwd: folder })
  for (const [name, patterns] of Object.entries(leftBehind)) {
    for (const pattern of patterns) {
      // A pattern that matches nothing in the source would make the next check pass without
      // proving anything.
      expect(packages(root, name, pattern), `${name}/${pattern}`).not.toEqual([])
      const kept = packages(path.join(versions, '1.0.0-rc16'), name, pattern)
      // Declaration files on a path with `typescript6` may stay, such as those ending in `.d.ts`
      // or `.d.mts`.
      expect(kept.filter((file) => !/typescript6.*\.d\.\w*ts$/.test(file))).toEqual([])
    }
  }

  const claudeSdk = readFileSync(path.join(versions, '1.0.0-rc16', claudeSdkLock), 'utf8')
  expect(claudeSdk).toMatch(/"resolved": "https?:.*\.tgz"/) // there is no npm to ask

  const licences = readFileSync(path.join(versions, '1.0.0-rc16/LICENCES.txt'), 'utf8')
  expect(licences).toMatch(/llama\.cpp\s+MIT License\s+Copyright .* The ggml authors/)

  // The one before it.
  const info = path.join(versions, '1.0.0-rc15/resources/build-info.json')
  // The feed's archive is already packed, so it still holds rc16 when the unpacked folder becomes
  // rc15. The build info and `current` have to follow, since the launcher starts the folder that
  // `current` names.
  renameSync(path.join(versions, '1.0.0-rc16'), path.join(versions, '1.0.0-rc15'))
  writeFileSync(info, readFileSync(info, 'utf8').replace('rc16', 'rc15'))
  writeFileSync(path.join(versions, 'current'), '1.0.0-rc15')

  const code = `return [await tools.read_pdf({ path: 'a.pdf' }), await tools.lsp.diagnostics({ paths: ['a.ts'] })]`
  // The first answer calls the tools, the second ends the turn, so the results of the tools arrive
  // in the second request.
  const model = await startChatModelPeer({ answers: [[{ call: 'execute_batch', input: { code } }], ['Done.']] })
  onTestFinished(() => model.close())
  mkdirSync(home)
  const env = { PATH: programsOfPeople(), HOME: home, VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') }
  expect(() => execFileSync('sh', ['-c', 'command -v node npm'], { env })).toThrow()
  const startedIn = path.join(folder, 'started-in')
  const start = () => {
    // This throws if the folder exists, so it has to be removed between the two starts.
    mkdirSync(startedIn)
    return spawn(path.join(release, 'vantrel/vantrel'), ['--headless'], { cwd: startedIn, env, stdio: 'inherit' })
  }
  const logFile = path.join(home, '.config/vantrel/logs/desktop.log')
  // Empty until the program has made its log, so that waiting can begin at once.
  const log = () => (existsSync(logFile) ? readFileSync(logFile, 'utf8') : '')

  running = start()
  await vi.waitUntil(() => log().includes('Vantrel Desktop v1.0.0-rc15 starting'), 60_000)
  const page = await openPage()
  rmSync(startedIn, { recursive: true }) // threads and servers that start later must not need it
  const askState = () => page.evaluate<{ git?: { cwd?: string } }>(`VantrelDesktop.ide.invoke('ideGetState', {})`)
  // `waitUntil` gives the first truthy value, so an answer without `cwd` is asked for again.
  const cwd = await vi.waitUntil(async () => (await askState()).git?.cwd) // known once git has been asked
  writeFileSync(path.join(cwd, 'a.pdf'), pdf(['BT /F1 12 Tf 72 700 Td (A heron) Tj ET']))
  writeFileSync(path.join(cwd, 'a.ts'), "export const legs: number = 'two'")
  // The listener comes before the message, or a quick end could be missed. `evaluate` waits for
  // the promise.
  await page.evaluate(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => event.kind === 'ended' && resolve())
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: 'Look at both files.' })
  })`)
  // Index 1 is the request after the tool call. The `s` flag lets the match run across lines, from
  // the PDF's text to the type error.
  expect(model.requests[1]!.body.messages.at(-1).content).toMatch(/A heron.*TS2322/s)

  await vi.waitUntil(() => existsSync(path.join(versions, '1.0.0-rc16')), 200_000)
  running.kill()
  // The old process must be gone before the next one starts on the same home.
  await once(running, 'exit')

  running = start()
  await vi.waitUntil(() => log().includes('Vantrel Desktop v1.0.0-rc16 starting'), 60_000)
  running.kill()
  // Code 0 and no signal mean that the program handled SIGTERM itself and ended in order.
  expect(await once(running, 'exit')).toEqual([0, null])
}, 300_000)
