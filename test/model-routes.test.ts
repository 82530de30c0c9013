/*
 * Sends one conversation through four remote services and a model at home, and checks that each
 * service gets what it should and no other service's key. Every service is a chat peer with a
 * fixed list of answers, used up in order, so the tests depend on running in sequence and on each
 * prompt causing the expected number of requests. A pretend internet maps the public addresses to
 * the peers and records the requests. The last test reads that record, the page's events, the
 * console output and the files in the home folder to see where keys have gone.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { format } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import {
  AGENT_TAVIK_MODEL_OPTION_ID,
  ERGO_MODEL_OPTION_ID,
  FIREWORKS_MODEL_OPTION_ID,
  SUBQ_MODEL_OPTION_ID,
} from '#shared/models/model-ids.ts'
import { type Answer, type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { startInternet } from '#test/peers/internet.ts'
import { launchProgram } from './program.ts'

interface Route {
  readonly model: string
  readonly address: string
  readonly key: string
  /** What the person reads when the service refuses the key. */
  readonly refused: string
}

/**
 * What a service says after it has been busy or has broken off. For the cloud it also follows a
 * refused key.
 */
const secondAnswer = 'Here I am.'
/**
 * The peer's error text holds the real key, and the person must read it with the key blanked out.
 */
const unknownKey = 'Nobody knows the key [REDACTED].'

/**
 * The order matters: the tests go through the services in this order, and the script of the cloud
 * begins with the answers for the long request.
 */
const routes: Readonly<Record<string, Route>> = {
  'Vantrel Cloud': {
    model: 'google/gemini-4-carbon',
    address: 'https://vantrel.example',
    key: 'access-1',
    refused: secondAnswer,
  },
  Fireworks: {
    model: FIREWORKS_MODEL_OPTION_ID,
    address: 'https://api.fireworks.ai',
    key: 'fireworks-7f3a',
    refused: unknownKey,
  },
  SubQ: {
    model: SUBQ_MODEL_OPTION_ID,
    address: 'https://subq.example',
    key: 'subq-91bc',
    refused: unknownKey,
  },
  Ergo: {
    model: ERGO_MODEL_OPTION_ID,
    address: 'https://ergo.example',
    key: 'ergo-d04e',
    refused: unknownKey,
  },
}

/**
 * The script of one service, one entry per request. A prompt can use several: the tool call and
 * 'Nothing.' serve one prompt, the 429 and the answer after it the next, and the unfinished 'Half'
 * and its repetition the third. An extra or missing request would shift all later answers.
 */
function answers(name: string, { key, refused }: Route): Answer[] {
  const again = ['Here ', 'I am.']
  return [
    ...(name === 'Vantrel Cloud' ? [{ status: 415 }, ['That was long.']] : []),
    [{ think: `${name} has to look.` }, { call: 'glob', input: { pattern: '*.none' } }],
    ['Nothing.'],
    { status: 429, error: `Slow down, ${key}.`, headers: { 'retry-after': '1' } },
    again,
    ['Half', { end: 'unfinished' }],
    again,
    { status: 401, error: `Nobody knows the key ${key}.` },
    ...(refused === secondAnswer ? [again] : []),
    ...(name === 'Fireworks' ? [['Mentioned.']] : []),
  ]
}

/**
 * Filled in the order of the routes, which is the order of the counts that asked gives.
 */
const models: Record<string, ChatModelPeer> = {}
let atHome: ChatModelPeer
let cloud: CloudPeer
let internet: ReturnType<typeof startInternet>
let app: LaunchedApp
let page: ShellPage

const printed: string[] = []
// Replaced while the module loads, before the program is launched, so that its output through
// these methods is kept for the search at the end.
for (const level of ['debug', 'error', 'info', 'log', 'warn'] as const) {
  vi.spyOn(console, level).mockImplementation((...words) => void printed.push(format(...words)))
}

beforeAll(async () => {
  const known = {
    'GET /inference/v1/models': {},
    'GET /v1/models': {},
    'GET /health': {},
    'OPTIONS /v1/chat/completions': {},
  }
  for (const [name, route] of Object.entries(routes)) {
    models[name] = await startChatModelPeer({ answers: answers(name, route), routes: known })
  }
  atHome = await startChatModelPeer({ answers: [['At home.'], ['At home again.']] })
  cloud = await startCloudPeer()
  // Pairs each public address with the origin of its peer. The path is dropped because the program
  // adds its own.
  const places = Object.entries(routes).map(([name, { address }]) => [address, new URL(models[name]!.url).origin])
  // The cloud's address also comes out of places, pointing at its model peer. The entry after the
  // spread overrides it, so that the address leads to the cloud peer and just the inference path
  // to the model.
  internet = startInternet({
    'https://vantrel.example/api/v1/inference': `${models['Vantrel Cloud']!.url}/chat/completions`,
    ...Object.fromEntries(places),
    'https://vantrel.example': cloud.origin,
  })

  app = await launchProgram({
    env: { VX_DEBUG_ERRORS: '1', VX_QUORLIX_QWEN4_URL: atHome.url.replace(/\/v1$/, '') },
  })
  // The helpers below use this page, so they can't be called before this line has run.
  page = (await app.firstWindow()).page
  // Collects the events of both interfaces from before the sign-in on, so that a key in any of
  // them would be found later.
  await page.run(`{
    window.heard = []
    for (const { onEvent } of [VantrelDesktop.agent, VantrelDesktop.ide]) onEvent((event) => heard.push(event))
  }`)
  await call('authMagicStart', { email: 'ada@example.org' })
  // Signing in comes before the keys are stored, and no model is chosen here, which the first test
  // relies on.
  await call('authMagicVerify', { code: '123456' })
  await invoke('fireworksSetApiKey', { apiKey: routes.Fireworks!.key })
  await invoke('subqSetConfig', { apiKey: routes.SubQ!.key })
  await invoke('ergoSetEndpoint', { url: routes.Ergo!.address, apiKey: routes.Ergo!.key })
})
afterAll(async () => {
  await app.close()
  internet.close()
  // Runs after the program has closed, so no peer goes away while it is still in use.
  await Promise.all([cloud, atHome, ...Object.values(models)].map((peer) => peer.close()))
})

const call = (method: string, params = {}) =>
  page.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onRpc(({ id, result }) => id === '${method}' && resolve(result))
    VantrelDesktop.agent.postMessage({ method: '${method}', id: '${method}', ...${JSON.stringify(params)} })
  })`)
const invoke = (method: string, params = {}) =>
  page.run(`VantrelDesktop.ide.invoke('${method}', ${JSON.stringify(params)})`)

/** Gives the answer, or why there is none. */
const ask = (text: string, options: { attachments?: readonly object[]; model?: string } = {}) =>
  page.run(`new Promise((resolve) => {
    let told = ''
    VantrelDesktop.agent.onEvent(({ kind, ending, text }) => {
      if (kind === 'answer_started') told = ''
      if (kind === 'reply') told += text
      if (kind === 'ended') resolve(ending === 'finished' ? told : text)
    })
    VantrelDesktop.agent.postMessage({ method: 'submit', ...${JSON.stringify({ conversationId: 'one', text, ...options })} })
  })`)

const choose = ({ model }: Route) => call('setModel', { model })
/**
 * One count per service in the order of routes. The model at home is not among them.
 */
const asked = () => Object.values(models).map(({ requests }) => requests.length)

test('a model of this computer stays the chosen one when somebody signs in', async () => {
  expect(await ask('Write a poem.')).toBe('At home.')
  // Signing in and storing three keys must not have sent the prompt to any of the four services.
  expect(asked()).toEqual([0, 0, 0, 0])
})

test('a long request to the cloud goes compressed, unless the cloud can not read it', async () => {
  await choose(routes['Vantrel Cloud']!)
  // 8000 times five characters makes a prompt of 40,000 characters.
  expect(await ask('word '.repeat(8000))).toBe('That was long.')
  const encodings = models['Vantrel Cloud']!.requests.map(({ headers }) => headers['content-encoding'])
  // The first request is compressed and gets the 415 from the script. The same prompt then goes
  // out again without an encoding and is answered.
  expect(encodings).toEqual(['zstd', undefined])
})

const gif = { mimeType: 'image/gif', data: Buffer.from('GIF89a\x01\0\x01\0\0\0\0\0;', 'latin1').toString('base64') }

// The conversation stays the same through all four runs, so each service takes over what the ones
// before it have left.
test.each(Object.entries(routes))('%s goes on with the conversation', async (name, route) => {
  const others = Object.values(models).filter((model) => model !== models[name])
  // Taken before the model is chosen, so that a request to another service at any later point of
  // this run shows up at the end.
  const before = others.map(({ requests }) => requests.length)
  await choose(route)
  expect(await ask('What is this?', { attachments: [gif] })).toBe('Nothing.')
  // The last request carries the tool's result, so its last three messages are the prompt, the
  // call and the result.
  const [question, call, result] = models[name]!.requests.at(-1)!.body.messages.slice(-3)
  const thought = { kind: 'thought', text: `${name} has to look.`, conversationId: 'one' }
  expect(await page.run('heard')).toContainEqual(thought)
  expect(JSON.stringify(question).includes(gif.data)).toBe(name !== 'Ergo') // which can't see
  expect([call.tool_calls, result.role]).toMatchObject([[{ function: { name: 'glob' } }], 'tool'])

  // The 429 asks for a second of patience. The person sees the answer that follows and not the
  // refusal.
  expect(await ask('Are you busy?')).toBe(secondAnswer)
  // 'Half' breaks off, and the answer is begun again. The helper ask drops what was told before a
  // new answer starts, so 'Half' is not part of the result.
  expect(await ask('Are you whole?')).toBe(secondAnswer)
  // The 401 ends the prompt with the blanked error, except for the cloud, where the prompt goes on
  // to the next answer.
  expect(await ask('Do you know me?')).toBe(route.refused)
  expect(others.map(({ requests }) => requests.length)).toEqual(before)
})

test('a model that is mentioned answers one prompt', async () => {
  // Back to the model at home, whose first answer was used up by the first test.
  await call('setModel', { model: AGENT_TAVIK_MODEL_OPTION_ID })
  expect(await ask('And you?', { model: FIREWORKS_MODEL_OPTION_ID })).toBe('Mentioned.')
  // Sent without a model, so it must go to the chosen one again and not to the one mentioned
  // before.
  expect(await ask('And another one.')).toBe('At home again.')
})

test('only its own service learns a key, and nobody finds one on this computer', async () => {
  // The tokens that follow the first sign-in token count as keys too. 'refresh-' is the beginning
  // of a token, which finds every token that starts so.
  const keys = [...Object.values(routes).map(({ key }) => key), 'access-2', 'refresh-']
  const keysIn = (text: string) => keys.filter((key) => text.includes(key))

  // Grouped by the public origin the program asked for, not by the local peer that answered.
  const known = Object.groupBy(internet.requests, ({ origin }) => origin)
  const learnt = Object.entries(known).map(([origin, requests = []]) => {
    return [origin, keysIn(requests.map(({ headers, body }) => [...headers, body].join()).join())]
  })
  // Compares whole lists, so a service that misses its own key fails the test as well as one that
  // sees another's. It relies on the tests above having used every service.
  expect(Object.fromEntries(learnt)).toEqual({
    'https://vantrel.example': ['access-1', 'access-2', 'refresh-'],
    'https://api.fireworks.ai': ['fireworks-7f3a'],
    'https://subq.example': ['subq-91bc'],
    'https://ergo.example': ['ergo-d04e'],
  })

  const entries = await readdir(app.home, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name))
  // Files are read as latin1, which gives a character for every byte, so databases and other
  // binary files can be searched for plain keys too.
  const places = [
    ['what the page hears', await page.run<string>('JSON.stringify(heard)')],
    ['what is printed', printed.join('\n')],
    ...(await Promise.all(files.map(async (file) => [file, await readFile(file, 'latin1')]))),
  ] as const
  // Guards against an empty search: without any output the check of the console would prove
  // nothing.
  expect(printed).not.toEqual([])
  // The blanked error must turn up in at least two places. This shows that the search reaches
  // places where the error, and with it a key, could have ended up.
  expect(places.filter(([, text]) => text.includes(unknownKey)).length).toBeGreaterThan(1)
  // Names each key with its place, so that a failure tells where to look.
  expect(places.flatMap(([place, text]) => keysIn(text).map((key) => `${key} in ${place}`))).toEqual([])
})
