import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'

/** A process that sends back every line that it gets: what messages cost on this machine without a browser. */
export function startEcho() {
  const child = spawn(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]()
  return {
    /** Sends the messages at once and waits until all are back. */
    async exchange(messages: unknown[]): Promise<void> {
      child.stdin.write(messages.map((message) => `${JSON.stringify(message)}\n`).join(''))
      for (const _ of messages) JSON.parse((await lines.next()).value ?? '')
    },
    end: () => child.stdin.end(),
  }
}
