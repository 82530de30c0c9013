import { fork } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { TavikRequests } from '#main/inference/tavik/tavik-requests.ts'
import { modelFetch } from '#platform/engine/index.ts'
import { type Figure, median } from './figure.ts'

const deltas = 3000
const rounds = 5

/** The processor time of an answer of 1,000 deltas a second on its way through a provider. */
export async function measureProvider(): Promise<Figure[]> {
  const model = fork(import.meta.filename, ['model'])
  const [port] = (await once(model, 'message')) as [number]
  const url = `http://127.0.0.1:${port}/v1`
  const [provider, bare]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    bare.push(await timeOfReading(() => modelFetch(`${url}/chat/completions`)))
    provider.push(await timeOfReading(() => askThroughProvider(url)))
  }
  model.kill()
  const reference = { what: 'a bare reader', value: median(bare) }
  return [{ what: '3,000 deltas through a provider', value: median(provider), reference }]
}

async function askThroughProvider(url: string): Promise<Response> {
  const files = { servedBy() {}, clearSession() {} }
  const requests = new TavikRequests(
    { ensureQwen4ServerBaseUrl: async () => url, onTelemetry() {}, onStreamProgress() {} },
    files,
    async (id) => id,
  )
  const asked = { sessionID: 'one', kind: 'primary' as const }
  const outgoing = { ...asked, request: new Request(url, { method: 'POST', body: '{}' }) }
  await requests.prepare(outgoing)
  const answer = { ...asked, request: outgoing.request, response: await modelFetch(outgoing.request) }
  requests.receive(answer)
  return answer.response
}

/** Milliseconds. */
async function timeOfReading(ask: () => Promise<Response>): Promise<number> {
  const { body } = await ask()
  const start = process.cpuUsage()
  const reader = body!.getReader()
  while (!(await reader.read()).done);
  const { user, system } = process.cpuUsage(start)
  return (user + system) / 1000
}

/** In a process of its own: what it takes to write the answer isn't counted. */
if (process.argv[2] === 'model') {
  const chunk = { id: 'chatcmpl-1', object: 'chat.completion.chunk', created: 1, model: 'qwen4-35b-a3b' }
  const event = `data: ${JSON.stringify({ ...chunk, choices: [{ index: 0, delta: { content: ' word' }, finish_reason: null }] })}\n\n`
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const start = performance.now()
    let sent = 0
    const timer = setInterval(() => {
      for (const due = Math.min(deltas, performance.now() - start); sent < due; sent++) response.write(event)
      if (sent < deltas) return
      clearInterval(timer)
      response.end('data: [DONE]\n\n')
    }, 1)
  }).listen(0, '127.0.0.1', () => process.send?.((server.address() as AddressInfo).port))
}
