import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import { SidecarPortUnavailableError } from './sidecar-errors.ts'

export interface PortSearch {
  readonly preferredPort?: number
  /** First and last port to try. Without a range the system chooses. */
  readonly range?: readonly [number, number]
  /** Whom the port is for, in messages. */
  readonly label?: string
}

/** A port of 127.0.0.1 that nobody listens on: the preferred one when it's free. */
export async function findFreeLocalPort(search: PortSearch = {}): Promise<number> {
  const { preferredPort, range, label = 'HTTP sidecar' } = search
  if (preferredPort && (await isPortAvailable(preferredPort))) return preferredPort
  if (!range) {
    return listenOn(0).catch((error: Error) => {
      const message = `Failed to allocate ephemeral loopback port for ${label}: ${error.message}`
      throw new SidecarPortUnavailableError({ sidecarName: label, message })
    })
  }
  const [first, last] = range
  for (let port = first; port <= last; port++) if (await isPortAvailable(port)) return port
  const message = `No free localhost port available in range ${first}..${last} for ${label}.`
  throw new SidecarPortUnavailableError({ sidecarName: label, message })
}

const isPortAvailable = (port: number): Promise<boolean> =>
  listenOn(port).then(
    () => true,
    () => false,
  )

/** Listens for a moment, and gives the port. */
async function listenOn(port: number): Promise<number> {
  const server = createServer().listen(port, '127.0.0.1')
  await once(server, 'listening')
  const { port: found } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return found
}
