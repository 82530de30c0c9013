/*
 * Runs IDE methods through dispatchIdeInvoke against a test runtime whose model gives prepared
 * answers. Prompts go in by say, page.hears waits for what the runtime tells the page, and invoke
 * then asks for the state or changes it. The order matters, since some checks hold only once a
 * turn has ended or a command has begun.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { startTestRuntime } from '../runtime.fixture.ts'
import { dispatchIdeInvoke, toIpcErrorResult } from './dispatch-ide-invoke.ts'

const invoker =
  (runtime: DesktopRuntime) =>
  (method: string, params = {}) =>
    dispatchIdeInvoke(runtime, { method, params })

test('an agent goes on only after a clear yes', async () => {
  const look = { call: 'read', input: { path: '/etc/hostname' } }
  const { model, page, runtime, say } = await startTestRuntime({ answers: [[look], [look], ['I see.']] })
  runtime.applyPrefs({ interactiveApprovals: true })
  const invoke = invoker(runtime)
  say({ method: 'submit', conversationId: 'c1', text: 'What is this computer called?' })
  // The first read is refused on "yes", the second goes through on "once"; the agent is told the
  // outcome of both.
  for (const decision of ['yes', 'once']) {
    await page.hears({ kind: 'permission_asked' })
    const { pendingPermissions } = await invoke('ideGetState')
    const [{ id }] = pendingPermissions as [{ id: string }]
    expect(await invoke('ideReplyPermission', { id, decision })).toEqual({ ok: true })
    // Emptied so that the next round waits for the second question and does not take the first for
    // it.
    page.told.length = 0
  }
  await page.hears({ kind: 'ended', ending: 'finished' })
  const results = model.requests[2]!.body.messages.filter(({ role }) => role === 'tool')
  expect(results.map(({ content }) => content)).toEqual([
    'The user rejected this action.',
    expect.stringMatching(/^1\|/),
  ])
})

test('a conversation of this computer can be found, named, opened and put away', async () => {
  const { page, runtime, say } = await startTestRuntime({ answers: [['Hello.'], ['Here.']] })
  const invoke = invoker(runtime)
  const listed = async () => (await invoke('ideListLocalConversations')).conversations
  say({ method: 'submit', conversationId: 'c1', text: 'Plant a tree.' })
  await page.hears({ kind: 'ended' })
  // The list may lag behind the end of the turn, so it is asked again until the title is there.
  await vi.waitFor(async () => expect(await listed()).toMatchObject([{ id: 'c1', title: 'Plant a tree.' }]))

  expect(await invoke('ideUpdateLocalConversation', { id: 'c1', title: 'Greeting', pinned: true })).toEqual({
    ok: true,
  })
  expect(await listed()).toMatchObject([{ id: 'c1', title: 'Greeting', pinned: true }])
  await invoke('ideUpdateLocalConversation', { id: 'c1', archived: true })
  expect(await listed()).toEqual([])
  // Archiving takes the conversation out of the list but not out of the search.
  const { conversations } = await invoke('ideSearchLocalConversations', { query: 'tree' })
  expect(conversations).toMatchObject([{ id: 'c1', archived: true, excerpt: 'Plant a [tree].\nHello.' }])
  using database = new DatabaseSync(process.env.VX_SEARCH_DB_PATH!)
  // A SQLite trigger fires for each row deleted, so a row is put in first. Deleting it then fails,
  // and the search must still find the conversation.
  database.exec(`
    INSERT INTO conversation_tails VALUES ('c1', 2, 'More.');
    CREATE TRIGGER full BEFORE DELETE ON conversation_tails BEGIN SELECT RAISE(ABORT, 'The disk is full.'); END`)
  expect(await invoke('ideSearchLocalConversations', { query: 'tree' })).toMatchObject({
    conversations: [{ id: 'c1' }],
  })

  const { messages } = await invoke('ideLoadLocalConversation', { id: 'c1' })
  const said = [
    { role: 'user', text: 'Plant a tree.' },
    { role: 'assistant', text: 'Hello.', ending: 'finished', streaming: false },
  ]
  expect(messages).toMatchObject(said)
  // Another window that shows it reads it anew.
  expect(await listed()).toEqual([])
  // Loading alone leaves it archived; showing it in a window brings it back to the list.
  say({ method: 'setConversation', conversationId: 'c1' })
  await vi.waitFor(async () => expect(await listed()).toMatchObject([{ id: 'c1' }]))

  await invoke('ideUpdateLocalConversation', { id: 'c1', archived: true })
  // A new prompt brings an archived conversation back as well.
  say({ method: 'submit', conversationId: 'c1', text: 'And another one.' })
  await vi.waitFor(async () => expect(await listed()).toMatchObject([{ id: 'c1' }]))
  await page.hears({ kind: 'reply', text: 'Here.' })
})

test('an archived conversation works no more, and its command was stopped, not wrong', async () => {
  const wait = { call: 'shell', input: { command: 'sleep 60' } }
  const { page, runtime, say } = await startTestRuntime({ answers: [[wait]] })
  const invoke = invoker(runtime)
  say({ method: 'submit', conversationId: 'c1', text: 'Wait.' })
  // The command has to be under way, or archiving would have no command to stop.
  await page.hears({ kind: 'ask', command: 'sleep 60' })
  await invoke('ideUpdateLocalConversation', { id: 'c1', archived: true })
  // No waiting is needed here: the invoke returns only after stopWork is done, so the page has
  // been told by then.
  expect(page.told).toContainEqual(expect.objectContaining({ kind: 'ended', ending: 'interrupted' }))
  const { messages } = await invoke('ideLoadLocalConversation', { id: 'c1' })
  const activity = [{ command: 'sleep 60', exit: null, interrupted: true }]
  expect(messages).toMatchObject([{ text: 'Wait.' }, { ending: 'interrupted', activity }])
})

test('a long conversation is given from its end on', async () => {
  const answers = Array.from({ length: 80 }, (_, number) => [`Answer ${number}.`])
  const { page, runtime, say } = await startTestRuntime({ answers })
  const invoke = invoker(runtime)
  // 80 prompts and 80 answers make 160 messages. Clearing page.told makes each round wait for its
  // own end.
  for (const number of answers.keys()) {
    page.told.length = 0
    say({ method: 'submit', conversationId: 'c1', text: `Prompt ${number}.` })
    await page.hears({ kind: 'ended' })
  }
  const load = async (before?: unknown) => {
    const { earlier, messages } = await invoke('ideLoadLocalConversation', { id: 'c1', before })
    return { earlier, texts: (messages as { text: string }[]).map(({ text }) => text) }
  }
  const end = await load()
  const beginning = await load(end.earlier)
  // Fewer than 160 texts show that the first load was cut, and no earlier place after the second
  // shows that two loads reach the beginning.
  expect([end.texts.length < 160, end.texts.at(-1), beginning.earlier]).toEqual([true, 'Answer 79.', undefined])
  const all = answers.flatMap(([answer], number) => [`Prompt ${number}.`, answer])
  expect([...beginning.texts, ...end.texts]).toEqual(all)
})

test('settings take only what they can hold, and the model has a way of its own', async () => {
  const { runtime } = await startTestRuntime()
  const invoke = invoker(runtime)
  runtime.selectModel('google/gemini-4-neon')
  const params = {
    activePanelTab: 'terminal',
    fontSize: 15,
    localOnlyMode: false,
    selectedModel: 'google/gemini-4-neon',
  }
  const { prefs } = await invoke('ideSetPrefs', params)
  // Of the four values sent, only fontSize comes back as given. The panel tab and localOnlyMode
  // come back with other values, and the model sent here is not taken.
  const kept = { activePanelTab: 'review', fontSize: 15, localOnlyMode: true, selectedModel: 'agent-tavik/agent-tavik' }
  expect(prefs).toMatchObject(kept)
  expect(await invoke('wallet:steal')).toEqual({ ok: false, error: 'Unknown IDE method: wallet:steal' })
})

test('a page hears of its models however long git takes', async () => {
  const { runtime } = await startTestRuntime()
  // A promise that never settles plays a git that hangs; the state must come all the same, with no
  // files.
  Object.assign(runtime.windowBus, { refreshGitStatusAndPush: () => new Promise(() => {}) })
  const state = await invoker(runtime)('ideGetState')
  expect(state).toMatchObject({ ok: true, git: { files: [] }, prefs: { fontSize: expect.any(Number) } })
})

// Tag and code are passed on for the failure that has a _tag. The code ENOENT of a plain Error is
// left out, and a thrown string becomes the message itself.
test.each([
  [
    { _tag: 'WalletNotSentError', code: 'offline', message: 'Not sent.' },
    { errorTag: 'WalletNotSentError', errorCode: 'offline' },
  ],
  [Object.assign(new Error('Not sent.'), { code: 'ENOENT' }), {}],
  ['Not sent.', {}],
])('a failure becomes an answer', (failure, type) => {
  expect(toIpcErrorResult(failure)).toEqual({ ok: false, error: 'Not sent.', ...type })
})
