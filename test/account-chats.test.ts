/*
 * Drives the whole desktop program through chats with and without an account, against local peers
 * for the backend, the cloud and the chat model. The tests run in order and share one home folder,
 * so each builds on the chats, drafts and login that earlier ones left there. What reached the
 * cloud is read back from the calls that the backend peer recorded. The model's answers stand in
 * one list in the order of the prompts, so a prompt added in one test shifts the answers of those
 * after it.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { ConversationSearchIndex } from '#main/memory/transcripts/conversation-search-index.ts'
import { type BackendPeer, startBackendPeer } from '#test/peers/backend.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, type CloudRequest, startCloudPeer } from '#test/peers/cloud.ts'
import { type OpenProgram, openProgram } from './person.ts'

let home: string
let backend: BackendPeer
let cloud: CloudPeer
let model: ChatModelPeer
let program: OpenProgram
let isCloudAway = false
/** What answers in the backend's place, by what is said. */
const others: Record<string, { status: number; body: string }> = {}
/**
 * A set, so that an output which the program sends again and again counts once.
 */
const tried = new Set<string>()
/**
 * Bodies of the title and pin changes that reached the cloud, one entry per request.
 */
const changes: unknown[] = []
/**
 * Holds the answer "Nearly done." open, so that its turn begins without an account and ends with
 * one.
 */
const loggedIn = Promise.withResolvers<void>()

beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), 'vantrel-chats-'))
  backend = await startBackendPeer({
    // An output without an entry in `others` gives undefined here, which leaves the call to the
    // backend peer itself.
    intercept(_, { output }) {
      if (others[output]) tried.add(output)
      return others[output]
    },
  })
  // Takes the chat's id from the last part of the route before "/meta": "PATCH /a/b/meta" gives
  // "b". The change is passed to the backend too, so that both peers hold the same title and pin.
  // Other routes give undefined and are answered as usual.
  const change = ({ route, body }: CloudRequest) => {
    const [, externalId] = route.match(/^PATCH .*\/(.+)\/meta$/) ?? []
    if (!externalId) return undefined
    changes.push(body)
    backend.mutate('conversations:updateMeta', { externalId, ...body })
    return { status: 200, json: {} }
  }
  cloud = await startCloudPeer({
    routes: { 'POST /api/auth/sync-token': () => backend.grant() },
    // Read at each request, so a test can cut the cloud off at any moment by setting the flag.
    intercept: (request) => (isCloudAway ? 'lost' : change(request)),
  })
  // Never settles, so the turn that says "Half" is still running when the program is killed.
  const forEver = new Promise(() => {})
  // One inner array is one answer: three for the first test, two for the second, then "Half" for
  // the crash, "Yes." for the fork, "Nearly done." for the login in mid-turn and "Hers." for the
  // chat that changes hands.
  model = await startChatModelPeer({
    routes: { 'POST /v1/prefix/prewarm': {} },
    answers: [
      ...[['One.'], ['Two.'], ['Three.'], ['Refused.'], ['Late.']],
      ...[['Half', { until: forEver }], ['Yes.'], ['Nearly ', { until: loggedIn.promise }, 'done.'], ['Hers.']],
    ],
  })
})
// The program goes first, while its peers still answer, and the folder last, when nobody writes in
// it any more. Removal is retried because files may stay busy for a moment after the exit.
afterAll(async () => {
  await program.quit()
  await Promise.all([backend.close(), cloud.close(), model.close()])
  await rm(home, { recursive: true, maxRetries: 5 })
})

/**
 * Opens the program on the same home each time, so a second start finds what the first one kept.
 * It replaces `program`, so the one before must have quit or been killed. The model's address
 * loses a trailing "/v1".
 */
const start = async () => {
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  program = await openProgram(home, env)
}

/**
 * The answer must be new to the thread, or text from an earlier turn could end the wait too soon.
 */
async function ask(words: string, answer: string) {
  await program.say(words)
  await program.waitFor('app-thread', answer)
}

/** Nobody can type and leave in the same moment. */
const pause = () => program.run(`new Promise((resolve) => setTimeout(resolve, 1000))`)

/**
 * With the flag g this gives every match in the order of the thread, so a turn shown twice makes
 * the list longer. Without any match it is null.
 */
const said = async (words: RegExp) => (await program.text('app-thread')).match(words)
/** What the cloud has, in order. */
const kept = () =>
  backend.calls.filter(({ path }) => path === 'sync:applySync').map(({ args }) => args.userText ?? args.output)

test('a chat of the account is whole, also when something was said in it without the cloud', async () => {
  await start()
  await program.signIn('ada@example.org')
  await program.waitFor('app-sidebar', 'Ada')
  await ask('In the cloud', 'One.')
  // The answer is on the page before it is in the cloud. Without this wait, the switch to local
  // work could overtake the first turn.
  await expect.poll(kept).toContain('One.')
  await program.call('enterLocalOnly')
  await program.waitFor('app-sidebar', 'Local')
  await ask('On my own', 'Two.')
  // Only one chat exists yet, so the first match is its row. The row's inner "-hit" element has
  // the same prefix, but comes later in the document.
  const id = await program.run<string>(
    `document.querySelector('[data-testid^="app-sidebar-conv-"]').dataset.testid.replace('app-sidebar-conv-', '')`,
  )
  await program.click(`app-sidebar-row-menu-${id}`)
  await program.click(`app-sidebar-rename-${id}`)
  await program.fill(`app-sidebar-rename-input-${id}`, 'Both')
  await program.click(`app-sidebar-rename-save-${id}`)
  await program.waitFor('app-sidebar', 'Both')
  await program.click(`app-sidebar-row-menu-${id}`)
  await program.click(`app-sidebar-pin-${id}`)
  // Focus is back on the chat's row once the menu has closed, so by then the pin has been dealt
  // with and the empty list below means something.
  const focused = () => program.run('document.activeElement?.dataset.testid')
  await expect.poll(focused).toBe(`app-sidebar-conv-${id}-hit`)
  expect(changes).toEqual([])

  await program.call('exitLocalOnly')
  await program.waitFor('app-sidebar', 'Ada')
  // Renaming and pinning were two steps offline, yet must arrive as one request with the final
  // values.
  await expect.poll(() => changes).toEqual([{ title: 'Both', pinned: true }])
  await ask('And again', 'Three.')
  await expect.poll(kept).toContain('Three.')
  await program.quit()
  await start()
  await program.waitFor('app-thread', 'Three.')
  const words = ['In the cloud', 'One', 'On my own', 'Two', 'And again', 'Three']
  // Six phrases, each once and in the order in which they were said, though the middle pair was
  // said without the cloud.
  expect(await said(new RegExp(words.join('|'), 'g'))).toEqual(words)
  expect(kept()).not.toContain('On my own')
})

test('what the cloud refuses stays, and what never got there arrives', async () => {
  // Two ways to fail: a proper reply that says no, and a page from some network in between that
  // never let the call through. The first is final, the second must be tried again.
  others['Refused.'] = { status: 200, body: '{"status":"error","errorMessage":"Too much."}' }
  others['Late.'] = { status: 403, body: '<html>Log in to the network</html>' }
  await ask('Keep this', 'Refused.')
  await ask('And this', 'Late.')
  await expect.poll(() => [...tried]).toEqual(['Refused.', 'Late.'])
  await program.quit()
  // Counted after the program has quit, so the number can't grow before the next start.
  const before = kept().length
  // Only this obstacle goes away; "Refused." would still be refused.
  delete others['Late.']
  await start()
  await program.waitFor('app-thread', 'Late.')
  expect(await said(/Keep this|Refused|And this|Late/g)).toEqual(['Keep this', 'Refused', 'And this', 'Late'])
  await expect.poll(() => kept().slice(before)).toEqual(['Late.'])
})

test('a crash in mid-turn costs nothing that was typed, and ends the turn for other devices, too', async () => {
  await program.say('Go on')
  await program.waitFor('app-thread', 'Half')
  await program.type('Then this')
  // Ctrl+Enter puts the prompt in the queue behind the running turn. The event bubbles, so that
  // listeners further up the page get it as well.
  await program.run(`document.querySelector('[data-testid="app-input"]').dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true, cancelable: true })
  )`)
  await program.waitFor('queued-run-item', 'Then this')
  await program.type('And when you')
  await pause()
  await program.kill()
  await start()
  await program.waitFor('app-input', 'And when you')
  await program.waitFor('queued-run-item', 'Then this')
  // The half answer is sent after the restart with a reason for its end, so other devices don't
  // show the turn as running for ever.
  const last = () => backend.calls.findLast(({ path }) => path === 'sync:applySync')?.args
  await expect.poll(last).toMatchObject({ output: 'Half', stopReason: 'interrupted' })

  await program.call('authLogout')
  await program.waitFor('app-sidebar', 'Local')
  expect(await program.text('app-input')).not.toContain('And when')
  // This draft is typed with no account, and must outlast a restart without the account's own
  // draft coming back.
  await program.type('Just for me')
  await pause()
  await program.quit()
  await start()
  await program.waitFor('app-input', 'Just for me')
  expect(await program.text('app-input')).not.toContain('And when')
})

test('one can log out while the cloud is away, and leaves nothing to the next person', async () => {
  const hasChat = async () => (await program.text('app-sidebar')).includes('Both')
  await program.signIn('ada@example.org')
  await expect.poll(hasChat).toBe(true)
  // The draft from before the login is still in the input, while the account's draft waits in its
  // own chat, "Both".
  expect(await program.text('app-input')).toBe('Just for me')
  await program.openChat('Both')
  await program.waitFor('app-input', 'And when you')
  await program.waitFor('queued-run-item', 'Then this')
  await program.quit()
  // Set between two runs, so the new one never reaches the cloud and must list the chats from what
  // it has at home.
  isCloudAway = true
  await start()
  await expect.poll(hasChat).toBe(true)
  await program.click('app-account-menu-trigger')
  await program.click('account-menu-item-sign-out')
  await expect.poll(hasChat).toBe(false)
  await program.quit()
  isCloudAway = false
  // With the cloud back, a logout that had been forgotten would show here as the chats' return.
  await start()
  await program.waitFor('app-sidebar', 'No threads')
  expect(await hasChat()).toBe(false)
})

test('agents find a chat of another device by its name and its text, until the person logs out', async () => {
  // Reads the program's own search database from outside. `using` closes it after each query, so
  // nothing stays open between two polls.
  const found = (query: string, accountId = 'acc_ada') => {
    using index = new ConversationSearchIndex(path.join(home, '.vantrel/search/conversations.db'))
    return index.search({ query, accountId }).results.map(({ title, source }) => `${title} (${source})`)
  }
  await program.signIn('ada@example.org')
  await program.openChat('Both')
  await program.waitFor('app-thread', 'One.')
  // A turn given straight to the backend looks like one from another device. "green" is only in
  // its text and "shed" only in its title, so the two searches prove both ways.
  const events = [{ kind: 'user_message', text: 'Paint it green', createdMs: Date.now() }]
  backend.mutate('sync:applySync', { operation: 'shed', conversation: 'shed', turn: 'a', title: 'Garden shed', events })
  await expect.poll(() => found('shed')).toEqual(['Garden shed (cloud)'])
  await expect.poll(() => found('green')).toEqual(['Garden shed (cloud)'])
  backend.mutate('conversations:updateMeta', { externalId: 'shed', archived: true })
  await expect.poll(() => found('shed')).toEqual([])
  backend.mutate('conversations:updateMeta', { externalId: 'shed', archived: false })
  await expect.poll(() => found('shed')).toEqual(['Garden shed (cloud)'])
  // "cloud" comes from a prompt and "both" from the title, so one query may draw on the two
  // together.
  expect(found('cloud both')).toEqual(['Both (local)'])
  await program.call('authLogout')
  await expect.poll(() => found('shed')).toEqual([])
  // After the logout the chat of the other device is gone from the index. The local one stays, but
  // only for its own account.
  expect([found('cloud both'), found('cloud both', 'acc_bob')]).toEqual([['Both (local)'], []])
  await program.waitFor('app-sidebar', 'No threads')
})

test('a chat of nobody can be forked, and stays what it was', async () => {
  await ask('Alone', 'Yes.')
  const fork = `document.querySelector('[data-testid^="message-fork-"]')`
  await expect.poll(() => program.run(`${fork} !== null`)).toBe(true)
  await program.run(`${fork}.click()`)
  await program.waitFor('app-sidebar', 'Fork: Alone')
  await program.waitFor('app-thread', 'Yes.')
  // The pattern takes the rest of each line, so anything added to either title would fail the
  // comparison.
  expect((await program.text('app-sidebar')).match(/(?:Fork: )?Alone.*/g)).toEqual(['Fork: Alone', 'Alone'])
})

test('who logs in keeps the chats of before, and the cloud hears nothing of them', async () => {
  const before = kept().length
  await program.click('app-new-chat')
  await program.say('Only here')
  await program.waitFor('app-thread', 'Nearly')
  await program.click('app-account-menu-trigger')
  await program.click('account-menu-item-sign-in')
  await program.waitFor('app-login-gate', 'Log in')
  await program.signIn('ada@example.org')
  // Resolved only after the login, so the answer's second half arrives when an account is there.
  loggedIn.resolve()
  await program.waitFor('app-thread', 'Nearly done.')
  await program.quit()
  await start()
  for (const [title, words] of [
    ['Alone', 'Yes.'],
    ['Only here', 'Nearly done.'],
  ] as const) {
    await program.openChat(title)
    await program.waitFor('app-thread', words)
  }
  expect(kept().slice(before)).toEqual([])
})

test('a chat of nobody belongs to the account in which somebody goes on with it', async () => {
  // "Only here" is still open from the last round of the loop above, so this prompt goes into it,
  // now with an account.
  await ask('For me alone', 'Hers.')
  await program.call('authLogout')
  await program.waitFor('app-sidebar', 'Local')
  await program.waitFor('app-sidebar', 'Alone')
  expect(await program.text('app-sidebar')).not.toContain('Only here')
  await program.signIn('ada@example.org')
  await program.openChat('Only here')
  await program.waitFor('app-thread', 'Hers.')
  expect(await said(/Nearly done|For me alone|Hers/g)).toEqual(['Nearly done', 'For me alone', 'Hers'])
})

test('a new computer lists all chats of the account, and finds what was said in them', async () => {
  // Only the date is faked. Timers stay real, since the program and the polls depend on them.
  vi.useFakeTimers({ toFake: ['Date'] })
  const now = Date.now()
  // From the oldest to the newest, one chat a day: day 70 is set 70 × 86,400,000 ms before now.
  for (let day = 70; day > 0; day--) {
    vi.setSystemTime(now - day * 24 * 3_600_000)
    const events = [{ kind: 'user_message', text: `Bird ${day}`, createdMs: Date.now() }]
    const said = { conversation: `day${day}`, turn: 'a', title: `Day ${day}.`, events }
    backend.mutate('sync:applySync', { operation: `day${day}`, ...said })
  }
  vi.useRealTimers()
  await program.quit()
  // An empty home is what makes the computer new; whatever is listed afterwards came from the
  // cloud.
  await rm(home, { recursive: true, maxRetries: 5 })
  await mkdir(home)
  await start()
  await program.signIn('ada@example.org')
  for (let more = 0; more < 7; more++) await program.click('app-load-more-btn')
  await program.waitFor('app-sidebar', 'Day 70.')
  const search = `VantrelDesktop.ide.invoke('ideSearchLocalConversations', { query: 'bird 70' })`
  // The match wants exactly one conversation, so "bird 70" must not bring the other birds along.
  await expect.poll(() => program.run(search)).toMatchObject({ conversations: [{ title: 'Day 70.' }] })
})
