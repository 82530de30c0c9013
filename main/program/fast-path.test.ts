/*
 * Sends prompts through a whole test runtime and looks at both ends: what the page hears, and
 * which requests reach the model. An answer without a request came from the fast path. The tests
 * go through the cases in which it may answer, and those in which it has to step back: no usable
 * model, a question that waits for its answer, or an open task. Each test starts its own runtime,
 * but within one the prompts build on each other, so their order matters.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTunnelPeer } from '#test/peers/tunnel.ts'
import { holdUsualPort } from '#test/peers/usual-port.ts'
import { seedSymbolicLedger } from '../tavik/core/ledger.ts'
import { dispatchIdeInvoke } from './invokes/dispatch-ide-invoke.ts'
import { startTestRuntime } from './runtime.fixture.ts'

const hi = 'hi are you tehre'
/**
 * System messages are left out, so that a test compares only what was said in the conversation.
 */
const said = (request?: { body: { messages: readonly { role: string; content: string }[] } }) =>
  request?.body.messages.filter(({ role }) => role !== 'system').map(({ content }) => content)

test('small talk is answered without a model, stays in the conversation, and a full answer can be had', async () => {
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['I am.']] })
  const invoke = (method: string) => dispatchIdeInvoke(runtime, { method, params: { id: 'c1' } })
  say({ method: 'submit', conversationId: 'c1', text: hi })
  const receipt = { ruleId: 'builtin.phatic.presence', tier: 'reflex_canned' }
  await page.hears({ kind: 'ended', stats: expect.objectContaining({ fastPath: expect.objectContaining(receipt) }) })
  // The model has an answer ready, so an empty list shows that nobody asked for it.
  expect(model.requests).toEqual([])
  const exchange = [
    { role: 'user', text: hi },
    { role: 'assistant', text: "Yeah, I'm ready — let's go.", ending: 'finished', stats: { fastPath: receipt } },
  ]
  // Tried again until it holds, since the page may hear of the end before the conversation can be
  // read back.
  await vi.waitFor(async () => {
    expect(await invoke('ideLoadLocalConversation')).toMatchObject({ messages: exchange })
    expect(await invoke('ideListLocalConversations')).toMatchObject({ conversations: [{ id: 'c1', title: hi }] })
  })

  // The same words once more, now with the bypass and the rule that had answered them.
  page.told.length = 0
  say({
    method: 'submit',
    conversationId: 'c1',
    text: hi,
    bypassFastPath: true,
    escalateFastPathRuleId: receipt.ruleId,
  })
  await page.hears({ kind: 'reply', text: 'I am.' })
  // Exactly one message: the first exchange, answered without the model, isn't sent along as
  // history.
  expect(said(model.requests[0])).toEqual([expect.stringContaining(hi)])
  // Two prompts, but one hit: the second counts as an escalation instead.
  expect(runtime.fastPath.router.telemetry.snapshot()).toMatchObject({ totalHits: 1, totalExplicitEscalations: 1 })
})

test('nobody hears that all is ready while there is no model, or one that could not start', async () => {
  const usualPort = await holdUsualPort()
  onTestFinished(usualPort.close)
  const { page, runtime, say } = await startTestRuntime()
  const { env } = runtime.localServers.places
  // Without this address the program has no server to ask, and nothing is installed that it could
  // start.
  Reflect.deleteProperty(env, 'VX_QUORLIX_QWEN4_URL')
  say({ method: 'submit', conversationId: 'c1', text: hi })
  await page.hears({ kind: 'ended', text: expect.stringMatching(/^No /) })

  // A program that ends with an error at once, so that everything seems to be installed, but no
  // start succeeds.
  const broken = path.join(runtime.activeCwd, 'broken')
  await writeFile(broken, '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  for (const name of ['BIN', 'KERNELS', 'MODEL_PATH']) env[`VX_QUORLIX_QWEN4_${name}`] = broken
  // The order matters: the task in c2 makes the program try a start, and the small talk in c3 then
  // meets a server that has failed.
  for (const [conversationId, text] of Object.entries({ c2: 'Plant a tree.', c3: hi })) {
    say({ method: 'submit', conversationId, text })
    await page.hears({ kind: 'ended', ending: 'error', conversationId })
  }
})

test('nor once their own server has gone', async () => {
  const { model, page, runtime, say } = await startTestRuntime()
  // The server is found while it still runs. Its end is noticed only when somebody looks again,
  // which the fast path has to do before it answers.
  await runtime.localServers.qwen4.lookForServer()
  await model.close()
  // One prompt for each kind of answer that speaks of the model: a canned one and the lookup of
  // model and host.
  for (const [conversationId, text] of Object.entries({ c1: hi, c2: 'what model are you' })) {
    say({ method: 'submit', conversationId, text })
    await page.hears({ kind: 'ended', ending: 'error', conversationId })
  }
})

test('who asks for the model hears which one answers on their own server', async () => {
  const { model, page, runtime, say } = await startTestRuntime({
    routes: { 'GET /v1/models': { data: [{ id: 'qwen3-coder-30b' }] } },
  })
  await runtime.localServers.qwen4.lookForServer()
  say({ method: 'submit', conversationId: 'c1', text: 'what model are you' })
  // The host includes the port. HTTP stands there because the test's server has no https address.
  const server = `on **${new URL(model.url).host}** (qwen3-coder-30b · your own server · HTTP · $0.00)`
  await page.hears({ kind: 'reply', text: expect.stringContaining(server) })
})

test('what may be meant for the agent reaches it: an answer, or a word while a task is open', async () => {
  const { model, page, runtime, say } = await startTestRuntime({
    answers: [['Shall I plant trees?'], ['Planted. I could water them, too.'], ['Watered.'], ['I go on.']],
  })
  // Waits until the engine is idle, so that the next prompt finds this turn completed.
  const turn = async (text: string, answer: string) => {
    say({ method: 'submit', conversationId: 'c1', text })
    await page.hears({ kind: 'reply', text: answer })
    await runtime.engine.waitForIdle('c1')
  }
  // The same two words follow three times, and reach the model for another reason each time: after
  // a question, after an offer without a question mark, and while a subgoal is open.
  await turn('The garden is empty.', 'Shall I plant trees?')
  await turn('sounds good', 'Planted. I could water them, too.')
  await turn('sounds good', 'Watered.')

  const { ledgerPath } = await runtime.engine.getAgentTavikSymbolicLedger('c1')
  // Any status but verified_locked counts as open.
  const subgoal = { id: 'fence', title: 'A fence', verifyCommand: 'test -f fence', status: 'pending' }
  await mkdir(path.dirname(ledgerPath ?? ''), { recursive: true })
  await writeFile(ledgerPath ?? '', JSON.stringify({ ...seedSymbolicLedger('A garden'), subgoals: [subgoal] }))
  await turn('sounds good', 'I go on.')
  // Four prompts and four requests: none was answered on the way.
  expect(model.requests).toHaveLength(4)
})

test('who asks for the GPU hears of the one that is rented, and of the folder of the chat', async () => {
  const gpu = await startTunnelPeer({
    answer: () => new Response(),
    telemetry: () => ({ label: 'Rented', backend: 'cuda', gpuName: 'H100' }),
  })
  onTestFinished(() => gpu.close())
  const { page, runtime, say } = await startTestRuntime()
  const ask = async (text: string) => {
    // Emptied before each question, so that the returned text holds only what this one brought.
    page.told.length = 0
    say({ method: 'submit', conversationId: 'c1', text })
    await page.hears({ kind: 'ended', conversationId: 'c1' })
    return JSON.stringify(page.told)
  }
  // The invitation has to be accepted first, or the answer would describe this computer.
  await ask(`/infer ${gpu.invite}`)
  const answer = await ask('which GPU are you on?')
  expect(answer).toContain('**Rented** (CUDA · H100 · ')
  expect(answer).toContain(`(\`${path.basename(runtime.activeCwd)}\`)`)
})
