/*
 * Runs the program behind an HTTP server on a free local port and drives it through
 * `AgentTavikClient`, with scripted answers in place of a model. The tests follow turns that run
 * at once, time out, are abandoned or lose their person, then permissions, answers to the agent's
 * questions, chat completions and a rented GPU. `startControlled` sets everything up anew for each
 * test. Listed answers are used up in order, so a list has to match the order in which turns reach
 * the model.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Answer, ChatModelOptions } from '#test/peers/chat-model.ts'
import { startTunnelPeer } from '#test/peers/tunnel.ts'
import { personLeaves } from '../../base/person.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import { desktopShell } from '../../base/shell.ts'
import { canSandbox } from '../../exec/sandbox/host-shell-sandbox.ts'
import { startTestRuntime } from '../../program/runtime.fixture.ts'
import { AgentTavikClient } from './client.ts'

/** The real program behind its control API, and a client of that. */
async function startControlled(answers: readonly Answer[], aside?: ChatModelOptions['aside']) {
  const started = await startTestRuntime({ answers, aside })
  const { handleHttpRequest } = started.runtime.tavikControl
  const server = createServer(async (request, response) => {
    // False means that the path isn't one of the control API. Status 418 makes such a request easy
    // to tell from the API's own errors.
    if (!(await handleHttpRequest(request, response))) response.writeHead(418).end()
  }).listen(0, '127.0.0.1')
  // `close` alone waits for requests that are still open, such as abandoned turns, so their
  // connections are cut as well.
  onTestFinished(() => void server.close().closeAllConnections())
  // Port 0 lets the system choose, and the choice is known only once the server listens.
  await once(server, 'listening')
  // The two slashes at the end are there for the client to take off.
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}//`
  return { ...started, client: new AgentTavikClient({ baseUrl, bearerToken: 'secret' }) }
}

test('two turns at once in one conversation get one answer each, and the window shows them', async () => {
  const { client, page } = await startControlled([['Planted.'], ['Watered.']])
  const turn = { conversationId: 'c1', syncUi: false }
  // All four start together. The first and the last are answered without the model, so the two
  // scripted answers go to the turns between them, in the order of asking.
  const ends = await Promise.all([
    client.runTurn({ ...turn, prompt: 'are you there?' }),
    client.runTurn({ ...turn, prompt: 'Plant a tree.' }),
    client.runTurn({ ...turn, prompt: 'Water the tree.' }),
    client.runTurn({ ...turn, prompt: '/tbench status' }),
  ])
  expect(ends).toMatchObject([
    { ok: true, fastPath: { ruleId: 'builtin.phatic.presence' } },
    { ok: true, ending: 'finished', reply: 'Planted.', conversationId: 'c1' },
    { ok: true, ending: 'finished', reply: 'Watered.' },
    { ok: true, reply: expect.stringContaining('No Terminal-Bench container is currently attached') },
  ])
  // `syncUi: false` shows up as `focusConversation: false`: the window hears of the prompt but
  // isn't asked to turn to it.
  await page.hears({ kind: 'programmatic_prompt', text: 'Water the tree.', focusConversation: false })
  // Asked for by the session's id and found under the conversation's. Four prompts and four
  // replies make 8 messages, so turns without a model are recorded too.
  expect(await client.getSession(String(ends[1].sessionId))).toMatchObject({
    id: 'c1',
    origin: 'programmatic',
    status: 'completed',
    messageCount: 8,
  })
  await expect(client.runTurn({ ...turn, prompt: ' ' })).rejects.toThrow('Agent Tavik prompt must be non-empty.')
})

test('a turn can be followed, and ends when its time is up', async () => {
  // A promise that never settles keeps an answer open after its first words, so only the time
  // limit can end that turn.
  const never = { until: new Promise(() => {}) }
  // Prompts with `forest` get the answer that hangs. Undefined leaves the others to the list, so
  // `Here.` is still unused when the last turn asks.
  const { client } = await startControlled([['One', ' tree.'], ['Here.']], ({ body }) =>
    // On a busy computer its time may be up before the model hears of it.
    body.messages.at(-1).content.includes('forest') ? ['So far', never] : undefined,
  )
  const heard: unknown[] = []
  const turn = client.streamTurn({ prompt: 'Plant a tree.' })
  // Stepped by hand, because the turn's result is the generator's return value and `for await`
  // would drop it.
  let next = await turn.next()
  for (; !next.done; next = await turn.next()) heard.push(next.value.type)
  expect(next.value).toMatchObject({ ok: true, reply: 'One tree.' })
  expect(heard.slice(0, 2)).toEqual(['session_bound', 'user_message'])

  const conversationId = String(next.value?.conversationId)
  // The next turn is asked for while this one hangs, which shows that a timeout frees the
  // conversation. The client waits 6500 ms, so the report of the 1500 ms comes from the server.
  const late = client.runTurn({ conversationId, prompt: 'Plant a forest.', timeoutMs: 1500 })
  const after = client.runTurn({ conversationId, prompt: 'Where is it?' })
  expect(await late).toMatchObject({ ok: false, ending: 'timed_out', errorText: 'Turn timed out after 1500ms' })
  expect(await after).toMatchObject({ ok: true, reply: 'Here.' })
})

test('programs refuse what they like, and allow only what commands of agents could not allow either', async () => {
  // An edit that needs permission, so each one in the script leaves a request open until somebody
  // answers.
  const edit = { call: 'edit', input: { path: '/etc/hostname', oldString: 'a b c', newString: '' } }
  const { client, runtime, say } = await startControlled([[edit], [edit], ['I may not.'], [edit]])
  // Waits for an open request of the conversation. `known` passes over one already answered, as
  // the second edit asks in the same conversation.
  const pending = (conversationId: string, known?: string) =>
    vi.waitFor(() => {
      const { permissions } = runtime.openRequests.list()
      const request = permissions.find((asked) => asked.conversationId === conversationId && asked.id !== known)
      // `expect.unreachable()` throws, and `vi.waitFor` tries again after a throw until its own
      // time is up.
      return request?.id ?? expect.unreachable()
    })
  const turn = client.runTurn({ prompt: 'Note it.', conversationId: 'own' })
  const own = await pending('own')
  // The refusal comes before the engine is called, so the request stays open and can still be
  // rejected below.
  await expect(client.replyPermission(own, 'once')).rejects.toThrow('The person at this computer')
  // The check comes before the id is looked up among the questions, so the id of a permission is
  // enough to reach it.
  const answering = client.requestJson('POST', `/v1/agent-tavik/questions/${own}`, { answer: {} })
  await expect(answering).rejects.toThrow('The person at this computer')
  expect(await client.replyPermission(own, 'reject')).toEqual({ ok: true })

  vi.stubEnv('VX_HOST_SHELL_SANDBOX', '1')
  const again = await pending('own', own)
  // Not every computer can sandbox. Where this one can't, the request is rejected, and the turn
  // goes on to the same reply.
  if (await canSandbox()) expect(await client.replyPermission(again, 'always')).toEqual({ ok: true })
  else await client.replyPermission(again, 'reject')
  expect(await turn).toMatchObject({ reply: 'I may not.' })
  // `always` reached the engine as `once`, so nothing outlasts the request.
  expect(await runtime.engine.listSavedPermissions()).toEqual([])

  // Begun in the window and not through the API, so programs may not allow it even with the
  // sandbox. The error's text isn't compared, as it depends on whether this computer can sandbox.
  say({ method: 'submit', conversationId: 'window', text: 'Note it.' })
  const foreign = await pending('window')
  await expect(client.replyPermission(foreign, 'once')).rejects.toThrow()
})

test('of two answers to the same question the later one holds, and the next prompt carries it', async () => {
  const { client, model, runtime } = await startControlled([['Should we use Redis or Memcached?'], ['Redis it is.']])
  const { conversationId } = await client.runTurn({ prompt: 'Choose a cache.' })
  const path = `/v1/agent-tavik/sessions/${conversationId}/interactions`
  // The draft comes out of the agent's question: its text becomes the title, and the two names in
  // it the choices.
  expect(await client.requestJson('POST', `${path}/synthesize`, { channel: 'email' })).toMatchObject({
    recommendedState: 'open',
    draft: { title: 'Should we use Redis or Memcached?', choices: [{ label: 'Redis' }, { label: 'Memcached' }] },
  })

  const interaction = { interactionId: 'i1', title: 'Cache', prompt: 'Which cache?' }
  const answer = (choiceLabel: string, channel: string) =>
    client.requestJson('POST', `${path}/resolve`, { interaction, resolution: { choiceLabel, channel } })
  // Both answers carry the same `interactionId`, which is what sets the second against the first.
  await answer('Memcached', 'in_app')
  const { ledger } = await answer('Redis', 'email')
  // `toMatchObject` compares the length of arrays, so this also proves that the constraint for
  // Memcached is gone.
  expect(ledger).toMatchObject({
    compactionImmuneConstraints: [{ scopePath: 'interaction:i1', rule: expect.stringContaining('Redis') }],
  })
  // This is only the second request to the model, as `requests[1]` shows: drafting and answering
  // ask it nothing. The prompt carries both answers in their order, and the later one says that it
  // replaces the earlier.
  await client.runTurn({ conversationId: String(conversationId), prompt: 'Go on with it.' })
  expect(model.requests[1]?.body.messages.at(-1).content).toMatch(
    /Option: Memcached.*> Selected Option: Redis\nThis answer takes the place of the earlier one/s,
  )
  const sessionId = runtime.engine.resolveSessionIdForConversation(String(conversationId)) ?? ''
  const draft = () => client.requestJson('POST', `${path}/synthesize`, { channel: 'email' })
  expect(await draft()).toMatchObject({ heldForTaintConfirmation: true, sessionId })
  // Even with the session's state forgotten the next draft is held, so the taint has to be found
  // again from the conversation.
  forgetSessionState(sessionId)
  expect(await draft()).toMatchObject({ heldForTaintConfirmation: true })
})

test('a turn whose caller has gone ends, and one that has failed is not to be repeated', async () => {
  // Settles once the model has the request, so the caller hangs up on a turn that is under way.
  const begun = Promise.withResolvers<void>()
  const { client, runtime } = await startControlled([], ({ body }) => {
    if (!body.messages.at(-1).content.includes('forest')) return { status: 400, error: 'No trees.' }
    begun.resolve()
    return ['So far', { until: new Promise(() => {}) }]
  })
  // Plain `fetch`, because `chatCompletion` takes no signal and doesn't show the headers of the
  // response.
  const ask = (prompt: string, signal?: AbortSignal) =>
    fetch(`${client.baseUrl}/v1/chat/completions`, {
      method: 'POST',
      signal,
      body: JSON.stringify({ conversation_id: 'c1', messages: [{ role: 'user', content: prompt }] }),
    })
  const hangUp = new AbortController()
  const left = ask('Plant a forest.', hangUp.signal).catch(() => 'gone')
  await begun.promise
  hangUp.abort()
  expect(await left).toBe('gone')
  // The model's answer never ends by itself, so this would wait in vain if hanging up didn't end
  // the turn.
  await runtime.engine.waitForIdle('c1')

  const failed = await ask('Plant a tree.')
  // Client libraries for this kind of API often repeat a request after a 500; the header tells
  // them not to.
  expect([failed.status, failed.headers.get('x-should-retry')]).toEqual([500, 'false'])
  expect(await failed.json()).toMatchObject({ error: { message: expect.stringContaining('No trees.') } })
})

test('who leaves takes their turns along, and the next person’s programs see none of their chats', async () => {
  const begun = Promise.withResolvers<void>()
  const { client, runtime, say } = await startControlled([], ({ body }) => {
    if (!JSON.stringify(body.messages.at(-1)).includes('forest')) return ['Watered.']
    begun.resolve()
    return ['So far', { until: new Promise(() => {}) }]
  })
  // Two turns in one conversation, so one waits behind the other when the person leaves. Both have
  // to end as interrupted.
  const turns = ['Plant a forest.', 'And a hedge.'].map((prompt) => client.runTurn({ conversationId: 'hers', prompt }))
  say({ method: 'submit', conversationId: 'window', text: 'Plant a forest.' })
  await begun.promise
  // Three turns but two conversations, `hers` and `window`.
  await vi.waitFor(async () => expect(await client.listSessions()).toHaveLength(2))
  personLeaves()
  const interrupted = { ok: false, ending: 'interrupted', errorText: 'The person at the computer has left.' }
  expect(await Promise.all(turns)).toMatchObject([interrupted, interrupted])
  expect(await client.listSessions()).toEqual([])
  expect(await client.runTurn({ conversationId: 'his', prompt: 'Water it.' })).toMatchObject({ reply: 'Watered.' })
  expect((await client.listSessions()).map(({ id }) => id)).toEqual(['his'])
  await runtime.engine.waitForIdle('his')
})

test('other programs talk to the agent as to a model, and hear what this one cannot do', async () => {
  const { client } = await startControlled([[{ think: 'Hm.' }, 'Planted.']])
  // Content may be a list of parts. The last message is empty and yet the turn runs, so its prompt
  // comes from the one before.
  const messages = [
    { role: 'user', content: [{ type: 'text', text: 'Plant a tree.' }] },
    { role: 'user', content: '' },
  ]
  expect(await client.chatCompletion({ messages })).toMatchObject({
    model: 'agent-tavik',
    choices: [{ message: { content: 'Planted.', reasoning_content: 'Hm.' }, finish_reason: 'stop' }],
  })
  // The chat completion above has made a session, hence the count of 1.
  expect(await client.status()).toMatchObject({ ok: true, hostMode: 'desktop', sessionCount: 1 })
  expect(await client.fastPath.test('ping')).toMatchObject({ matched: true, ruleId: 'builtin.phatic.ping' })
  // Blanks and capitals in a target don't matter, and the receipt gives its full name. A known
  // target that can't do the task answers `ok: false`, while an unknown one like `bob` makes the
  // request fail.
  const help = { target: ' AGY ', prompt: 'Help' }
  expect(await client.delegate(help)).toMatchObject({ ok: false, receipt: { target: 'antigravity' } })
  expect(await client.runTurn({ prompt: '/claude Help' })).toMatchObject({
    ok: false,
    errorText: expect.stringContaining('delegate_not_connected'),
  })
  await expect(client.delegate({ ...help, target: 'bob' })).rejects.toThrow('requires target')
  await expect(client.uiControl({ action: 'explode' })).rejects.toThrow('Unsupported ui control action: explode')
  await expect(client.requestJson('GET', '/v1/')).rejects.toThrow('Unknown control endpoint: GET /v1/')
})

test('a rented GPU is connected when the person agrees, answers, and is given back', async () => {
  const { client, model } = await startControlled([['From afar.']])
  const gpu = await startTunnelPeer({
    // Passes what comes through the tunnel on to the scripted model, keeping only the path of the
    // address.
    answer: (request) => fetch(new URL(new URL(request.url).pathname, model.url), request),
    telemetry: () => ({ label: 'Rented', backend: 'cuda' }),
  })
  onTestFinished(() => gpu.close())
  // The first dialog is answered with button 0, which refuses, and later ones with 1, which
  // agrees.
  const ask = vi.spyOn(desktopShell.dialogs, 'message').mockResolvedValueOnce(0).mockResolvedValue(1)
  const sessionId = 'c1'
  const infer = (what: string, more = {}) =>
    client.requestJson('POST', `/v1/agent-tavik/infer/${what}`, { sessionId, ...more })
  const status = () => client.requestJson('GET', `/v1/agent-tavik/infer/status?sessionId=${sessionId}`)

  await expect(infer('connect')).rejects.toThrow('invite token is missing')
  await expect(infer('connect', { invite: gpu.invite })).rejects.toThrow('has not allowed it')
  expect(await status()).toMatchObject({ inferenceTarget: 'local', remoteActive: false, cloud: null })
  const cloud = { hostLabel: 'Rented' }
  expect(await infer('connect', { invite: gpu.invite })).toMatchObject({ ok: true, cloud, secretScrubbing: true })
  // Three attempts but two dialogs: without an invite the request fails before the person is
  // asked.
  expect(ask).toHaveBeenCalledTimes(2)
  expect(await status()).toMatchObject({ remoteActive: true, executionTarget: 'local', cloud })
  expect(await client.runTurn({ prompt: 'Where are you?', conversationId: sessionId })).toMatchObject({
    reply: 'From afar.',
  })
  expect(await infer('disconnect')).toMatchObject({ disconnected: true, mode: 'local' })
  // Disconnecting again is no error; the answer just says that there was nothing to end.
  expect(await infer('disconnect')).toMatchObject({ disconnected: false })
  expect(await status()).toMatchObject({ inferenceTarget: 'local', remoteActive: false, cloud: null })
})
