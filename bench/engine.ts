/*
 * Measures two costs of the agent engine against a test model: getting a prompt out with a long
 * history behind it, and taking in a streamed answer. Each part starts an engine on its own
 * database, so the history written for the first doesn't slow the second. Both hook into the
 * outgoing HTTP request, one to note the time and the other to send the request elsewhere.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { newID } from '#platform/engine/ids.ts'
import { modelFetch } from '#platform/engine/index.ts'
import type { StoredMessage } from '#platform/engine/parts.ts'
import { openStore } from '#platform/engine/store/store.ts'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { type Figure, median } from './figure.ts'
import { processorTime, readAnswer, startSteadyModel } from './steady-model.ts'

const steps = 500 // of four messages each
const prompts = 40
const answers = 15

/** What the agent engine adds to the time of a model. */
export async function measureEngine(): Promise<Figure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-bench-'))
  try {
    return [await measurePrompt(path.join(folder, 'prompt.db')), await measureAnswer(path.join(folder, 'answer.db'))]
  } finally {
    await rm(folder, { recursive: true })
  }
}

/** From the prompt to the request, which holds 2,000 earlier messages. */
async function measurePrompt(database: string): Promise<Figure> {
  // Shared by the hook, which sets it when a request leaves, and the loop below, which reads it
  // after the answer. That keeps the answer itself out of the measured time.
  let leftAt = 0
  const engine = await startTestEngine({
    database,
    model: { limit: { context: 1_000_000, output: 1000 } },
    answers: Array.from({ length: prompts }, () => ['Done.']),
    plugin: ({ session }) =>
      session.hook('http.request', () => {
        leftAt = performance.now()
      }),
  })
  // The history goes straight into the engine's database file through a second store, which is
  // closed before the first prompt. The engine has to be started by then, since the messages need
  // its session ID.
  const { close, transcript, write } = openStore(database)
  write(() => {
    for (let step = 0; step < steps; step++) {
      for (const message of stepOfWork(step)) transcript.append(engine.sessionID, message)
    }
  })
  close()

  const [times, writing]: [number[], number[]] = [[], []]
  for (let prompt = 0; prompt < prompts; prompt++) {
    const start = performance.now()
    await engine.ask('And the next one?')
    times.push(leftAt - start)
    const { body } = engine.model.requests.at(-1)!
    // Serialising the same body once more shows how much of the time no engine could avoid.
    const writingStart = performance.now()
    JSON.stringify(body)
    writing.push(performance.now() - writingStart)
  }
  await engine.close()
  const reference = { what: 'writing its JSON', value: median(writing) }
  return { what: 'Prompt to request, 2,000 messages', value: median(times), reference }
}

/**
 * A user's request, a tool call with 25 lines of output, a text answer and a short reply: 500
 * steps make the 2,000 messages.
 */
function stepOfWork(number: number): StoredMessage[] {
  const time = { created: Date.now(), completed: Date.now() }
  const answer = { type: 'assistant', agent: 'build', model: { providerID: 'test', id: 'small' }, time } as const
  const input = { path: `src/part-${number}.ts` }
  const content = [{ type: 'text', text: '  return parts.filter((part) => part.id !== id)\n'.repeat(25) }] as const
  const state = { status: 'completed', input, content } as const
  return [
    { type: 'user', id: newID('msg'), text: 'Look at the next part and say what it does.', time },
    { ...answer, id: newID('msg'), content: [{ type: 'tool', id: `call_${number}`, name: 'read', state, time }] },
    { ...answer, id: newID('msg'), content: [{ type: 'text', text: 'It takes a part out of the list. '.repeat(10) }] },
    { type: 'user', id: newID('msg'), text: 'Good.', time },
  ]
}

/** The processor time of an answer of 1,000 deltas a second: read, stored and told. */
async function measureAnswer(database: string): Promise<Figure> {
  const model = await startSteadyModel()
  const engine = await startTestEngine({
    database,
    plugin: ({ session }) =>
      session.hook('http.request', (event) => {
        // The engine's own method, headers and body are kept and just the address changes, so that
        // the steady model answers.
        event.request = new Request(`${model.url}/chat/completions`, event.request)
      }),
  })
  const [told, bare]: [number[], number[]] = [[], []]
  for (let answer = 0; answer < answers; answer++) {
    // Both readers take a turn in each round, so a change in the machine's load touches both
    // medians.
    bare.push(await processorTime(async () => readAnswer(await modelFetch(`${model.url}/chat/completions`))))
    told.push(await processorTime(() => engine.ask('Go on')))
  }
  await engine.close()
  model.end()
  const reference = { what: 'a bare reader', value: median(bare) }
  return { what: '1,000 deltas through the engine', value: median(told), reference }
}
