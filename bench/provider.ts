import { fork } from 'node:child_process'
import { once } from 'node:events'
import { TavikRequests } from '#main/inference/tavik/tavik-requests.ts'
import { modelFetch } from '#platform/engine/index.ts'
import { type Figure, median } from './figure.ts'
import { processorTime, readAnswer, startSteadyModel } from './steady-model.ts'

const processes = 3 // of each reader
const answers = 25
/** Answers until the code of a process is compiled. */
const warmUp = 10

/** All read at the same time, so that whatever else the machine does slows down both kinds. */
const readers = {
  provider: askThroughProvider,
  bare: (url: string) => modelFetch(`${url}/chat/completions`),
}

/** The processor time of an answer of 1,000 deltas a second on its way through a provider. */
export async function measureProvider(): Promise<Figure[]> {
  const { url, end } = await startSteadyModel()
  const [value, bare] = await Promise.all([timeOf('provider', url), timeOf('bare', url)])
  end()
  return [{ what: '1,000 deltas through a provider', value, reference: { what: 'a bare reader', value: bare } }]
}

async function timeOf(reader: keyof typeof readers, url: string): Promise<number> {
  const runs = Array.from({ length: processes }, async () => {
    const child = fork(import.meta.filename, [reader, url])
    const [times] = (await once(child, 'message')) as [number[]]
    child.kill()
    return times.slice(warmUp)
  })
  return median((await Promise.all(runs)).flat())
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

const [, , reader, url] = process.argv
if (url && (reader === 'provider' || reader === 'bare')) {
  const times: number[] = []
  while (times.length < answers) {
    const answer = await readers[reader](url)
    times.push(await processorTime(() => readAnswer(answer)))
  }
  process.send?.(times)
}
