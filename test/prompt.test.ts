/*
 * Sends a prompt as soon as the first window is there and checks everything the page hears about
 * it, from the acceptance to the end. The model peer gives its answer in two pieces, which must
 * arrive as two replies in order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

let model: ChatModelPeer
let app: LaunchedApp
beforeAll(async () => {
  model = await startChatModelPeer({ answers: [['Hello ', 'there.']] })
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('a prompt that comes while the program still boots is taken and answered', async () => {
  const { page } = await app.firstWindow()
  const heard = await page.run<{ kind?: string; text?: string }[]>(`new Promise((resolve) => {
    const heard = []
    VantrelDesktop.agent.onAck((ack) => heard.push(ack))
    VantrelDesktop.agent.onEvent((event) => {
      heard.push(event)
      if (event.kind === 'ended') resolve(heard)
    })
    VantrelDesktop.agent.postMessage({ method: 'submit', id: 'first', conversationId: 'one', text: 'Begin' })
  })`)
  // An acknowledgement has no kind, so it passes the filter together with replies and the end.
  // Other events are dropped, since the list must match in length and order.
  expect(heard.filter(({ kind }) => !kind || ['reply', 'ended'].includes(kind))).toMatchObject([
    { id: 'first', accepted: true },
    { kind: 'reply', text: 'Hello ', conversationId: 'one' },
    { kind: 'reply', text: 'there.', conversationId: 'one' },
    { kind: 'ended', ending: 'finished', conversationId: 'one' },
  ])
})
