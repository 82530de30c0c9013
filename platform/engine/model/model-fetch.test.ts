/*
 * Tests `modelFetch` against real servers on the loopback address. The proxy test starts a Node
 * process for each request, while the others run in this one and watch which connections the
 * server sees. Those share the dispatchers that the module keeps, but each server listens on a
 * port of its own.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { askAlone, modelFetch } from './model-fetch.ts'

const run = promisify(execFile)
/**
 * Prints either the answer or the message that `connectionFailure` makes of the error, so the test
 * can read both from the output. In a new process the proxy variables are there from the start.
 */
const script = (url: string) => `
  const { modelFetch } = await import(${JSON.stringify(join(import.meta.dirname, 'model-fetch.ts'))})
  const { connectionFailure } = await import(${JSON.stringify(join(import.meta.dirname, 'failure.ts'))})
  const answer = modelFetch(${JSON.stringify(url)}).then((response) => response.text())
  console.log(await answer.catch((error) => connectionFailure(error, new AbortController().signal).message))`

test('providers are reached through the proxy that Node uses, and a model on this computer without it', async () => {
  const asked: (string | undefined)[] = []
  const server = createServer(({ headers }, response) => response.end(`Hello from ${headers.host}.`))
  // Leads each tunnel to the one server, whatever host was asked for, so `models.example` never
  // has to be looked up. Hosts that begin with `refused` get a 407 instead.
  const proxy = createServer().on('connect', ({ url }, socket) => {
    asked.push(url)
    if (url?.startsWith('refused')) return socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n')
    const model = connect(port, '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'))
    socket.pipe(model).pipe(socket)
  })
  const ports = [server, proxy].map(async (each) => {
    await once(each.listen(0, '127.0.0.1'), 'listening')
    return (each.address() as AddressInfo).port
  })
  const [port = 0, proxyPort] = await Promise.all(ports)
  const env = {
    ...process.env,
    NODE_USE_ENV_PROXY: '1',
    http_proxy: `http://127.0.0.1:${proxyPort}`,
    no_proxy: '127.0.0.1',
  }
  for (const [host, told] of [
    ['models.example', 'Hello from models.example.'],
    [`127.0.0.1:${port}`, `Hello from 127.0.0.1:${port}.`],
    ['refused.example', 'The proxy has refused the connection (HTTP 407).'],
  ] as const) {
    const { stdout } = await run(process.execPath, ['--input-type=module', '-e', script(`http://${host}`)], { env })
    expect(stdout).toContain(told)
  }
  expect(asked).toEqual(['models.example:80', 'refused.example:80'])
  server.close()
  proxy.close()
})

const listen = async (server: Server) => {
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test.each([
  { system: 'Linux', sleep: () => vi.setSystemTime(Date.now() + 3_600_000) },
  // There every clock goes on.
  { system: 'macOS and Windows', sleep: () => vi.advanceTimersByTime(3_600_000) },
])('after a sleep, no request goes out by a connection that may have died: $system', async ({ sleep }) => {
  // Timers stay real, so the sockets work as usual. `setSystemTime` moves the date alone, and
  // `advanceTimersByTime` moves both clocks.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const dead = new WeakSet<object>()
  const open: object[] = []
  // A dead connection takes the request but gets no answer, so reusing one would leave the test
  // hanging.
  const server = createServer(({ socket }, response) => void (dead.has(socket) || response.end('Hello.')))
  const url = await listen(server.on('connection', (socket) => open.push(socket)))
  const ask = async () => (await modelFetch(url)).text()
  // The first connection is free again only after the second request.
  for (let count = 0; count < 3; count++) await ask()
  for (const socket of open) dead.add(socket)
  sleep()
  expect(await ask()).toBe('Hello.')
})

test('a crowded server is asked one thing at a time', async () => {
  let connections = 0
  const server = createServer((_, response) => response.end('Hello.')).on('connection', () => connections++)
  const url = await listen(server)
  // Only the origin counts, so the other paths below are held to one connection as well. Without
  // this, three requests at once could open three.
  askAlone(`${url}/v1/chat/completions`)
  await Promise.all(['a', 'b', 'c'].map(async (path) => (await modelFetch(`${url}/${path}`)).text()))
  expect(connections).toBe(1)
})
