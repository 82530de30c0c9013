import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'

export interface Display {
  /** The value for `DISPLAY`. */
  name: string
  /** The window manager acts only now and then, like that of a busy computer, until the result is called. */
  slowDown(): () => void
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
    slowDown() {
      const wake = () => manager.kill('SIGCONT')
      const hold = () => manager.kill('SIGSTOP')
      hold()
      const turns = setInterval(() => {
        wake()
        setTimeout(hold, 15)
      }, 315)
      return () => {
        clearInterval(turns)
        setTimeout(wake, 50)
      }
    },
    close() {
      manager.kill()
      server.kill()
    },
  }
}
