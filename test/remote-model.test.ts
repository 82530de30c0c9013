/*
 * Follows which model answers when the usual one is not there. The first test goes from the cloud
 * to a server the person has set up; the second makes sure that a chat begun with the own model is
 * not passed to the cloud once that model is gone. Both start the real program in its own process
 * and talk to it through scripts in its page, where a listener collects the events of a turn until
 * it has ended.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { modelIsAway } from '#shared/text/turn-refusals.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { startCloudPeer } from '#test/peers/cloud.ts'
import { callOf } from './person.ts'
import { startProgram } from './program.ts'

test('without a model on this computer the cloud answers, and without the cloud a server of the person', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-remote-'))
  const message = { role: 'assistant', content: 'Hello from the cloud.' }
  const cloud = await startCloudPeer({
    routes: {
      'POST /api/v1/inference': { choices: [{ message, finish_reason: 'stop' }] },
    },
  })
  // The key must equal the one in the program's environment below.
  const own = await startChatModelPeer({
    apiKey: 'mine',
    routes: { 'GET /health': { ok: true } },
    answers: [['Hello from your server.']],
  })
  const program = await startProgram(home, {
    VANTREL_API_ORIGIN: cloud.origin,
    VX_CLOUD_ORIGIN: cloud.origin,
    VX_QUORLIX_ERGO_API_KEY: 'mine',
  })
  onTestFinished(async () => {
    await program.quit()
    await Promise.all([cloud.close(), own.close()])
    await rm(home, { recursive: true, maxRetries: 5 })
  })

  // The method name serves as the id, so an answer to another call is passed over.
  const call = (method: string, params = {}) =>
    program.run(`new Promise((resolve) => {
      VantrelDesktop.agent.onRpc(({ id, result }) => id === '${method}' && resolve(result))
      VantrelDesktop.agent.postMessage({ method: '${method}', id: '${method}', ...${JSON.stringify(params)} })
    })`)
  // A phase that begins with "Routed" is put before the reply, so the result also shows the route.
  // The cloud's answer is expected without one.
  const ask = (conversationId: string) =>
    program.run(`new Promise((resolve) => {
      let told = ''
      VantrelDesktop.agent.onEvent(({ kind, phase, text }) => {
        if (phase?.startsWith('Routed')) told += phase + ': '
        if (kind === 'reply') told += text
        if (kind === 'ended') resolve(told)
      })
      VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: '${conversationId}', text: 'Begin' })
    })`)

  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
  expect(await ask('one')).toBe('Hello from the cloud.')

  await call('enterLocalOnly')
  const status = await program.run(`VantrelDesktop.ide.invoke('ergoSetEndpoint', { url: '${own.url}' })`)
  expect(status).toMatchObject({ ok: true, ergoStatus: { reachable: true } })
  expect(await ask('two')).toBe('Routed to Ergo: Hello from your server.')
})

test('what the own model has been told stays on this computer when that is away, also after a restart', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-own-'))
  const message = { role: 'assistant', content: 'Hello from the cloud.' }
  // Counts what reaches the cloud's inference, where the private chat must never show up.
  let asked = 0
  const inference = () => {
    asked++
    return { choices: [{ message, finish_reason: 'stop' }] }
  }
  const cloud = await startCloudPeer({ routes: { 'POST /api/v1/inference': inference } })
  const atHome = await startChatModelPeer({ answers: [['I am sorry.']], routes: { 'POST /v1/prefix/prewarm': {} } })
  const start = (env = {}) => startProgram(home, { VANTREL_API_ORIGIN: cloud.origin, ...env })
  let program = await start({ VX_QUORLIX_QWEN4_URL: atHome.url.replace(/\/v1$/, '') })
  // Reads program only when the test ends, and so quits the one started last.
  onTestFinished(async () => {
    await program.quit()
    await cloud.close()
    await rm(home, { recursive: true, maxRetries: 5 })
  })
  // A refused turn has no reply; then the text of its ended event is the result.
  const ask = (conversationId: string, text: string) =>
    program.run<string>(`new Promise((resolve) => {
      let told = ''
      VantrelDesktop.agent.onEvent((event) => {
        if (event.kind === 'reply') told += event.text
        if (event.kind === 'ended') resolve(told || event.text)
      })
      VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: '${conversationId}', text: '${text}' })
    })`)
  await program.run(callOf('authMagicStart', { email: 'ada@example.org' }))
  await program.run(callOf('authMagicVerify', { code: '123456' }))
  expect(await ask('one', 'I am ill.')).toBe('I am sorry.')
  await atHome.close()
  await program.quit()
  // The same home keeps the chat and the sign-in, but this start names no model of its own.
  program = await start()
  expect(await ask('one', 'What now?')).toContain(modelIsAway)
  // Has to stand before the next question, which does go to the cloud and raises the count.
  expect(asked).toBe(0)
  // A new chat holds nothing the own model was told, so the cloud may answer it.
  expect(await ask('two', 'Begin')).toBe('Hello from the cloud.')
  const { prefs } = await program.run<{ prefs: object }>(`VantrelDesktop.ide.invoke('ideGetState')`)
  expect(prefs).toMatchObject({ selectedModel: AGENT_TAVIK_MODEL_OPTION_ID })
})
