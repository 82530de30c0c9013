/*
 * Drives Qwen4LocalSupervisor through starts, failures, adapters and servers that others run,
 * against a real server process with a tiny model or small HTTP servers that answer in its place.
 * A test gets a fresh home folder and builds its supervisors with `supervise`, which can share
 * that folder as successive runs of the program would. What it opens is noted in `started` and
 * `ends`, and the cleanup takes it down in that order before the folder goes. Much happens in the
 * background, so many checks poll the supervisor's state or the disk instead of reading it once.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { startForeignServer } from '#test/peers/foreign-servers.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { personLeaves } from '../../base/person.ts'
import { findFreeLocalPort } from '../../base/processes/free-port.ts'
import { QuorlixModelStore } from '../../models/store/model-store.ts'
import type { HardwareVerdict } from './context.ts'
import { Qwen4LocalSupervisor, type Qwen4SupervisorOptions } from './supervisor.ts'

/** These tests run the real server, with a tiny model. */
const resourcesPath = fileURLToPath(new URL('../../../resources', import.meta.url))

let homeDir: string
const started: Qwen4LocalSupervisor[] = []
/**
 * A function, since `homeDir` has no value until `beforeEach` has run and changes with each test.
 */
const modelDir = () => path.join(homeDir, '.vantrel', 'models', 'qwen4-35b-a3b')
const ends: (() => unknown)[] = []

beforeEach(() => {
  homeDir = mkdtempSync(path.join(tmpdir(), 'qwen4-'))
})
afterEach(async () => {
  // Servers have to stop before `rmSync` takes away the folder they work in. `splice(0)` also
  // empties the list, so the next test doesn't stop these supervisors again.
  await Promise.all(started.splice(0).map((supervisor) => supervisor.stop()))
  for (const end of ends.splice(0)) end()
  rmSync(homeDir, { recursive: true })
})

/**
 * `options` is spread last, so a test can replace any default. A test that passes `places`
 * replaces it whole, and `env` then has no effect. The environment holds PATH and what the test
 * gives, which keeps the settings of the developer's own shell out.
 */
async function supervise(options: Partial<Qwen4SupervisorOptions> = {}, env: NodeJS.ProcessEnv = {}) {
  const supervisor = new Qwen4LocalSupervisor({
    places: { platform: 'linux', arch: 'x64', env: { PATH: process.env.PATH, ...env }, homeDir, resourcesPath },
    getPrefs: () => defaultDesktopPrefs,
    variants: [],
    // Without a verdict the supervisor starts its server with `usesGpu` false, so a test runs the
    // same on a computer with a graphics card.
    getHardwareVerdict: () => null,
    logger: { info() {}, warn() {} },
    defaultPort: await findFreeLocalPort(),
    ...options,
  })
  // Noted before anything is started, so that a test that fails halfway still has its server
  // stopped.
  started.push(supervisor)
  return supervisor
}

async function ask(baseUrl: string, system = '') {
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content: 'Hello?' },
  ]
  const response = await fetch(`${baseUrl}/chat/completions`, { method: 'POST', body: JSON.stringify({ messages }) })
  // biome-ignore lint/suspicious/noExplicitAny: the API's answer, looked at field by field
  const { choices, usage } = (await response.json()) as any
  // `cached` counts the prompt tokens that the server didn't have to read again, which is how a
  // test sees that reading ahead has helped.
  return { said: choices[0].message.content, cached: usage.prompt_tokens_details.cached_tokens }
}

const answer = 'Hello from the test model.'

test('a model file in its folder is all that an answer needs', async () => {
  const supervisor = await supervise()
  // The failure isn't final: the same supervisor looks for the parts again at the next call and
  // finds the file written below.
  await expect(supervisor.ensureServerBaseUrl()).rejects.toThrow(`into ${modelDir()}`)

  await writeModelFile(modelDir(), { contextLength: 8192 })
  const phases = new Set<string | undefined>()
  // The set keeps the phases in the order in which they first appear. `undefined` comes last
  // because an update that changes nothing reaches no listener: the one that clears an already
  // empty startup, before the start, stays silent.
  supervisor.onStartupStatusChange(() => phases.add(supervisor.getStartupStatus()?.phase))
  const baseUrl = await supervisor.ensureServerBaseUrl()
  expect((await ask(baseUrl)).said).toBe(answer)
  expect([...phases]).toEqual(['Starting Qwen4 35B-A3B…', 'Loading model', undefined])
  expect(supervisor.getServerSnapshot()).toMatchObject({ state: 'ready', modelFile: 'test-model.gguf', ctx: 8192 })
  expect(supervisor.getEffectiveContextTokens()).toBe(8192)

  expect(await supervisor.fetchProps()).toMatchObject({ backend: 'quorlix-cpu', contextTokens: 8192, totalSlots: 1 })
  expect(await supervisor.runQualify()).toMatchObject({ ok: true, verifiedChat: true, verifiedTools: false })

  // The next run of the program, after a crash.
  const next = await supervise()
  // The first supervisor was never stopped, so its server still runs. The new one has a default
  // port of its own, and reaches the old address through the port saved in the shared home folder,
  // which is looked up first.
  expect(await next.ensureServerBaseUrl()).toBe(baseUrl)
  const newer = await supervise({ version: '2' })
  expect(await newer.ensureServerBaseUrl()).not.toBe(baseUrl)
  // And one for which the person has chosen another model.
  const file = await writeModelFile(homeDir, { answer: 'Good day.', fileName: 'other.gguf' })
  // A server left behind counts only if its model fits: `#hasModel` compares file names, so one
  // that reports test-model.gguf is passed over once the chosen file is other.gguf.
  const other = await supervise({}, { VX_QUORLIX_QWEN4_MODEL_PATH: file })
  expect((await ask(await other.ensureServerBaseUrl())).said).toBe('Good day.')
  // The first supervisor learns from the exit of its process that its server was replaced, and
  // that takes a moment.
  await expect.poll(() => supervisor.getServerSnapshot().state).toBe('idle')
})

test('without a model, a question waits for the one that is being imported', async () => {
  const { transfers } = new QuorlixModelStore({ homeDir, env: {} })
  const state = { phase: 'verifying' as 'verifying' | null, verifyPct: 0, error: null }
  // The supervisor sees this very object, so setting `state.phase` below is enough to end the
  // import.
  transfers.stateOf = () => state
  const supervisor = await supervise({ transfers })
  // Not awaited, because it can't settle before the import ends further down.
  const baseUrl = supervisor.ensureServerBaseUrl()
  await expect.poll(() => supervisor.getStartupStatus()).toEqual({ phase: 'Importing the model…' })
  // The file has to be there before the event: the supervisor looks for its parts again as soon as
  // the wait is over, and would fail with the message about a missing model.
  await writeModelFile(modelDir())
  state.phase = null
  transfers.emit('status-change')
  expect((await ask(await baseUrl)).said).toBe(answer)
  expect(supervisor.model).toEqual({ isQwen4: false, takesTools: true, thinksFreely: true })
})

test('what the server has read goes with its person, also when an earlier run has left it', async () => {
  const folder = path.join(homeDir, '.vantrel/cache/quorlix/conversations')
  const supervisor = await supervise()
  for (const _ of ['of an earlier run', 'of this one']) {
    // The folder is made anew for both rounds. The first relies on the constructor's call of
    // `#readChats`, the second on the one that `ensureServerBaseUrl` makes before it looks for a
    // model, so its failure doesn't matter. The deletion isn't awaited by the supervisor, hence
    // the poll.
    mkdirSync(folder, { recursive: true })
    personLeaves()
    await expect.poll(() => existsSync(folder)).toBe(false)
    await supervisor.ensureServerBaseUrl().catch(() => {}) // there is no model
  }
})

test('a server that reads ahead has less to read, and makes way for a prompt', async () => {
  await writeModelFile(modelDir())
  // Ten characters 2000 times make 20,000. The check on `cached` below wants more tokens than
  // that, so the context of 24,576 has to be large enough for the whole prompt.
  const system = 'Be brief. '.repeat(2000)
  let isTurnActive = false
  let verdict: HardwareVerdict | null = null
  const supervisor = await supervise({
    getPromptPrefix: () => ({ system }),
    isTurnActive: () => isTurnActive,
    getHardwareVerdict: () => verdict,
    // The verdict is null until the start calls this. That `ctx` is 24,576 afterwards shows that
    // the probe is awaited before the context length is settled.
    ensureHardwareProbed: async () => {
      verdict = { supported: true, recommendedCtx: 24_576 }
    },
  })
  const baseUrl = (await supervisor.prewarm())!
  expect(supervisor.getServerSnapshot().ctx).toBe(24_576)
  // Takes the place of the reading that `prewarm` has begun. It's registered before the first
  // await, so the next call, which doesn't ask to preserve it, is sure to find it and call it off:
  // hence false.
  const prewarm = supervisor.prewarmPrefixSnapshot()
  expect(await supervisor.ensureServerBaseUrl()).toBe(baseUrl)
  expect(await prewarm).toBe(false)

  expect(await supervisor.prewarmPrefixSnapshot(60_000)).toBe(true)
  expect((await ask(baseUrl, system)).cached).toBeGreaterThan(system.length)
  // With a turn active the supervisor returns false before it sends anything, although a server is
  // running.
  isTurnActive = true
  expect(await supervisor.prewarmPrefixSnapshot()).toBe(false)
})

test('a start that fails says what to do, and waiting sessions share the one that follows', async () => {
  const elsewhere = await supervise({ places: { platform: 'win32', arch: 'x64', env: {}, homeDir } })
  await expect(elsewhere.ensureServerBaseUrl()).rejects.toThrow('No model server for this computer')

  await writeModelFile(modelDir(), { fileName: 'a-model.gguf' })
  const supervisor = await supervise({}, { VX_QUORLIX_QWEN4_MODEL_PATH: path.join(homeDir, 'notes.gguf') })
  writeFileSync(path.join(homeDir, 'notes.gguf'), 'Remember the milk.')
  const reason = /^Agent Tavik local weights could not be loaded \(.*notes.gguf.*\). Re-verify or re-download/
  await expect(supervisor.ensureServerBaseUrl()).rejects.toThrow(reason)
  expect(supervisor.getServerSnapshot()).toMatchObject({ state: 'failed', error: expect.stringMatching(reason) })

  // With the named file gone, the search falls back to a-model.gguf in the model folder, and the
  // next start can succeed.
  rmSync(path.join(homeDir, 'notes.gguf'))
  const first = supervisor.ensureServerBaseUrl()
  // The pid file shows that a process is already there, so the restarts below interrupt a start
  // that is well under way.
  await expect.poll(() => existsSync(path.join(homeDir, '.vantrel', 'run', 'qwen4-serve.pid'))).toBe(true)
  // Both are called without a pause, and each stops what runs and asks again. The interrupted
  // `first` isn't rejected either: all three get the address of the start that follows.
  const retries = [supervisor.restartServerBaseUrl(), supervisor.restartServerBaseUrl()]
  const [baseUrl, ...others] = await Promise.all([first, ...retries])
  expect(others).toEqual([baseUrl, baseUrl])
  expect((await ask(baseUrl)).said).toBe(answer)
})

test('an adapter of the settings that does not work is left out, and the person hears why', async () => {
  await writeModelFile(modelDir())
  const notes = path.join(homeDir, 'notes.gguf')
  writeFileSync(notes, 'Remember the milk.')
  const details = new Set<string | undefined>()
  const supervisor = await supervise({}, { VX_QUORLIX_QWEN4_LORA_PATH: notes })
  supervisor.onStartupStatusChange(() => details.add(supervisor.getStartupStatus()?.detail))
  expect((await ask(await supervisor.ensureServerBaseUrl())).said).toBe(answer)
  const notice = expect.stringMatching(/^Running without the adapter notes.gguf: ./)
  expect([...details]).toContainEqual(notice)
  // The state is ready and yet there is an error: the snapshot shows the adapter's notice when our
  // server runs without an adapter and no other error is set.
  expect(supervisor.getServerSnapshot()).toMatchObject({ state: 'ready', activeLoraPath: null, error: notice })
})

test('adapters that do not work leave the choice from before, also when two are chosen at once', async () => {
  await writeModelFile(modelDir())
  const files = ['milk.gguf', 'bread.gguf'].map((name) => path.join(homeDir, name))
  for (const file of files) writeFileSync(file, 'Remember me.')
  const supervisor = await supervise()
  // An adapter chosen by hand is refused, not left out as one from the settings is. `allSettled`
  // waits for both, where `all` would go on at the first rejection while the other change was
  // still running.
  const changes = await Promise.allSettled(files.map((file) => supervisor.setLora(file, { ensureRunning: true })))
  expect(changes.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect((await ask(await supervisor.ensureServerBaseUrl())).said).toBe(answer)
})

/** A server that a person runs, with what it answers by route. Others are 404. */
async function runOwnServer(answers: Record<string, unknown>) {
  const asked: string[] = []
  const server = createServer(async (request, response) => {
    const route = `${request.method} ${request.url}`
    asked.push(route)
    // The route has to match exactly, method and query included.
    response.statusCode = route in answers ? 200 : 404
    // The answer is looked up anew for every request, so a getter in `answers` can change what the
    // server says during a test.
    response.end(JSON.stringify(answers[route] ?? {}))
  })
  const port = await findFreeLocalPort()
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  ends.push(() => server.close())
  const received = () => asked.filter((route) => route.startsWith('POST'))
  // A test may close the server itself to make it go away. The cleanup then closes it a second
  // time, which does no harm without a callback.
  return { port, asked, received, close: () => server.close() }
}

test.for(['found at its port', 'named by its address'])("a server of the person's own is used: %s", async (how) => {
  const { port, close } = await runOwnServer({
    'GET /health': { status: 'ok' },
    'GET /v1/props': { default_generation_settings: { n_ctx: 2048 }, modalities: { vision: true } },
  })
  const address = `http://127.0.0.1:${port}`
  const isNamed = how === 'named by its address'
  const supervisor = isNamed
    ? await supervise({}, { VX_QUORLIX_QWEN4_URL: `${address}/` })
    : await supervise({ defaultPort: port })
  expect(await supervisor.ensureServerBaseUrl()).toBe(`${address}/v1`)
  // Or a conversation would outgrow it.
  expect(supervisor.getEffectiveContextTokens()).toBe(2048)
  expect(supervisor.isVisionReady()).toBe(true)
  // Stopping ends only a process that the supervisor has started, so the person's server is still
  // there and is found again.
  expect(await supervisor.restartServerBaseUrl()).toBe(`${address}/v1`)
  close()
  // A named address is returned whether or not anything answers there, so asking for it wouldn't
  // fail. Only a look shows that the server has gone. One found at its port is searched for again,
  // and without a model file the start fails.
  if (isNamed) await supervisor.lookForServer()
  else await expect(supervisor.ensureServerBaseUrl()).rejects.toThrow(`${address} has gone: start it again`)
  expect(supervisor.getServerSnapshot()).toMatchObject({ state: 'idle', baseUrl: address })
  // It has named no model.
  const usualName = supervisor.modelName
  expect(usualName).toBe(`127.0.0.1:${port}`)
  await writeModelFile(modelDir())
  // A file on this computer takes the place of a server that was merely found, but not of one that
  // the settings name.
  expect(supervisor.getServerSnapshot().baseUrl).toBe(isNamed ? address : null)
  expect(supervisor.modelName).toBe(isNamed ? usualName : 'Qwen4 35B-A3B')
})

test.each([
  ['llama.cpp', 'qwen3-8b', 16_384],
  ['vLLM', 'Qwen/Qwen3-8B', 16_384],
  ['LM Studio', 'qwen3-8b', 16_384],
  ['Ollama', 'llama3.2:3b', null],
] as const)('%s tells which of its models can work, and how much it holds', async (make, name, contextTokens) => {
  const { close, root, url } = await startForeignServer(make)
  ends.push(close)
  const supervisor = await supervise({}, { VX_QUORLIX_QWEN4_URL: root })
  await supervisor.ensureServerBaseUrl()
  expect(supervisor.model).toMatchObject({ isQwen4: false, takesTools: true, foreign: { name, contextTokens } })
  expect(supervisor.isVisionReady()).toBe(['llama.cpp', 'LM Studio'].includes(make))
  // Some know it only once the model is loaded.
  const messages = [{ role: 'user', content: 'Hello?' }]
  // Ollama gave null for its context at first. This chat loads the model, and since a foreign
  // server is looked at again on each request for its address, 16,384 is known afterwards.
  await fetch(`${url}/chat/completions`, { method: 'POST', body: JSON.stringify({ model: name, messages }) })
  expect(supervisor.mayReadAhead).toBe(true)
  // A turn marks that the server has read a chat. From then on a foreign one isn't made to read
  // ahead, as that could push the chat out of its memory.
  await supervisor.ensureServerBaseUrl({ isForTurn: true })
  expect(supervisor.getEffectiveContextTokens()).toBe(16_384)
  expect(supervisor.mayReadAhead).toBe(false)
  await close()
  await supervisor.lookForServer()
  // The name outlives the server, without its folder: Qwen/Qwen3-8B is shown as Qwen3-8B.
  expect([supervisor.getServerSnapshot().state, supervisor.modelName]).toEqual(['idle', path.basename(name)])
})

test('of several models in llama.cpp the loaded one answers, and LiteLLM is not asked how its models are', async () => {
  const loaded = { id: 'large', status: { value: 'loaded' }, meta: { n_ctx: 16_384 } }
  const models = { data: [{ id: 'small', status: { value: 'unloaded' } }, loaded] }
  const router = await runOwnServer({ 'GET /health': { status: 'ok' }, 'GET /v1/models': models })
  const proxy = await runOwnServer({ 'GET /health/liveliness': "I'm alive!", 'GET /v1/models': { data: [loaded] } })
  for (const { asked, port } of [router, proxy]) {
    const supervisor = await supervise({ defaultPort: port })
    await supervisor.ensureServerBaseUrl()
    expect(supervisor.model.foreign).toMatchObject({ name: 'large', contextTokens: 16_384 })
    // The router has to be asked for its health and the proxy must not be. The proxy would answer
    // 404 there, so only the list of requests can tell.
    expect(asked.includes('GET /health')).toBe(asked === router.asked)
  }
})

test('a chat keeps its model on a server with several, until the person loads another in its place', async () => {
  const loaded: string[] = []
  const own = await runOwnServer({
    'GET /health': { status: 'ok' },
    'GET /v1/models': { data: [{ id: 'small' }, { id: 'large' }] },
    get 'GET /api/ps'() {
      return { models: loaded.map((name) => ({ name })) }
    },
    'POST /api/show': { capabilities: ['tools'] },
  })
  const supervisor = await supervise({}, { VX_QUORLIX_QWEN4_URL: `http://127.0.0.1:${own.port}` })
  const answering = async (...names: string[]) => {
    // Changed in place, because the getter above reads this same array.
    loaded.splice(0, loaded.length, ...names)
    await supervisor.ensureServerBaseUrl()
    return supervisor.model.foreign?.name
  }
  expect(await answering('large')).toBe('large')
  expect(await answering()).toBe('large')
  // The small model is listed first and loaded too, but the one that has answered so far is kept.
  expect(await answering('small', 'large')).toBe('large')
  // This clears the state and with it the known server, so the next answer comes from
  // `#lastModel`, which a stop leaves alone.
  await supervisor.stop() // as before a second try, once the server was away
  expect(await answering()).toBe('large')
  expect(await answering('small')).toBe('small')
})

test('adapters are changed in the way that the server knows', async () => {
  const { port, received } = await runOwnServer({
    'GET /health': { ok: true, ctx: 4096 },
    'POST /v1/lora': { loaded: 1 },
  })
  const supervisor = await supervise({ defaultPort: port })
  // There is no server yet and none is to be started, so the choice is merely kept and no request
  // goes out.
  const later = await supervisor.setLora('/adapters/kind.gguf')
  expect(later).toMatchObject({ ok: true, activeLoraPath: '/adapters/kind.gguf', restarted: false })

  await supervisor.ensureServerBaseUrl()
  expect(await supervisor.setLora({ path: '/adapters/brief.gguf', scale: 0.5 })).toMatchObject({
    ok: true,
    scale: 0.5,
    raw: { loaded: 1 },
  })
  // Both requests belong to the second change: the first route gives 404, and the other is tried.
  expect(received()).toEqual(['POST /lora-adapters', 'POST /v1/lora'])
  expect(supervisor.getServerSnapshot().activeLoraPath).toBe('/adapters/brief.gguf')
  const spec = { adapterPath: '/adapters/odd.gguf', manifest: {}, baseModelSha256: '' }
  // The spec isn't admitted, so the server isn't asked, and the result names the adapter that is
  // still active.
  expect(await supervisor.setVerifiedSurgicalLora(spec)).toMatchObject({
    ok: false,
    activeLoraPath: '/adapters/brief.gguf',
  })

  const other = await runOwnServer({ 'GET /health': { ok: true, ctx: 4096 } })
  const unable = await supervise({ defaultPort: other.port })
  // The 404 leads to a restart, but that can't replace a person's own server. It's found again
  // without the adapter, so the change is reported as failed.
  expect(await unable.setLora('/adapters/kind.gguf', { ensureRunning: true, fallbackRestart: true })).toMatchObject({
    ok: false,
    activeLoraPath: null,
  })
})
