import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'

const run = promisify(execFile)
const script = (url: string) => `
  const { modelFetch } = await import(${JSON.stringify(join(import.meta.dirname, 'model-fetch.ts'))})
  console.log(await (await modelFetch(${JSON.stringify(url)})).text())`

test('providers are reached through the proxy that Node uses, and a model on this computer without it', async () => {
  const asked: (string | undefined)[] = []
  const server = createServer(({ headers }, response) => response.end(`Hello from ${headers.host}.`))
  const proxy = createServer().on('connect', ({ url }, socket) => {
    asked.push(url)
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
  for (const host of ['models.example', `127.0.0.1:${port}`]) {
    const { stdout } = await run(process.execPath, ['--input-type=module', '-e', script(`http://${host}`)], { env })
    expect(stdout).toContain(`Hello from ${host}.`)
  }
  expect(asked).toEqual(['models.example:80'])
  server.close()
  proxy.close()
})
