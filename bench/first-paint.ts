import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { findBrowser } from '#platform/shell/browser/find.ts'
import { type Figure, median } from './figure.ts'

const runs = 5
const root = path.dirname(import.meta.dirname)
const setUp = path.join(root, 'scripts/set-up.mjs')
const reporter = path.join(root, 'dist/main/report-paint.js') // from report-paint.ts, built with the program
const cache = path.join(root, 'node_modules/.cache/node') // it must not cost time

/** From the start of the process to the first picture of the page, as a person waits for it. */
export async function measureFirstPaint(): Promise<Figure[]> {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-bench-'))
  const [program, empty]: [number[], number[]] = [[], []]
  for (let run = 0; run <= runs; run++) {
    program.push(await startProgram(home))
    empty.push(await openEmptyWindow(home))
  }
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
  // The first of each had to set up its profile.
  const [value, reference] = [median(program.slice(1)), median(empty.slice(1))]
  return [{ what: 'Start to first paint', value, reference: { what: 'an empty window', value: reference } }]
}

/** Does what `npm start` does. */
async function startProgram(home: string): Promise<number> {
  const { stdout } = await promisify(execFile)(process.execPath, ['--import', reporter, setUp, 'start'], {
    timeout: 60_000,
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: path.join(home, '.config'), NODE_COMPILE_CACHE: cache },
  })
  const time = Number.parseFloat(stdout)
  if (!(time > 0)) throw new Error(`The program has told no first paint, but: ${stdout.trim() || 'nothing'}`)
  return time
}

/** A window of the same browser with nothing but a letter, which tells when it was painted. */
async function openEmptyWindow(home: string): Promise<number> {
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
  const profile = `--user-data-dir=${path.join(home, 'empty')}`
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  const start = Date.now()
  const flags = [profile, '--no-first-run', '--no-default-browser-check', ...asRoot, `--app=http://127.0.0.1:${port}/`]
  const browser = spawn(findBrowser()!, flags, { stdio: 'ignore' })
  const end = await painted.promise
  browser.kill()
  await once(browser, 'exit')
  server.close()
  return end - start
}
