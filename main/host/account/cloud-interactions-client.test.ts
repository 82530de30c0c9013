/*
 * Runs the client against a local cloud peer, with a callback in place of the agent. The
 * callback's promise decides whether a session counts as resumed, so each test steers it and then
 * compares the client's results with the requests that reached the peer. Together they cover
 * sharing one turn, trying again after a failed one, and the person's confirmation.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type CloudPeerOptions, startCloudPeer } from '#test/peers/cloud.ts'
import { CloudInteractionsClient, type Resumption } from './cloud-interactions-client.ts'

const answered = (interactionId: string, deliveryMode: string, localSessionId?: string) => ({
  interaction: { interactionId, localSessionBinding: { localSessionId, cwd: '/project' } },
  deliveryMode,
  resumePrompt: `Go on with ${interactionId}.`,
})

/** A client of a signed-in person, whose agent `run` plays. */
async function startClient(options: CloudPeerOptions, run: (resumption: Resumption) => Promise<boolean>) {
  const cloud = await startCloudPeer(options)
  onTestFinished(() => cloud.close())
  const { access_token: accessToken, account: accountId } = cloud.signIn()
  const session = {
    origin: cloud.origin,
    accountId,
    email: '',
    label: '',
    accessToken,
    refreshToken: '',
    expiresAtMs: 0,
  }
  const events: object[] = []
  // With no active conversation to fall back on, an item without a `localSessionId` has nowhere to
  // go on.
  const client = new CloudInteractionsClient({
    getAuthSession: async () => session,
    getActiveCwd: () => '/home',
    getActiveConversationId: () => '',
    injectPromptIntoSession: run,
    emitIdeEvent: (event) => events.push(event),
  })
  return { client, cloud, events }
}

test('a session goes on once, however often the cloud offers it', async () => {
  const turn = Promise.withResolvers<boolean>()
  const prompts: Resumption[] = []
  // Only `a/1` can go on by itself: `b` names no session, and `c` asks for confirmation. The slash
  // in the id shows that it's encoded in the path, as `a%2F1`.
  const items = [answered('a/1', 'auto_inject', 'chat'), answered('b', 'auto_inject'), answered('c', 'confirm', 'chat')]
  const routes = { 'GET /api/interactions/resume-queue': { items }, 'POST /api/interactions/a%2F1/ack-resume': {} }
  const { client, cloud, events } = await startClient({ routes }, (prompt) => {
    prompts.push(prompt)
    return turn.promise
  })
  // The turn stays open until a prompt has arrived, so a repeated offer meets a running or
  // finished turn and shares its promise.
  const syncs = [client.syncResumeQueueOnce(), client.syncResumeQueueOnce()]
  await expect.poll(() => prompts).toHaveLength(1)
  turn.resolve(true)
  const [first] = await Promise.all([...syncs, client.syncResumeQueueOnce()])

  expect(first).toEqual({ ok: true, autoInjectedIds: ['a/1'], confirmReadyItems: items.slice(1) })
  const prompt = { conversationId: 'chat', prompt: 'Go on with a/1.', constraintRule: '' }
  expect(prompts).toEqual([prompt])
  expect(events).toContainEqual({
    kind: 'pro_interaction_resumed',
    interactionId: 'a/1',
    conversationId: 'chat',
    mode: 'auto',
  })
  // Each of the three syncs acknowledges `a/1`, though its prompt ran once, because the word may
  // have got lost before.
  expect(cloud.routes().filter((route) => route.endsWith('/ack-resume'))).toHaveLength(3)
})

test('a session that could not go on is offered again', async () => {
  const outcomes = [false, true]
  const routes = {
    'GET /api/interactions/resume-queue': { items: [answered('a', 'auto_inject', 'chat')] },
    'POST /api/interactions/a/ack-resume': {},
  }
  const { client, cloud } = await startClient({ routes }, async () => outcomes.shift() === true)
  expect((await client.syncResumeQueueOnce()).autoInjectedIds).toEqual([])
  // Just the queue was fetched: a failed turn isn't acknowledged, and is forgotten so that the
  // next sync runs it anew.
  expect(cloud.routes()).toHaveLength(1)
  expect((await client.syncResumeQueueOnce()).autoInjectedIds).toEqual(['a'])
})

test('the person confirms, and hears why it does not work', async () => {
  // `intercept` reads this variable at each request, so assigning it later changes the cloud's
  // answer.
  let reply = { status: 409, json: { error: 'Already withdrawn.' } as object }
  const { client, cloud } = await startClient({ intercept: () => reply }, async () => true)
  const confirm = () => client.confirmAndFeedSession({ interactionId: 'c', conversationId: 'chat', choiceId: 'yes' })
  expect(await confirm()).toEqual({ ok: false, injected: false, resumePrompt: '', error: 'Already withdrawn.' })
  expect(cloud.requests[0]?.body).toEqual({ confirmPending: true, choiceId: 'yes' })
  reply = { status: 200, json: answered('c', 'confirm') }
  expect(await confirm()).toEqual({ ok: true, injected: true, resumePrompt: 'Go on with c.' })
})
