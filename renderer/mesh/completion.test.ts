/*
 * Runs one completion against a stubbed `fetch` and checks that an error in the stream ends it as
 * a failure, after the text that came before.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { completion } from './completion.ts'

const request = { id: '1', model: 'm', tier: 'auto', temperature: 1, maxTokens: 9, prompt: 'Hello' } as const

test('a model that fails in the middle of its answer is no success', async () => {
  const pieces = [{ choices: [{ delta: { content: 'Half' } }] }, { error: { message: 'Overloaded' } }]
  const events = pieces.map((piece) => `data: ${JSON.stringify(piece)}\n\n`).join('')
  // The content type leads past the branch for JSON to the one that reads events.
  vi.stubGlobal('fetch', async () => new Response(events, { headers: { 'content-type': 'text/event-stream' } }))
  onTestFinished(() => void vi.unstubAllGlobals())
  const told: unknown[] = []
  const run = completion(request).start((news) => told.push(news))
  // `start` only gives an effect; nothing is sent until it runs.
  await Effect.runPromise(run as Effect.Effect<unknown>)
  expect(told).toMatchObject([
    { _tag: 'ReceivedPgDelta', text: 'Half' },
    { _tag: 'FailedPgStream', reason: 'Overloaded' },
  ])
})
