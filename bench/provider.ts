import { fork } from 'node:child_process'
import { once } from 'node:events'
import { TavikRequests } from '#main/inference/tavik/tavik-requests.ts'
import { modelFetch } from '#platform/engine/index.ts'
import { type Figure, median } from './figure.ts'
import { processorTime, readAnswer, startSteadyModel } from './steady-model.ts'

const processes = 4
const answers = 20
/** Answers until the code of a process is compiled, which are read several at a time. */
const warmUp = 30

const readers = {
  provider: askThroughProvider,
  bare: (url: string) => modelFetch(`${url}/chat/completions`),
}

type Times = Record<keyof typeof readers, number[]>

/** The processor time of an answer of 1,000 deltas a second on its way through a provider. */
export async function measureProvider(): Promise<Figure[]> {
  const runs = await Promise.all(Array.from({ length: processes }, timesOfProcess))
  const timeOf = (reader: keyof Times) => median(runs.flatMap((times) => times[reader]))
  const reference = { what: 'a bare reader', value: timeOf('bare') }
  return [{ what: '1,000 deltas through a provider', value: timeOf('provider'), reference }]
}

async function timesOfProcess(): Promise<Times> {
  const { url, end } = await startSteadyModel()
  const child = fork(import.meta.filename, [url])
  const [times] = (await once(child, 'message')) as [Times]
  child.kill()
  end()
  return times
}

async function askThroughProvider(url: string): Promise<Response> {
  const files = { servedBy() {}, clearSession() {} }
  const requests = new TavikRequests(
    { ensureQwen4ServerBaseUrl: async () => url, onTelemetry() {}, onStreamProgress() {} },
    files,
    async (id) => id,
  )
  const asked = { sessionID: 'one', kind: 'primary' as const }
  const outgoing = { ...asked, body: {}, request: new Request(url, { method: 'POST', body: '{}' }) }
  await requests.prepare(outgoing)
  const answer = { ...asked, request: outgoing.request, response: await modelFetch(outgoing.request) }
  requests.receive(answer)
  return answer.response
}

const [, , url] = process.argv
if (process.send && url) {
  const readAtOnce = (reader: keyof Times) =>
    Promise.all(Array.from({ length: 10 }, async () => readAnswer(await readers[reader](url))))
  for (let read = 0; read < warmUp; read += 10) await Promise.all([readAtOnce('provider'), readAtOnce('bare')])

  // Two processes never run equally fast, so both readers take turns in one. Neither always comes after the other.
  const times: Times = { provider: [], bare: [] }
  for (let turn = 0; turn < answers; turn += 2) {
    for (const reader of ['provider', 'bare', 'bare', 'provider'] as const) {
      const answer = await readers[reader](url)
      times[reader].push(await processorTime(() => readAnswer(answer)))
    }
  }
  process.send(times)
}
