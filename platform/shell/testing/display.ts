import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'

export interface Display {
  /** The value for `DISPLAY`. */
  name: string
  close(): void
}

/** A virtual display with a small window manager, for what headless browsers don't do: states, focus, real keys. */
export async function startDisplay(): Promise<Display> {
  // The server chooses a free number itself and writes it to the pipe.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(server.stdio[3]!, 'data')
  const name = `:${String(number).trim()}`
  const manager = spawn('openbox', { stdio: 'ignore', env: { ...process.env, DISPLAY: name } })
  await sleep(300) // it tells nobody that it is ready
  return {
    name,
    close() {
      manager.kill()
      server.kill()
    },
  }
}
