import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ShellPage } from '#platform/shell/types.ts'
import { type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/host/entry/main.ts')

let model: ChatModelPeer
let app: LaunchedApp
let page: ShellPage
beforeAll(async () => {
  model = await startChatModelPeer({ answers: [['Hello ', 'there.']] })
  app = await launchApp({ script, env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  page = (await app.firstWindow()).page
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('a prompt reaches the model and comes back as events', async () => {
  const events = await page.run(`new Promise((resolve) => {
    const events = []
    VantrelDesktop.agent.onAck((ack) => events.push(ack))
    VantrelDesktop.agent.onEvent((event) => {
      events.push(event)
      if (event.kind === 'ended') resolve(events)
    })
    VantrelDesktop.agent.postMessage({ method: 'submit', id: '1', conversationId: 'one', text: 'Hi' })
  })`)
  console.log(JSON.stringify(events, null, 1))
})
