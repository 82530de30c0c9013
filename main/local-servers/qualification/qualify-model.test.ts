/*
 * Runs whole qualifications without a network or a real model. serverThat plays the server through
 * `fetchFn`, and a small script plays an engine's program, so choosing a path, probing, judging
 * and writing the receipt are tested together. Separate tests cover the store and the picture,
 * while redaction is checked along with the failures. The engine script and the profile file share
 * one temporary folder, which is removed at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { inflateSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { buildSolidPngProbeImage } from './probe-image.ts'
import { ModelProfileStore } from './profile-store.ts'
import { type QualifyOptions, qualifyLocalModel } from './qualify-model.ts'
import { redactQualificationDetail } from './redact-detail.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'qualify-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Written as text instead of `tool_calls`, so P2 has to read the call out of the content.
 */
const toolCall =
  '<tool_call><function=lookup_repo_status><parameter=repo>vantrel</parameter><parameter=limit>3</parameter></function></tool_call>'
/**
 * The order matters, as the last key found in a question wins. `openIssues` has to stand after
 * `lookup_repo_status`, because the P3 conversation contains both.
 */
const goodAnswers = {
  READY_OK: '<think>Easy.</think>READY_OK',
  lookup_repo_status: toolCall,
  openIssues: 'The build is green.',
  '17 * 23': '<think>17 * 23 = 391</think>It is 391.',
  'primary color': 'Red.',
}

/** A server whose model answers what stands beside the first of these words that a question holds. */
function serverThat(answers: Readonly<Record<string, string>>, props: object = {}): typeof fetch {
  return async (url, init) => {
    // Both addresses are handled before the body is parsed, since the request for /props has none.
    if (`${url}`.endsWith('/props')) return Response.json(props)
    if (`${url}`.endsWith('/qualify')) return new Response('', { status: 404 })
    const question = JSON.parse(`${init?.body}`)
    // The benchmark gets these events whatever `answers` holds, so P6 passes even on a server that
    // fails every other question.
    if (question.stream) {
      const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`
      const events = [
        { choices: [{ delta: { content: '1' } }] },
        { quorlix_metrics: { ttft_ms: 20, decode_tps: 41.239 } },
      ]
      return new Response(events.map(event).join(''), { headers: { 'content-type': 'text/event-stream' } })
    }
    const words = JSON.stringify(question.messages)
    const content = Object.entries(answers).findLast(([word]) => words.includes(word))?.[1]
    // The path in this text lets a test see that error excerpts are redacted.
    if (content === undefined) return new Response('no memory in /home/ann/models', { status: 500 })
    return Response.json({ choices: [{ message: { content } }], quorlix_metrics: { ttft_ms: 120 } })
  }
}

const qualify = (fetchFn: typeof fetch, options: Partial<QualifyOptions> = {}) =>
  qualifyLocalModel({ baseUrl: 'http://127.0.0.1:1/', weightsSha256: 'AB12', fetchFn, ...options })

test('a model that does all that agents need gets a receipt which says so', async () => {
  // `vision_ready` from /props is what turns P5 on here. The key shows the hash in lower case,
  // 'none' for the absent LoRA, the build from /props and the default GPU.
  const receipt = await qualify(serverThat(goodAnswers, { engine_build: 'b7', vision_ready: true }))
  expect(receipt.probes.filter(({ status }) => status !== 'pass')).toEqual([])
  expect(receipt).toMatchObject({
    profileKey: 'ab12:none:b7:gpu0',
    passed: true,
    failureCode: null,
    metrics: { coldTtftMs: 120, warmTtftMs: 20, decodeTokPerSec: 41.24 },
    badgeSummary: 'Verified · Tools · Vision · 41 tok/s',
  })
})

// Each row spoils one good answer and names the code that must come of it. The P4 row shows a
// probe that isn't mandatory: `passed` turns false while `mandatoryPassed` stays true.
test.each<[string, Partial<typeof goodAnswers>, object]>([
  ['p1_unclosed_think_tag', { READY_OK: '<think>READY_OK' }, { mandatoryPassed: false }],
  ['p2_missing_tool_call', { lookup_repo_status: 'It is green.' }, { capabilities: { toolsVerified: false } }],
  ['p2_invalid_tool_arguments', { lookup_repo_status: toolCall.replace('3', 'three') }, { mandatoryPassed: false }],
  ['p2_leaked_tool_xml_markup', { lookup_repo_status: `${toolCall}</function>` }, { mandatoryPassed: false }],
  ['p3_ignored_tool_result', { openIssues: 'Who knows?' }, { mandatoryPassed: false }],
  ['p4_wrong_answer', { '17 * 23': '400' }, { mandatoryPassed: true, passed: false }],
])('%s', async (failureCode, answers, rest) => {
  expect(await qualify(serverThat({ ...goodAnswers, ...answers }))).toMatchObject({ failureCode, ...rest })
})

test('a server that fails or is slow leaves tests that have failed, and no secrets', async () => {
  const { probes, failureCode } = await qualify(serverThat({}))
  expect(failureCode).toBe('p1_http_error')
  // P3 fails without a request because P2 left no call, P5 is skipped because /props doesn't
  // mention vision, and P6 has its own stream.
  expect(probes.map(({ status }) => status)).toEqual(['fail', 'fail', 'fail', 'fail', 'skipped', 'pass'])
  expect(probes[0]).toMatchObject({ errorExcerpt: 'HTTP 500: no memory in <path>' })
  expect(probes[2]).toMatchObject({ failureCode: 'p3_blocked_by_p2', durationMs: 0 })

  // Settles only when its signal is aborted, so the test would hang if a deadline didn't reach
  // `fetch`. The 500 ms below are the smallest budget that is accepted.
  const silent: typeof fetch = (_, init) =>
    new Promise((_, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)))
  const late = await qualify(silent, { timeoutMs: 500 })
  expect(late).toMatchObject({ failureCode: 'qualification_timeout_exceeded', mandatoryPassed: false })

  // One sample for each kind of text to be hidden. `&b=2` has to survive, which shows that a key's
  // value ends at the ampersand.
  const text = 'Bearer abc.def at C:\\Users\\ann see /srv/data/x/y and api_key=123&b=2 sk-12345678'
  expect(redactQualificationDetail(text)).toBe(
    'Bearer [REDACTED] at <path> see <path> and api_key=[REDACTED]&b=2 [REDACTED_KEY]',
  )
  expect(redactQualificationDetail('x'.repeat(300))).toHaveLength(240)
})

test('an engine may test its model by itself', async () => {
  // Three of the six probes in record form. The speed stands in the P6 entry, as there is no
  // `metrics`, and the reason 'no_call' must come back as the failure code.
  const report = {
    engine_build: 'own',
    probes: {
      P1_ready_plain: { status: 'pass' },
      P2_tool_call_emit: { status: 'fail', reason: 'no_call' },
      P6_throughput_receipt: { status: 'pass', decode_tok_s: 12 },
    },
  }
  const program = path.join(folder, 'engine')
  // argv[3] is the report's path only while `--qualify-json` is the first flag passed. The inner
  // stringify makes the JSON, the outer one a string literal for the script.
  const script = `require('fs').writeFileSync(process.argv[3], ${JSON.stringify(JSON.stringify(report))})`
  writeFileSync(program, `#!${process.execPath}\n${script}`, { mode: 0o755 })
  expect(await qualifyLocalModel({ sidecarBin: program, weightsSha256: 'a' })).toMatchObject({
    engineBuild: 'own',
    failureCode: 'no_call',
    mandatoryPassed: false,
    capabilities: { chatReady: true, toolsVerified: false },
    metrics: { decodeTokPerSec: 12 },
  })
  // Without single probes, `ok` alone decides the whole receipt.
  const answering: typeof fetch = async () => Response.json({ ok: true, elapsed_ms: 5 })
  const told = await qualify(answering, { preferSidecarQualifyEndpoint: true })
  expect(told).toMatchObject({ passed: true, mandatoryPassed: true, failureCode: null, durationMs: 5 })

  // Node itself plays an engine that doesn't know the flag and exits with an error.
  const refusing = qualifyLocalModel({ sidecarBin: process.execPath, weightsSha256: 'a' })
  await expect(refusing).rejects.toThrow('--qualify-json')
})

test('receipts outlive the program, one for each system', async () => {
  const file = path.join(folder, 'profiles.json')
  const store = new ModelProfileStore(file)
  const receipt = await qualify(serverThat(goodAnswers))
  store.put({ ...receipt, modelId: 'old' })
  store.put({ ...receipt, profileKey: 'other' })
  store.put(receipt)
  // A replaced receipt moves to the end, so 'other' comes first although it was put in later than
  // 'old'.
  expect(new ModelProfileStore(file).list()).toEqual([{ ...receipt, profileKey: 'other' }, receipt])
  // The version is right but the entry is no receipt, so it is dropped.
  writeFileSync(file, '{"schemaVersion":1,"profiles":{"a":{}}}')
  expect(new ModelProfileStore(file).list()).toEqual([])
})

test('the picture for models with eyes is one that every program reads', () => {
  // A size of 0 is raised to 1. Width and height start at byte 16, after 8 bytes of signature and
  // 8 of chunk length and type.
  const image = buildSolidPngProbeImage(0)
  expect(image.subarray(16, 24)).toEqual(Buffer.of(0, 0, 0, 1, 0, 0, 0, 1))
  // The data follows the four letters of the type, and its length stands 8 bytes before it. The
  // single row is a filter byte of 0 and one red pixel.
  const start = image.indexOf('IDAT') + 4
  expect(inflateSync(image.subarray(start, start + image.readUInt32BE(start - 8)))).toEqual(Buffer.of(0, 255, 0, 0))
})
