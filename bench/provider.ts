import { TavikRequests } from '#main/inference/tavik/tavik-requests.ts'
import { modelFetch } from '#platform/engine/index.ts'
import { type Figure, median } from './figure.ts'
import { processorTime, readToEnd, startSteadyModel } from './steady-model.ts'

const rounds = 5

/** The processor time of an answer of 1,000 deltas a second on its way through a provider. */
export async function measureProvider(): Promise<Figure[]> {
  const { url, end } = await startSteadyModel()
  const [provider, bare]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    bare.push(await timeOfReading(await modelFetch(`${url}/chat/completions`)))
    provider.push(await timeOfReading(await askThroughProvider(url)))
  }
  end()
  const reference = { what: 'a bare reader', value: median(bare) }
  return [{ what: '3,000 deltas through a provider', value: median(provider), reference }]
}

const timeOfReading = (answer: Response) => processorTime(() => readToEnd(answer))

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
