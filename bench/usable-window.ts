/*
 * Compares how long the built program takes to a usable window with how long a bare browser window
 * takes to its first paint. A temporary home is first given one chat, then both are opened in
 * turns on that same home, and the medians are reported. Each opening has to end completely before
 * the next begins, because they share profiles on disk.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { findBrowser } from '#platform/shell/browser/find.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { builtProgram, startProgram } from '#test/program.ts'
import { type Figure, median } from './figure.ts'

const runs = 5
const root = path.dirname(import.meta.dirname)
const reporter = path.join(root, 'dist/main/report-usable.js') // from report-usable.ts, built with the program
const cache = path.join(root, 'node_modules/.cache/node') // it must not cost time

/** From the start of the process until a person sees their chats and can write. */
export async function measureUsableWindow(): Promise<Figure[]> {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-bench-'))
  await haveChat(home)
  const [program, empty]: [number[], number[]] = [[], []]
  // Six rounds for five runs, since the first is left out of the medians.
  for (let run = 0; run <= runs; run++) {
    program.push(await openProgram(home))
    empty.push(await openEmptyWindow(home))
  }
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
  // The first of each had to set up its profile.
  const [value, reference] = [median(program.slice(1)), median(empty.slice(1))]
  return [{ what: 'Start to a usable window', value, reference: { what: 'an empty window', value: reference } }]
}

/**
 * Leaves a finished chat in the home, so that the measured starts have one to show. The listener
 * is set before the message is submitted, or a quick ending could be missed.
 */
async function haveChat(home: string) {
  const model = await startChatModelPeer({ aside: () => ['Good morning.'] })
  const program = await startProgram(home, { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') })
  await program.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent(({ kind }) => kind === 'ended' && resolve())
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: 'Good morning' })
  })`)
  await program.quit()
  await model.close()
}

/** As an installed program starts, without the checks of `npm start`. */
async function openProgram(home: string): Promise<number> {
  // The reporter is loaded ahead of the program. The output is there once the process has exited
  // by itself; after 60 seconds it is killed and the call fails.
  const { stdout } = await promisify(execFile)(process.execPath, ['--import', reporter, builtProgram], {
    timeout: 60_000,
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: path.join(home, '.config'), NODE_COMPILE_CACHE: cache },
  })
  const time = Number.parseFloat(stdout)
  // Put this way round, the test also catches the NaN of an output that doesn't begin with a
  // number.
  if (!(time > 0)) throw new Error(`The program has told no time, but: ${stdout.trim() || 'nothing'}`)
  return time
}

/** A window of the same browser with nothing but a letter, which tells when it was painted. */
async function openEmptyWindow(home: string): Promise<number> {
  // The letter is needed because an empty page reports no paint. The sum is in milliseconds since
  // the epoch, so it can be compared with Date.now() here.
  const page = `<title>Empty</title>x<script>
    new PerformanceObserver((list) => {
      const [paint] = list.getEntries()
      fetch('/painted', { method: 'POST', body: performance.timeOrigin + paint.startTime })
    }).observe({ type: 'paint', buffered: true })
  </script>`
  const painted = Promise.withResolvers<number>()
  const server = createServer(async (request, response) => {
    response.setHeader('content-type', 'text/html').end(page)
    if (request.url === '/painted') painted.resolve(Number((await request.toArray()).join('')))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')

  const { port } = server.address() as AddressInfo
  // With a profile of its own, the browser can't hand the address over to one that is already
  // running.
  const profile = `--user-data-dir=${path.join(home, 'empty')}`
  // Chromium refuses to start as root with its sandbox on.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  const start = Date.now()
  const flags = [profile, '--no-first-run', '--no-default-browser-check', ...asRoot, `--app=http://127.0.0.1:${port}/`]
  const browser = spawn(findBrowser()!, flags, { stdio: 'ignore' })
  const end = await painted.promise
  browser.kill()
  // Until it has exited, the browser may still hold the profile that the next run needs.
  await once(browser, 'exit')
  server.close()
  return end - start
}
