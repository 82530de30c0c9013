/*
 * Drives the launched program through its windows, against a backend, a cloud and a chat model
 * that the tests start themselves, and checks what reaches the backend and what comes back from
 * it. One program and its peers are set up once and serve the first five tests, which build on
 * each other: threads, kept writes and the sign-in carry over, so their order matters. The last
 * two launch programs of their own with a home folder each, but use the same peers. The model's
 * answers are one list for the whole run, so one more prompt in an early test would shift the
 * later answers.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { type BackendPeer, startBackendPeer } from '#test/peers/backend.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { callOf, type OpenProgram, openProgram as open } from './person.ts'
import { launchProgram } from './program.ts'

/**
 * Takes the home alone, so that it can be handed to map as it is. With the bare function, map's
 * index would land in the place of the environment.
 */
const openProgram = (home: string) => open(home, env)
const byId = (testId: string) => `[data-testid="${testId}"]`
const thread = byId('app-thread')

let backend: BackendPeer
let env: Record<string, string>
let cloud: CloudPeer
/**
 * Read anew at each request to the cloud. It is apart from the backend's own reachability, so a
 * test can take away either one or both.
 */
let isCloudAway = false
/** Each person has a backend of their own. */
let grant = () => backend.grant()
let model: ChatModelPeer
let app: LaunchedApp
let shown: ShellPage
let page: Driver
let other: Driver
/**
 * Holds back the rest of an answer, so that a test can act while the turn is surely under way.
 */
const goOn = Promise.withResolvers<void>()
const isBack = Promise.withResolvers<void>()
beforeAll(async () => {
  backend = await startBackendPeer()
  // The token route calls grant through a function of its own, so a test that assigns another
  // grant later changes what the next sign-in gets.
  cloud = await startCloudPeer({
    routes: {
      'POST /api/auth/sync-token': () => grant(),
    },
    intercept: () => (isCloudAway ? 'lost' : undefined),
  })
  model = await startChatModelPeer({
    routes: { 'POST /v1/prefix/prewarm': {} },
    answers: [
      ['Hello.'],
      ['Half, ', { until: goOn.promise }, 'whole.'],
      ['Still here.'],
      ['Here.'],
      ['At last, ', { until: isBack.promise }, 'done.'],
      ['Noted.'],
      ['Too.'],
    ],
  })
  // The model's address is handed over without a trailing /v1.
  env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  app = await launchProgram({ env })
  shown = (await app.firstWindow()).page
  await shown.run('document.title') // however long the first page takes
  page = driver(shown)
})
afterAll(async () => {
  await app.close()
  await Promise.all([backend.close(), cloud.close(), model.close()])
})

/**
 * The default person is looked up at each call, after the setup has assigned the page. Enter is
 * pressed only once the submit button is enabled, and the wait for the text in the thread shows
 * that the prompt was taken.
 */
async function say(text: string, person = page) {
  await person.click(byId('app-input'))
  await person.type(text)
  await person.waitFor(`${byId('app-submit')}:enabled`)
  await person.press('Enter')
  await person.waitFor(thread, text)
}

/**
 * Listens before it reloads, since a load that finished earlier would go unnoticed and the wait
 * would never end.
 */
async function reload() {
  const reloaded = new Promise<void>((resolve) => shown.on('load-finished', resolve))
  shown.reload()
  await reloaded
}

/** Asks the agent side of the host, as the page does. */
const call = (method: string, params = {}) => shown.run(callOf(method, params))

async function signIn() {
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
}

/** What the cloud was given to keep, in order. A write that was under way when a page closed may come twice. */
function kept() {
  const writes = backend.calls.filter(({ path }) => path === 'sync:applySync').map(({ args }) => args)
  // A Map keeps a repeated key at its first place with its last value. Writes a, b, a with the
  // texts Begin, Hello., Begin thus give Begin, Hello. once each. A write without a userText
  // counts with its output.
  return [...new Map(writes.map((write) => [write.operation, write.userText ?? write.output])).values()]
}

test('what is said is in the cloud, and comes from there to every device', async () => {
  await signIn()
  // The promise is made before the window is asked for, so that its creation cannot be missed.
  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await shown.run('VantrelDesktop.window.openNewWindow()')
  other = driver((await opened).page)
  await say('Begin')
  await expect.poll(kept).toEqual(['Begin', 'Hello.'])
  await other.click(`${byId('app-sidebar')} [data-testid$="-hit"]`)
  await other.waitFor(thread, 'Hello.')

  // The conversation's id is known only from the write that carried the first prompt. The phone
  // has to name the same one for its words to land in that thread.
  const { conversation } = backend.calls.find(({ args }) => args.userText === 'Begin')!.args
  const events = [{ kind: 'user_message', text: 'From the phone', createdMs: Date.now() }]
  // Plays a device that is not running here: the event goes straight into the backend, and both
  // windows have to learn of it from there.
  backend.mutate('sync:applySync', { operation: 'phone', conversation, turn: 'phone', events })
  for (const window of [page, other]) await window.waitFor(thread, 'From the phone')
})

test('it is there again after a reload, and a turn that ran meanwhile is kept whole', async () => {
  await say('Go on')
  await page.waitFor(thread, 'Half,')
  // The answer is held after its first half, so the reload falls in the middle of the turn.
  await reload()
  await page.waitFor(thread, 'Half,')
  goOn.resolve()
  await page.waitFor(thread, 'Half, whole.')
  await page.waitFor(thread, 'From the phone') // after a while, when the cloud is slow
  // Matches come in the order of the page. Equal lists mean that each of the four stands there
  // once and in its place; a turn shown both from the cloud and from the running agent would add a
  // fifth match.
  expect((await page.text(thread)).match(/Begin|Hello|phone|Half/g)).toEqual(['Begin', 'Hello', 'phone', 'Half'])
  await expect.poll(kept).toEqual(['Begin', 'Hello.', 'Go on', 'Half, whole.'])
})

test('what is said without a network stays on every reload, and gets there later', async () => {
  backend.setReachable(false)
  await say('And now?')
  await page.waitFor(thread, 'Still here.')
  await reload()
  await page.waitFor(thread, 'Still here.')
  // The same words make the pattern and the expected result, so this checks order and duplicates
  // at once.
  const said = ['Begin', 'Hello', 'phone', 'Half', 'now', 'Still']
  expect((await page.text(thread)).match(new RegExp(said.join('|'), 'g'))).toEqual(said)
  await page.waitFor(byId('app-sidebar'), 'Begin')
  backend.setReachable(true)
  // Only the peer's switch was turned, not the machine's network, so the browser has no reason to
  // raise this event by itself.
  await shown.run(`dispatchEvent(new Event('online'))`)
  // The first four entries are Begin, Hello., Go on and Half, whole. from the tests before.
  await expect.poll(() => kept().slice(4)).toEqual(['And now?', 'Still here.'])
  await other.waitFor(thread, 'Still here.')
})

test('who signs out leaves nothing to the next person', async () => {
  await page.click(byId('app-input'))
  // Stays unsent on purpose. If the draft outlived the sign-out, it would go out in front of the
  // next prompt.
  await page.type('Half a thought. ')
  await call('authLogout')
  for (const window of [page, other]) {
    await window.waitFor(byId('app-sidebar'), 'Local')
    await window.waitFor(byId('app-sidebar-empty'))
    await window.waitFor('h1', 'New chat')
  }
  await say('Just for me')
  await page.waitFor(thread, 'Here.')
  // Catches the draft as well as the earlier answer, since both begin with this word.
  expect(await page.text(thread)).not.toContain('Half')

  await signIn()
  // The account's thread has to be back before the next two checks, or they could pass on a page
  // that has loaded nothing yet.
  await other.waitFor(thread, 'From the phone')
  expect(await other.text(thread)).not.toContain('Just for me')
  expect(kept()).not.toContain('Just for me')
})

test('an answer gets there whole though its window was closed meanwhile', async () => {
  await say('Take your time', other)
  await other.waitFor(thread, 'At last,')
  // Closes all windows but one, each fully gone before the next, so that the close further down is
  // that of the last window and brings up the question.
  const [first, ...others] = app.windows.all()
  for (const window of others) {
    const closed = new Promise<void>((resolve) => window.on('closed', resolve))
    window.close()
    await closed
  }
  const nextWindow = () => new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  const question = nextWindow()
  first!.close()
  const asked = driver((await question).page)
  await asked.waitFor('body', "An agent hasn't finished")
  // Waits for the window from before the click that brings it.
  const again = nextWindow()
  await asked.click('button') // "Go on"
  const back = driver((await again).page)
  await back.waitFor(thread, 'At last,')
  isBack.resolve()
  await expect.poll(() => kept().at(-1)).toBe('At last, done.')
  await back.waitFor(thread, 'At last, done.')
})

test('what is said without a network survives a restart, and leaves only in its own account', async () => {
  // Both launches share this folder, so whatever survives the restart must have been stored in it.
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-offline-'))
  let program = await openProgram(home)
  await program.signIn('ada@example.org')
  await program.waitForChat()
  await program.click('app-new-chat')
  backend.setReachable(false)
  await program.say('Remember the cellar')
  await program.waitFor('app-thread', 'Noted.')
  await program.quit()

  // From here the cloud's requests are lost too, while the backend is still unreachable. The
  // program has to start and show its threads from what it holds itself.
  isCloudAway = true
  program = await openProgram(home)
  await program.waitFor('app-thread', 'Noted.')
  // What was said on other devices, the browser remembers.
  await program.openChat('Begin')
  await program.waitFor('app-thread', 'From the phone')
  await program.openChat('Remember the cellar')
  await program.waitFor('app-thread', 'Noted.')
  await program.say('And the attic')
  await program.waitFor('app-thread', 'Too.')
  isCloudAway = false
  await program.waitFor('app-sidebar', 'Ada')
  const bobs = await startBackendPeer()
  // The next sign-in is led to a second backend, whose calls can then be told from those of the
  // first.
  grant = () => bobs.grant()
  await program.call('authLogout')
  await program.signIn('bob@example.org')
  await program.waitFor('app-sidebar', 'No threads')
  // Ada's unsent words could go out now, but somebody else is signed in. They must wait.
  backend.setReachable(true)
  await program.call('authLogout')
  // Has to be back before Ada signs in, or she would be given Bob's backend.
  grant = () => backend.grant()
  expect(kept()).not.toContain('Remember the cellar')
  await program.signIn('ada@example.org')
  const said = ['Remember the cellar', 'Noted.', 'And the attic', 'Too.']
  await expect.poll(() => kept().slice(-4)).toEqual(said)
  expect(bobs.calls.filter(({ path }) => path === 'sync:applySync')).toEqual([])
  await program.quit()
  // Tries again when a folder is still busy or not yet empty right after the quit.
  await Promise.all([bobs.close(), rm(home, { recursive: true, maxRetries: 5 })])
})

test('a recovery key opens the account on another device', async () => {
  // Two homes stand for two devices of one account.
  const homes = await Promise.all(['one', 'two'].map((name) => mkdtemp(path.join(tmpdir(), `vantrel-${name}-`))))
  const [first, second] = await Promise.all(homes.map(openProgram))
  const openDialog = async (program: OpenProgram) => {
    await program.signIn('ada@example.org')
    await program.waitForChat()
    await program.click('app-account-menu-trigger')
    await program.click('account-menu-item-privacy')
    await program.waitFor('account-recovery-modal', 'Generate recovery key')
  }
  await openDialog(first!)
  await first!.click('account-recovery-generate-btn')
  await first!.waitFor('account-recovery-modal', 'Recovery key created')
  await first!.click('account-recovery-reveal-btn')
  const key = await first!.text('account-recovery-key-value')
  expect(key).toHaveLength(68)
  // The key as shown must not occur in anything that the backend or the cloud was sent.
  expect(JSON.stringify([backend.calls, cloud.requests])).not.toContain(key)

  await openDialog(second!)
  // Changes the eighth character from the end and keeps the length: 60 characters, the changed
  // one, then 7 make 68 again. An A becomes B and all else becomes A, so the result surely
  // differs.
  await second!.fill(
    'account-recovery-unlock-input',
    key.slice(0, -8) + (key.at(-8) === 'A' ? 'B' : 'A') + key.slice(-7),
  )
  await second!.click('account-recovery-unlock-btn')
  await second!.waitFor('account-recovery-modal', 'check for typos')
  // Small letters, and spaces for dashes, have to be accepted as the same key.
  await second!.fill('account-recovery-unlock-input', key.toLowerCase().replaceAll('-', ' '))
  await second!.click('account-recovery-unlock-btn')
  await second!.waitFor('account-recovery-modal', 'Device unlocked with recovery key.')
  await second!.waitFor('account-recovery-modal', '2 active devices')
  await Promise.all([first!.quit(), second!.quit()])
  await Promise.all(homes.map((home) => rm(home, { recursive: true, maxRetries: 5 })))
})
