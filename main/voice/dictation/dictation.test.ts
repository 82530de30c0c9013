/*
 * Runs the dictation controller from end to end against a local file server and a small program
 * that answers with a fixed text. Each test gets its own home folder, so settings, model files and
 * the program never mix between tests. The calls go through the controller's invokes, as a page
 * would make them, and the checks look at the answers, the pushed events and the recordings that
 * reached the program.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ShellMedia } from '#platform/shell/types.ts'
import type { DictationEvent } from '#shared/ipc/calls/voice.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { startFilesPeer } from '#test/peers/files.ts'
import { installTranscribePeer } from '#test/peers/transcribe.ts'
import { DesktopDictationController } from './dictation.ts'
import { type TranscribeModel, transcribeModels } from './transcribe-models.ts'

/**
 * Seven bytes. The tiny model names this length as its expected size, so the download reaches
 * exactly 100 percent.
 */
const weights = Buffer.from('weights')
const [nano] = transcribeModels
/** The published model, as small as it gets. */
const tinyModel: TranscribeModel = {
  ...nano,
  expectedBytes: weights.length,
  files: [
    { path: 'config.json', sha256: createHash('sha256').update('{}').digest('hex') },
    { path: 'processor_config.json', optional: true },
    { path: 'model.safetensors', expectedBytes: weights.length },
  ],
}
/**
 * The path under which the hub serves a file. It has to match what repositoryFileUrl builds from
 * the same repository and file name.
 */
const addressOf = (file: string) => `/${nano.repository}/resolve/main/${file}`

/**
 * Both options bend one thing: `config` is the body served for config.json, whose digest is fixed
 * to that of '{}', and `permission` is what the system says about the microphone.
 */
async function startDictation({ config = '{}', permission = 'granted' as ReturnType<ShellMedia['microphone']> } = {}) {
  const homeDir = await mkdtemp(path.join(tmpdir(), 'dictation-'))
  // Goes into the last folder that resolveTranscribePaths looks in, below the home folder of this
  // test.
  const program = installTranscribePeer(path.join(homeDir, '.vantrel/bin'), { text: 'Hello there.' })
  const files = { [addressOf('config.json')]: Buffer.from(config), [addressOf('model.safetensors')]: weights }
  const hub = await startFilesPeer({
    files,
    // The optional file is answered with 404, so each full download also proves that an
    // unpublished optional file is passed over.
    mishap: ({ path }) => (path === addressOf('processor_config.json') ? { status: 404 } : undefined),
  })
  // Has to be set before the first download, so that the model addresses lead to the local hub.
  vi.stubEnv('HF_ENDPOINT', hub.url)
  const events: DictationEvent[] = []
  const dictation = new DesktopDictationController({
    places: { platform: 'linux', arch: 'x64', env: process.env, homeDir },
    media: { microphone: () => permission, askMicrophone: async () => false },
    logger: { info() {}, warn() {} },
    push: (event) => events.push(event),
    models: [tinyModel],
  })
  // The controller closes first, while the hub and the folder it works with are still there. The
  // folder goes last.
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await dictation.close()
    await hub.close()
    await rm(homeDir, { recursive: true })
  })
  const call = (name: string, said: JsonRecord = {}) => dictation.invokes[name]!(said)
  return { call, events, homeDir, program }
}

/** A tone of this length, as a page sends it. */
const tone = (seconds: number) => Buffer.from(new Float32Array(seconds * 16_000).fill(0.5).buffer).toString('base64')

test('writes down what a person says, once the model is there', async () => {
  const { call, events, program } = await startDictation()
  // Nothing has been fetched yet, so the start is refused with a hint to download, although the
  // program itself is found.
  expect(await call('dictationStart')).toMatchObject({ ok: false, needsDownload: true, status: { binaryReady: true } })
  expect(await call('dictationDownloadModel')).toMatchObject({ ok: true, status: { models: [{ installed: true }] } })
  expect(events.at(-1)).toMatchObject({ kind: 'status' })
  expect(events).toContainEqual(
    expect.objectContaining({ progress: expect.objectContaining({ fileName: 'model.safetensors', percent: 100 }) }),
  )

  // ' DE ' is trimmed and lowered to 'de'. 'shouted' is no mode, so 'clean' stays, as the query
  // below shows.
  await call('dictationSetConfig', { language: ' DE ', quant: 'q8_0', mode: 'shouted' })
  const { sessionId } = await call('dictationStart')
  // Too little for a first guess, then enough; a second guess so soon would only keep the program busy.
  for (const seconds of [0.4, 0.4, 0.2]) {
    // 0.4 seconds bring no guess, 0.8 bring one, and the request at 1.0 comes too soon after it.
    await call('dictationChunk', { sessionId, pcmBase64: tone(seconds), requestPartial: true })
  }
  // Guesses arrive as events and not as the answer to a chunk, so the test has to wait for one.
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ kind: 'partial', sessionId, text: 'Hello there.' }))
  expect(await call('dictationStop', { sessionId })).toMatchObject({ ok: true, text: 'Hello there.' })
  // One second is 16,000 samples of 4 bytes, so 64,000 bytes. The program got the guess at 0.8
  // seconds and then the whole second at the stop.
  expect(program.recordings().map(({ bytes }) => bytes / 64_000)).toEqual([0.8, 1])
  expect(program.recordings().at(-1)).toMatchObject({
    query: { mode: 'clean', language: 'de', response_format: 'verbose_json' },
    contentType: 'audio/pcm',
    peak: 0.5,
    model: 'nano',
    quant: 'q8_0',
  })
})

test('gives what was understood so far when the last step fails', async () => {
  const { call, events, homeDir } = await startDictation()
  await call('dictationDownloadModel')
  const { sessionId } = await call('dictationStart')
  // One second is enough for a guess, which becomes the text to fall back on.
  await call('dictationChunk', { sessionId, pcmBase64: tone(1), requestPartial: true })
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ kind: 'partial', sessionId }))
  // Another model needs another start of the program, which has gone.
  await call('dictationSetConfig', { modelId: 'cohere-transcribe-2-2b' })
  await rm(path.join(homeDir, '.vantrel/bin'), { recursive: true })
  const error = expect.stringContaining('is not on this computer')
  // The session keeps its last guess, and dictationStop hands that over together with the error.
  expect(await call('dictationStop', { sessionId })).toEqual({ ok: false, error, text: 'Hello there.' })
})

test('holds sessions apart', async () => {
  const { call, program } = await startDictation()
  await call('dictationDownloadModel')
  const first = (await call('dictationStart')).sessionId
  const second = (await call('dictationStart')).sessionId
  // The second start replaced the first session, so a chunk for the first id finds nothing to go
  // to.
  expect(await call('dictationChunk', { sessionId: first, pcmBase64: tone(1) })).toMatchObject({ ok: false })
  // Stopping a session that is gone is no error. It gives an empty text and leaves the second
  // session open.
  expect(await call('dictationStop', { sessionId: first })).toMatchObject({ ok: true, text: '' })
  expect(await call('dictationStop', { sessionId: second })).toMatchObject({ ok: true, text: '' })
  expect(program.recordings()).toEqual([]) // nobody has said anything
})

test('takes no file that is not the published one', async () => {
  const { call, homeDir } = await startDictation({ config: '{"other": true}' })
  // config.json comes first in the list, so its wrong digest ends the download before the weights
  // are asked for. The progress is cleared although the download failed.
  expect(await call('dictationDownloadModel')).toMatchObject({
    ok: false,
    error: expect.stringContaining('SHA-256 mismatch for config.json'),
    status: { models: [{ installed: false }], downloadProgress: null },
  })
  const folder = path.join(homeDir, '.vantrel/models/cohere-transcribe-2/nano')
  // The digest is checked before the file gets its final name, so nothing may lie there.
  await expect(readFile(path.join(folder, 'config.json'))).rejects.toThrow('ENOENT')
})

// The first three are refused for the microphone. 'unknown' gets past that check and fails at the
// next thing lacking, the model.
test.each([
  ['denied', /denied/],
  ['restricted', /denied/],
  ['not-determined', /denied/],
  ['unknown', /not downloaded/], // the browser asks
] as const)('with a microphone that is %s', async (permission, error) => {
  const { call } = await startDictation({ permission })
  expect(await call('dictationStart')).toMatchObject({ ok: false, error: expect.stringMatching(error) })
})
