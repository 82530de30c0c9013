import { fork } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readResponse } from '#platform/engine/model/read-response.ts'

const deltas = 1000

/**
 * A model that answers with 1,000 deltas in a second, whatever it is asked. It has a process of its own, so that the work
 * of writing the answer isn't counted.
 */
export async function startSteadyModel(): Promise<{ url: string; end: () => void }> {
  const model = fork(import.meta.filename, ['model'])
  const [port] = (await once(model, 'message')) as [number]
  return { url: `http://127.0.0.1:${port}/v1`, end: () => void model.kill() }
}

/** Milliseconds of processor time in this process. */
export async function processorTime(work: () => Promise<unknown>): Promise<number> {
  const start = process.cpuUsage()
  await work()
  const { user, system } = process.cpuUsage(start)
  return (user + system) / 1000
}

/** Does nothing but what every client of a model has to: cuts the stream into its events and parses them. */
export function readAnswer(answer: Response): Promise<void> {
  return readResponse(answer, () => false, new AbortController().signal)
}

if (process.argv[2] === 'model') {
  process.on('disconnect', () => process.exit())
  const event = (delta: object, finish_reason: string | null = null) => {
    const chunk = { id: 'chatcmpl-1', object: 'chat.completion.chunk', created: 1, model: 'qwen4-35b-a3b' }
    return `data: ${JSON.stringify({ ...chunk, choices: [{ index: 0, delta, finish_reason }] })}\n\n`
  }
  const word = event({ content: ' word' })
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const start = performance.now()
    let sent = 0
    const timer = setInterval(() => {
      for (const due = Math.min(deltas, performance.now() - start); sent < due; sent++) response.write(word)
      if (sent < deltas) return
      clearInterval(timer)
      response.end(`${event({}, 'stop')}data: [DONE]\n\n`)
    }, 1)
  }).listen(0, '127.0.0.1', () => process.send?.((server.address() as AddressInfo).port))
}
