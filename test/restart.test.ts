import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type RunningProgram, startProgram } from './program.ts'

let home: string
let model: ChatModelPeer
let program: RunningProgram
beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), 'vantrel-restart-'))
  const forEver = new Promise(() => {})
  model = await startChatModelPeer({
    answers: [['Hello.'], ['Half ', { until: forEver }], ['Still here.']],
  })
})
afterAll(async () => {
  await model.close()
  await rm(home, { recursive: true, maxRetries: 5 })
})

const start = async () => {
  program = await startProgram(home, { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') })
}

/** Sends a prompt and waits for an event of the given kind. */
const submit = (text: string, until: string) =>
  program.run<{ kind: string; text?: string }>(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => event.kind === '${until}' && resolve(event))
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: '${text}' })
  })`)

const invoke = (method: string, params = {}) =>
  program.run<Record<string, unknown>>(`VantrelDesktop.ide.invoke('${method}', ${JSON.stringify(params)})`)

test('settings and conversations are there again after a restart', async () => {
  await start()
  expect(await submit('Begin', 'ended')).toMatchObject({ ending: 'finished' })
  await invoke('ideSetPrefs', { fontSize: 15 })
  expect(await program.quit()).toBe(0)

  await start()
  expect(await invoke('ideGetState')).toMatchObject({ prefs: { fontSize: 15 } })
  const { conversations } = await invoke('ideListLocalConversations')
  expect(conversations).toMatchObject([{ id: 'one', title: 'Begin' }])
  const shown = () => program.run(`document.querySelector('[data-testid="app-thread"]')?.textContent`)
  await expect.poll(shown).toMatch(/Begin.*Hello\./)
})

test('a conversation goes on after a crash in mid-turn', async () => {
  expect(await submit('And now?', 'reply')).toMatchObject({ text: 'Half ' })
  await program.kill()

  await start()
  expect(await submit('And then?', 'ended')).toMatchObject({ ending: 'finished' })
  const { messages } = (await model.request(3)).body
  const texts = messages.filter(({ role }) => role !== 'system').map(({ content }) => content)
  expect(texts).toEqual(['Begin', 'Hello.', 'And now?', 'Half ', 'And then?'])
  expect(await program.quit()).toBe(0)
})
