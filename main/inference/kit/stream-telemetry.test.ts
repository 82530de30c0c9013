/*
 * Checks the arithmetic of the speeds on fixed times, then sends small made-up answers through the
 * capture and compares what the listeners hear. The bodies pass through `measure`, which also
 * makes sure that measuring leaves the text as it was. The last test depends on real time, since
 * progress is held back by a clock.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { InferenceTelemetry, StreamProgress } from '../../host/ipc/telemetry.ts'
import { buildInferenceTelemetry } from './build-telemetry.ts'
import { captureStreamTelemetry, type StreamTelemetryOptions } from './stream-telemetry.ts'

const counted = { promptTokens: 100, cachedTokens: 0, completionTokens: 11, reasoningTokens: 0 }

// With 11 tokens, the first row expects ten steps in the 1000 ms between first and last token, so
// 10 a second. Where these times are missing or only 1 ms apart, all 11 are spread over the whole
// 2000 ms, which gives 5.5. In the last row the server's own figures win, and its 120 cached
// tokens are held to the 100 of the prompt.
test.each([
  [
    { start: 0, firstToken: 200, lastToken: 1200, end: 1500 },
    {},
    { decodeTokPerSec: 10, prefillMs: 200, decodeMs: 1000, elapsedMs: 1500 },
  ],
  [{ start: 0, end: 2000 }, {}, { decodeTokPerSec: 5.5, prefillMs: 0, decodeMs: 2000 }],
  [{ start: 0, firstToken: 1990, lastToken: 1991, end: 2000 }, {}, { decodeTokPerSec: 5.5, decodeMs: 2000 }], // at once
  [
    { start: 0, end: 2000 },
    { ttftMs: 350, decodeTokPerSec: 41.26, cachedTokens: 120, mtpActive: true },
    { decodeTokPerSec: 41.3, prefillMs: 350, cachedTokens: 100, cacheHitRate: 1, duzezeActive: true },
  ],
])('speeds of %j', (times, metrics, expected) => {
  expect(buildInferenceTelemetry(counted, times, {}, metrics)).toMatchObject(expected)
})

async function measure(body: string, type: string, options: Partial<StreamTelemetryOptions> = {}) {
  const records: InferenceTelemetry[] = []
  const response = captureStreamTelemetry(new Response(body, { headers: { 'content-type': type } }), {
    startPerfMs: performance.now(),
    onTelemetry: (record) => records.push(record),
    ...options,
  })
  // Reading to the end comes before the return, because the record is made only when the body
  // stops.
  expect(await response.text()).toBe(body)
  return records
}

const event = (payload: object) => `data: ${JSON.stringify(payload)}\n\n`
const word = event({ choices: [{ delta: { content: 'word' } }] })
/**
 * More cached tokens than the prompt has, so that the cap shows: 150 becomes 100.
 */
const usage = { prompt_tokens: 100, completion_tokens: 20, prompt_tokens_details: { cached_tokens: 150 } }

test('one record an answer, with the figures of the provider or with counted ones', async () => {
  const stream = 'text/event-stream; charset=utf-8'
  // The later `usage: null` must not wipe out the figures that came before it.
  const full = await measure(
    [word, event({ choices: [], usage }), event({ usage: null }), 'data: [DONE]\n\n'].join(''),
    stream,
  )
  expect(full).toMatchObject([{ promptTokens: 100, cachedTokens: 100, cacheHitRate: 1, completionTokens: 20 }])
  expect(await measure(word.repeat(30), stream)).toEqual([])
  // Without its trailing line breaks the thirtieth event is still an unfinished line when the body
  // stops, and it has to be counted all the same.
  const fallback = await measure(word.repeat(30).trimEnd(), stream, {
    emitFallbackWithoutUsage: true,
    sessionId: 'one',
  })
  expect(fallback).toMatchObject([{ completionTokens: 30, promptTokens: 0, sessionId: 'one' }])
  expect(fallback[0]).not.toHaveProperty('modelId')
  expect(await measure(JSON.stringify({ usage }), 'application/json')).toHaveLength(1)
  // Five million characters exceed the buffer, so the usage is given up though the body still
  // passes whole.
  expect(await measure(JSON.stringify({ usage, text: 'x'.repeat(5_000_000) }), 'application/json')).toEqual([])
})

test('progress is told now and then, and a failing listener does no harm', async () => {
  const told: StreamProgress[] = []
  const thought = event({ choices: [{ delta: { reasoning_content: 'Let me think about it.' } }] })
  const chunks = async function* () {
    for (const chunk of [thought, word, word]) yield new TextEncoder().encode(chunk)
    // Longer than the pause of 75 ms between two reports. The two words before it are counted but
    // not told, which is why the second report jumps from 1 token to 4.
    await pause(80)
    yield new TextEncoder().encode(word)
  }
  const response = new Response(ReadableStream.from(chunks()), { headers: { 'content-type': 'text/event-stream' } })
  const onStreamProgress = (progress: StreamProgress) => {
    told.push(progress)
    throw new Error('broken')
  }
  await captureStreamTelemetry(response, { startPerfMs: performance.now(), onStreamProgress }).text()
  expect(told).toMatchObject([
    {
      isReasoning: true,
      completionTokens: 1,
      reasoningTokens: 1,
      instantTokPerSec: 0,
      latestPiece: 'Let me think about i',
    },
    { isReasoning: false, completionTokens: 4, reasoningTokens: 1, latestPiece: 'word' },
  ])
})
