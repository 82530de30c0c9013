/*
 * Fetches from servers on this computer while the environment names a proxy, once for each way in
 * which exceptions may be set already.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { EnvHttpProxyAgent, fetch } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { spareProxy } from './spare-proxy.ts'

afterEach(() => vi.unstubAllEnvs())

test.for<NodeJS.ProcessEnv>([{}, { NO_PROXY: 'intranet' }, { no_proxy: '' }, { no_proxy: '*' }])(
  'what goes to this computer passes no proxy, with %j',
  async (given) => {
    // Both spellings are cleared first, so that only the given one counts, whatever the machine
    // has set.
    const env = { http_proxy: 'http://127.0.0.1:9', no_proxy: undefined, NO_PROXY: undefined, ...given }
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
    // Has to come before the agent is made, which reads these variables.
    spareProxy(process.env)
    const dispatcher = new EnvHttpProxyAgent()
    for (const host of ['127.0.0.1', '::1']) {
      const server = createServer((_, response) => response.end('here')).listen(0, host)
      await new Promise((resolve) => server.on('listening', resolve))
      const { port } = server.address() as AddressInfo
      // In a URL an IPv6 address needs brackets, or its colons would be mixed up with the port's.
      const answer = await fetch(`http://${host === '::1' ? '[::1]' : host}:${port}`, { dispatcher })
      expect(await answer.text()).toBe('here')
      server.close()
    }
  },
)
