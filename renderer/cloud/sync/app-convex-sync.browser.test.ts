/*
 * Tests the sync service against a mocked `fetch`, while localStorage, IndexedDB and encryption
 * are those of a real browser. Each request with a body is recorded in `calls` and then answered
 * by `answer`, which a test replaces to play a cloud that is offline, busy or refusing. Several
 * services in one test stand for several pages or restarts that share the browser's storage. That
 * storage isn't emptied between tests, so what an account leaves there can be met by a later test
 * that uses the same name.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ConvexAccess } from '../convex-browser-client.ts'
import { AppConvexSyncService } from './app-convex-sync.ts'

/**
 * A request as the mock records it: the fields of its JSON body, with the authorization header as
 * `token`. Changes to a chat's entry come without a path, by which a test tells them apart.
 */
interface Call {
  path: string
  args: Record<string, unknown>
  token: string
}

/** The cloud: hands out tokens, answers requests, and does what a test says with each call of the backend. */
let pages: Record<string, unknown> = {}
/**
 * Emptied through its length and never replaced, so that everything that refers to it sees the
 * same list.
 */
const calls: Call[] = []
let answer: (call: Call) => unknown | Promise<unknown>
let tokens = 0
// `pages` isn't reset here: a test that fills it has to empty it again.
beforeEach(() => {
  calls.length = 0
  tokens = 0
  // The request is recorded before it is answered, so the first answer says 1 and the third says
  // 3. That gives each write a higher sequence than the one before.
  answer = () => ({ status: 'success', value: { lastEventSeq: calls.length } })
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (String(url).endsWith('/api/auth/sync-token')) {
      return Response.json({ token: `token-${++tokens}`, accountId: 'acct_1', expiresAtMs: Date.now() + 3_600_000 })
    }
    // A request without a body reads a page, and one that isn't in `pages` gets a 404. Such reads
    // are not in `calls`.
    if (!init?.body) return Response.json(pages[String(url)], { status: String(url) in pages ? 200 : 404 })
    const call = { ...JSON.parse(String(init?.body)), token: new Headers(init?.headers).get('authorization') }
    calls.push(call)
    const given = await answer(call)
    // A test gives a whole `Response` when the HTTP status matters; anything else is sent as JSON
    // with status 200.
    return given instanceof Response ? given : Response.json(given)
  })
})

const turn = { conversationId: 'c', turnId: 't', cwd: '/work', text: 'Hi' }
const reply = { ...turn, text: 'Hello.', activity: [], errorText: '', ending: 'finished' }
/**
 * A new service with its own access and memory is what a reload or a second window would have.
 */
const open = () => new AppConvexSyncService(new ConvexAccess())
/** Without reads: what the browser knows is shown before they are answered, perhaps only in the next test. */
const writes = () => calls.filter(({ args }) => args.operation)
const operations = () => writes().map(({ args }) => args.operation)

test('writes of a conversation come in order, and its deltas only while the turn runs', async () => {
  const sync = open()
  const settled = vi.fn()
  sync.onWriteSettled(settled)
  const asked = sync.saveUserMessage({ ...turn, title: 'Hi' })
  const delta = { conversationId: 'c', turnId: 't', kind: 'text_delta', text: 'Hel', deltaSeq: 1 } as const
  const early = sync.appendStreamDelta(delta)
  // The conversation is busy as soon as the message is handed over, before anything was awaited.
  expect(sync.hasInFlightWrite('c')).toBe(true)
  await Promise.all([asked, early])
  const answered = sync.saveAssistantTurn(reply)
  // The end of the turn is remembered at once when the reply is handed over, so the second delta,
  // which waits for that write, is dropped and makes no call.
  await Promise.all([answered, sync.appendStreamDelta({ ...delta, deltaSeq: 2 })])

  expect(calls.map(({ path }) => path)).toEqual(['sync:applySync', 'events:appendStreamDelta', 'sync:applySync'])
  expect(calls[0]!.args).toMatchObject({ title: 'Hi', userText: 'Hi', workspace: '/work' })
  // Heard twice, as the conversation became free after the prompt and again after the reply.
  await vi.waitFor(() => expect(settled).toHaveBeenCalledTimes(2))
  expect(sync.getMinCommittedSeq('c')).toBe(3)
})

test('a token that is refused is replaced once, and a turn that is refused is stored with its reply alone', async () => {
  answer = ({ token }) => (token.endsWith('1') ? new Response('', { status: 401 }) : { status: 'error' })
  const sync = open()
  // The activity gives the turn more than one event. With the reply alone there would be no
  // shorter form to fall back on.
  const activity = [{ id: 'a', kind: 'command', command: 'ls', output: '' } as const]
  expect(await sync.saveAssistantTurn({ ...reply, activity })).toBe(false)
  // The first request is refused for its token and repeated with the second one. That is refused
  // for its content, so the short form follows, with the same token.
  expect(operations()).toEqual(['app-a:c:t', 'app-a:c:t', 'app-a:c:t:min'])
  expect(calls.map(({ token }) => token)).toEqual(['Bearer token-1', 'Bearer token-2', 'Bearer token-2'])
})

test('what is set about a chat shows in every list, and waits until the cloud takes or refuses it', async () => {
  let status = 503
  const row = { externalId: 'c', title: 'Hi', lastEventSeq: 1 }
  const changes: unknown[] = []
  answer = ({ path, ...change }) => {
    if (!path) changes.push(change)
    if (!path) return new Response('{}', { status })
    return { status: 'success', value: path === 'conversations:list' ? [row] : { lastEventSeq: 1 } }
  }
  const without = open()
  without.enter('fay')
  await without.saveUserMessage({ ...turn, title: 'Hi', projectId: 'p' })
  // With `isSent` false the change is only kept. The project comes from the message before it, and
  // both have to show in the list together.
  without.changeEntry({ accountId: 'fay', conversationId: 'c', isSent: false }, { title: 'Roof', pinned: true })
  const shown = { title: 'Roof', pinned: true, projectId: 'p' }
  expect(without.takeList('fay', [row])).toMatchObject([shown])

  const page = open()
  page.enter('fay')
  const refused = vi.fn()
  page.onRefused(refused)
  // The changes are written to the browser's storage without anybody waiting for it, so the new
  // page may need several tries to find them.
  await vi.waitFor(async () => {
    expect(await page.loadLatestConversation()).toMatchObject({ conversations: [{ ...shown, accountId: 'fay' }] })
  })
  expect(refused).not.toHaveBeenCalled()
  // A 503 leaves the change waiting, while a 403 is final: the change is dropped and the cloud's
  // own title shows again.
  status = 403
  // It is sent before the list is asked for.
  expect(await page.loadLatestConversation()).toMatchObject({ conversations: [{ title: 'Hi' }] })
  // Project, title and pin go out as one change, so the refusal is heard once, too.
  expect(changes.at(-1)).toMatchObject(shown)
  expect(refused).toHaveBeenCalledExactlyOnceWith(shown)
})

test('what the cloud refuses to keep stays, and where it was said', async () => {
  const sync = open()
  sync.enter('gus')
  const refused = vi.fn()
  sync.onRefused(refused)
  answer = () => ({ status: 'error' })
  expect(await sync.saveUserMessage({ ...turn, title: 'Hi' })).toBe(false)
  expect(refused).toHaveBeenCalledOnce()

  const next = open()
  next.enter('gus')
  // Said a minute later than the refused prompt, so the transcript must show that prompt before
  // it.
  const later = {
    sequence: 1,
    turnId: 'later',
    kind: 'user_message',
    text: 'And then?',
    createdMs: Date.now() + 60_000,
  }
  const snapshot = { conversation: { externalId: 'c', lastEventSeq: 1 }, events: [later] }
  answer = ({ path }) => ({ status: 'success', value: path.startsWith('snapshots') ? snapshot : [] })
  expect(await next.loadLatestConversation()).toMatchObject({
    conversations: [{ id: 'c', title: 'Hi' }],
    messages: [{ text: 'Hi' }, { text: 'And then?' }],
  })
  // Counts the writes of both pages: the second one shows the refused prompt but doesn't send it
  // again.
  expect(operations()).toEqual(['app-u:c:t'])
})

test('what is said without a network outlives the page, and reaches the cloud once, in order', async () => {
  let isOnline = false
  answer = ({ args }) => {
    // What a real `fetch` does without a network: it throws and gives no response.
    if (!isOnline) throw new TypeError('Failed to fetch')
    return { status: 'success', value: args.operation ? { lastEventSeq: 1 } : null }
  }
  const earlier = open()
  earlier.enter('ada')
  // Not awaited, since these promises can't settle while the cloud is out of reach.
  void earlier.saveUserMessage({ ...turn, title: 'Cellar' })
  void earlier.saveAssistantTurn(reply)
  await vi.waitFor(async () => expect(await storedTexts()).toHaveLength(2))
  // The words must not be readable in what the browser stores.
  expect((await storedTexts()).join()).not.toMatch(/Hello|Cellar/)

  const [page, other] = [open(), open()]
  const known = async (sync: AppConvexSyncService, accountId: string) => {
    sync.enter(accountId)
    return sync.loadLatestConversation()
  }
  expect(await known(page, 'ada')).toMatchObject({
    conversations: [{ id: 'c', title: 'Cellar' }],
    messages: [{ text: 'Hi' }, { text: 'Hello.' }],
    isFromHere: true,
  })
  expect(page.hasInFlightWrite('c')).toBe(true)
  expect(await known(other, 'bob')).toBeNull()
  expect(await known(other, 'ada')).not.toBeNull()

  // This page knows the writes but has signed out, so sending them is left to the other two. They
  // hold the same writes, and still each may reach the cloud once, the prompt before the reply.
  page.forget()
  // The failed attempts were recorded as well and would spoil the count.
  calls.length = 0
  isOnline = true
  dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect([earlier, other].some((sync) => sync.hasInFlightWrite('c'))).toBe(false), 5000)
  expect(operations()).toEqual(['app-u:c:t', 'app-a:c:t'])
  expect(await storedTexts()).toEqual([])
})

test('what is being stored while its person leaves shows to nobody else', async () => {
  const page = open()
  page.enter('ada')
  const said = page.saveUserMessage({ ...turn, title: 'Cellar' })
  page.forget()
  page.enter('bob')
  await said
  // The default answer is no list, so anything shown here could only come from what the browser or
  // the page remembers.
  expect(await page.loadLatestConversation()).toBeNull()
})

test('what hangs while its person leaves is not sent again for the next one', async () => {
  const page = open()
  const hanging = Promise.withResolvers<Response>()
  answer = () => hanging.promise
  page.enter('ivy')
  const said = page.saveUserMessage({ ...turn, title: 'Hi' })
  await vi.waitFor(() => expect(writes()).toHaveLength(1))
  page.forget()
  page.enter('bob')
  // A 401 normally leads to another try with a new token. Here that token would be of the next
  // person, so the write has to end instead.
  hanging.resolve(new Response('', { status: 401 }))
  expect(await said).toBe(false)
  // Gives a wrongly repeated write time to appear before the writes are counted.
  await page.query('conversations:list', {})
  expect(writes()).toHaveLength(1)
})

test('what a page had no time to store is stored by the next one, in the same account', async () => {
  // Encryption that never ends keeps the writes from being stored, so only the short notes in
  // localStorage are left of them.
  const sealing = vi.spyOn(SubtleCrypto.prototype, 'encrypt').mockReturnValue(new Promise(() => {}))
  const left = open()
  left.enter('eve')
  void left.saveUserMessage({ ...turn, title: 'Hi' })
  void left.saveAssistantTurn(reply)
  await vi.waitFor(() => expect(sealing).toHaveBeenCalled())
  sealing.mockRestore()

  const heard = { text: 'Hello.', activity: [], errorText: '' }
  // The text has to be as long as the note says, 2 characters here, or the prompt isn't taken for
  // the one that was left.
  const said = { prompt: { text: 'Hi', title: 'Hi' }, reply: heard, isRunning: false }
  // Bob must not send what Eve left, her first page sends both writes, and her second finds
  // nothing more to do.
  for (const accountId of ['bob', 'eve', 'eve']) {
    const page = open()
    page.enter(accountId)
    await page.saveLeftWrites(async () => said)
    await vi.waitFor(() => expect(page.hasInFlightWrite('c')).toBe(false))
  }
  expect(writes().map(({ args }) => [args.operation, args.title, args.output])).toEqual([
    ['app-u:c:t', 'Hi', undefined],
    ['app-a:c:t', undefined, 'Hello.'],
  ])
})

test.each([
  ['is busy', () => new Response('', { status: 503 }), [true, ['app-a:c:t', 'app-a:c:t']]],
  ['only a gateway answers for', () => new Response('<html>', { status: 404 }), [true, ['app-a:c:t', 'app-a:c:t']]],
  ['has the turn', () => ({ status: 'error', errorData: { _tag: 'SyncConflictError' } }), [true, ['app-a:c:t']]],
  ['fails at it', () => Response.json({ status: 'error' }, { status: 560 }), [true, ['app-a:c:t', 'app-a:c:t:min']]],
])('a backend that %s costs no words', async (_, refuse, outcome) => {
  // The present request is already counted, so a length of 1 means the first write. Whatever
  // follows it is accepted.
  answer = ({ args }) => (args.operation && operations().length === 1 ? refuse() : { status: 'success', value: null })
  const activity = [{ id: 'a', kind: 'command', command: 'ls', output: '' } as const]
  const isTaken = open().saveAssistantTurn({ ...reply, activity })
  await vi.waitFor(() => expect(operations()).not.toEqual([]))
  // Makes a write that waits for its next try go at once.
  dispatchEvent(new Event('online'))
  expect([await isTaken, operations()]).toEqual(outcome)
})

test('a turn that ends with the program is over for other devices, too', async () => {
  const left = open()
  left.enter('hal')
  await left.saveUserMessage({ ...turn, title: 'Hi' })
  calls.length = 0
  // A note carries the mark of its page. With another mark it looks like one whose page is closed,
  // though the service that wrote it still exists in this test.
  const leave = () => {
    const key = 'vantrel_left_writes_v1'
    localStorage.setItem(key, localStorage.getItem(key)!.replace(/"page":"[^"]*"/g, '"page":"gone"'))
  }
  // Within this test the name means the half-finished reply and hides the function that answers
  // requests.
  const answer = { text: 'Half', activity: [], errorText: '', ending: 'interrupted' }
  const running: string[] = []
  const takeUp = async (isRunning: boolean, endedIn?: string) => {
    const page = open()
    page.enter('hal')
    const readHere = async () => ({ prompt: { text: 'Hi', title: 'Hi', answer }, isRunning })
    for (const { turnId } of await page.saveLeftWrites(readHere, endedIn)) running.push(turnId)
    await vi.waitFor(() => expect(page.hasInFlightWrite('c')).toBe(false))
    return calls.map(({ args }) => [args.output, args.stopReason])
  }
  // Another window is open, and still waits for the end.
  expect(await takeUp(false)).toEqual([])
  leave()
  // A turn that still runs is only reported. The second call asks for the end of another
  // conversation and passes this one over, so neither writes anything.
  expect([await takeUp(true), await takeUp(false, 'other')]).toEqual([[], []])
  expect(running).toEqual([turn.turnId])
  // Somebody who logs out meanwhile finds it when they are back.
  const other = open()
  other.enter('hal')
  await other.saveLeftWrites(async () => {
    // The account changes while the transcript is being read, so the loop stops before it removes
    // the note.
    other.forget()
    return { isRunning: false }
  })
  expect(await takeUp(false, 'c')).toEqual([['Half', 'interrupted']])
})

test('two prompts that were answered together have one answer after a restart', async () => {
  const left = open()
  left.enter('jo')
  await left.saveUserMessage({ ...turn, title: 'Hi' })
  await left.saveUserMessage({ ...turn, turnId: 'next' })
  await left.saveUserMessage({ ...turn, conversationId: 'other' })
  const notes = () => JSON.parse(localStorage.getItem('vantrel_left_writes_v1') ?? '[]')
  // One note for a missing reply is kept per conversation: the later prompt has replaced the
  // first, and the other conversation is untouched.
  expect(notes()).toMatchObject([{ turnId: 'next' }, { conversationId: 'other' }])
  await left.saveAssistantTurn({ ...reply, turnId: 'next' })
  expect(notes()).toMatchObject([{ conversationId: 'other' }])
  // Removes the last note, which would otherwise stay in the browser after this test.
  await left.saveAssistantTurn({ ...reply, conversationId: 'other' })
})

test('a slow start begins where something was said last', async () => {
  const row = (externalId: string, updatedMs: number) => ({ externalId, title: externalId, updatedMs, lastEventSeq: 1 })
  const page = open()
  page.enter('kim')
  page.takeList('kim', [row('c', 1), row('phone', 2)])
  // The list never arrives, so after 300 ms the page goes by what the browser remembers.
  answer = ({ path }) => (path === 'conversations:list' ? new Promise(() => {}) : { status: 'success', value: [] })
  const next = async () => {
    const opened = open()
    opened.enter('kim')
    return (await opened.loadLatestConversation())?.conversationId
  }
  // Stamped with the present time, which puts this chat before the one with `updatedMs` 2.
  await page.saveUserMessage(turn)
  expect(await next()).toBe('c')
  await page.saveUserMessage({ ...turn, conversationId: 'new', title: 'Hi' })
  expect(await next()).toBe('new')
})

/** What lies in the browser of Ada's unsent words. */
async function storedTexts(): Promise<string[]> {
  // Opened without a version, so it takes the database as the service has made it. The handler may
  // be set afterwards, since the event can't come before this code yields.
  const opening = indexedDB.open('vantrel_sync_cache_v1')
  await new Promise((resolve) => {
    opening.onsuccess = resolve
  })
  const database = opening.result
  const all = database.transaction('kv').objectStore('kv').getAll()
  await new Promise((resolve) => {
    all.onsuccess = resolve
  })
  // A connection left open would hold up a later upgrade or deletion of the database.
  database.close()
  return all.result
    .filter(({ accountId, kind }) => accountId === 'ada' && kind === 'turnWrite')
    .map(({ value }) => value)
}

test('events that a snapshot lacks are read in pages', async () => {
  const event = (sequence: number) => ({ sequence, turnId: `${sequence}`, kind: 'user_message', text: `${sequence}` })
  answer = ({ path, args }) => {
    const after = Number(args.afterSeq)
    const snapshot = { conversation: { externalId: 'c', lastEventSeq: 602 }, events: [event(1)] }
    // After event 1 the first page has 500 events, 2 to 501, and the second has 101, up to 602.
    // Being shorter than 500, it is the last, which makes three calls with the snapshot.
    const page = Array.from({ length: Math.min(500, 602 - after) }, (_, index) => event(after + 1 + index))
    return { status: 'success', value: path === 'events:listEvents' ? page : snapshot }
  }
  const loaded = await open().loadConversationSnapshot('c')
  expect(loaded).toMatchObject({ lastEventSeq: 602, remoteStreaming: false })
  expect(loaded!.messages).toHaveLength(602)
  expect(calls).toHaveLength(3)
})

test('texts that the cloud keeps sealed are shown as they read', async () => {
  const [title, text] = ['vx_v2:title', 'vx_v2:text']
  answer = ({ path }) => {
    const conversation = { externalId: 'c', title, lastEventSeq: 1 }
    const events = [{ sequence: 1, turnId: 't', kind: 'user_message', text }]
    return { status: 'success', value: path === 'conversations:list' ? [conversation] : { conversation, events } }
  }
  const sync = open()
  const thread = { externalId: 'c', title, blockedQuestion: 'vx_v2:question' }
  // No page can be read yet, so a sealed question becomes empty, a title gets a general name and a
  // message is left out.
  expect(await sync.openTitles({ threads: [thread] })).toMatchObject({ threads: [{ blockedQuestion: '' }] })
  expect(await sync.loadLatestConversation()).toMatchObject({
    conversations: [{ title: 'Encrypted conversation' }],
    messages: [],
  })
  // The same service has to ask again: that these pages were missing before must not be
  // remembered.
  pages = {
    '/api/v1/conversations?limit=100': { conversations: [{ id: 'c', title: 'Plans', blockedQuestion: 'Red?' }] },
    '/api/v1/conversations/c': { events: [{ eventId: 1, text: 'Hi' }] },
  }
  const readable = { conversations: [{ title: 'Plans' }], messages: [{ text: 'Hi' }] }
  expect(await sync.loadLatestConversation()).toMatchObject(readable)
  expect(await sync.openTitles({ threads: [thread] })).toMatchObject({ threads: [{ blockedQuestion: 'Red?' }] })
  // The pages are gone, and the service still shows what it has read from them.
  pages = {}
  expect(await sync.loadLatestConversation()).toMatchObject(readable)
})

test('a chat keeps its name when nobody says what the present one reads', async () => {
  const list = [{ externalId: 'c', title: 'vx_v2:old', lastEventSeq: 1 }]
  answer = ({ path }) => ({ status: 'success', value: path === 'conversations:list' ? list : null })
  const nameFor = async () => {
    const page = open()
    page.enter('ivy')
    return (await page.loadLatestConversation())?.conversations[0]?.title
  }
  pages = { '/api/v1/conversations?limit=100': { conversations: [{ id: 'c', title: 'Plans' }] } }
  expect(await nameFor()).toBe('Plans')
  pages = {}
  // Changes the row that `answer` keeps returning. The name is asked for twice because the first
  // page stores its list again, and must not store it without the known name.
  list[0]!.title = 'vx_v2:new'
  expect([await nameFor(), await nameFor()]).toEqual(['Plans', 'Plans'])
})
