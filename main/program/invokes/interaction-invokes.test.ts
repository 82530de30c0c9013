/*
 * Follows one answered interaction from the cloud's queue into a model's prompt. A peer plays the
 * cloud and hands out a queue of one item, `dispatchIdeInvoke` syncs it, and the scripted model
 * must then receive the answer as a user message.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startCloudPeer } from '#test/peers/cloud.ts'
import type { CloudAccount } from '../../host/account/cloud-account.ts'
import { startTestRuntime } from '../runtime.fixture.ts'
import { dispatchIdeInvoke } from './dispatch-ide-invoke.ts'

test('an agent goes on with the answer that has come for it', async () => {
  const interaction = { interactionId: 'i1', localSessionBinding: { localSessionId: 'c1' } }
  const items = [{ interaction, deliveryMode: 'auto_inject', resumePrompt: 'Grace says: ship it.' }]
  const routes = { 'GET /api/interactions/resume-queue': { items }, 'POST /api/interactions/i1/ack-resume': {} }
  const cloud = await startCloudPeer({ routes })
  onTestFinished(() => cloud.close())
  const { model, page, runtime } = await startTestRuntime({ answers: [['Shipped.']] })
  const sync = () => dispatchIdeInvoke(runtime, { method: 'proSyncResumeQueue' })
  expect(await sync()).toMatchObject({ ok: false })

  const currentSession = { origin: cloud.origin, accessToken: cloud.signIn().access_token }
  const authManager = { currentSession, getFreshAuthHeader: async () => '' } as unknown as CloudAccount
  // The client made by the first sync keeps this very runtime and reads these three fields
  // whenever it needs a session. They are therefore set on the same object; a changed copy would
  // never reach that client.
  Object.assign(runtime, { authManager, authVerified: true, localOnlyMode: false })
  expect(await sync()).toEqual({ ok: true, autoInjectedIds: ['i1'], confirmReadyItems: [] })
  expect(model.requests[0]?.body.messages.at(-1)).toMatchObject({
    role: 'user',
    content: expect.stringContaining('> Grace says: ship it.'),
  })
  await page.hears({ kind: 'reply', text: 'Shipped.', conversationId: 'c1' })
})
