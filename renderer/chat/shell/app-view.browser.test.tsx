/*
 * Opens the app in a real browser page, works it with keys, pointer and messages, and checks what
 * can be seen, where the focus is and what is said aloud. Apart from the two tests that draw
 * SpokenNews and AppHeader alone on a Stage, each test lays a partial model over the fixture's
 * defaults with `open` and then looks elements up by test id. The first drawing is there when
 * `open` returns, so a test may look at once, while later changes are mostly waited for. The
 * document, the window size and the host globals outlive a single test, so listeners and sizes
 * have to be put back.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { set } from '#platform/page/index.ts'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { addPrompt, undoneBehind } from '../../app/model/transcript.ts'
import { local, message } from '../../app/update/tell.fixture.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { hummingMicrophone } from '../../voice/microphone.fixture.ts'
import { click, find, hasFocus, open } from './app-view.fixture.tsx'
import { AppHeader } from './header.tsx'
import { SpokenNews } from './spoken-news.tsx'

// Some tests shrink the window, and the next one would inherit that size.
beforeEach(() => page.viewport(1152, 800))

/**
 * The id equals the title, so test ids such as app-sidebar-conv-Cellar can be read. Roof gets
 * updatedMs 9 and Cellar 8, which puts Roof first in a list that begins with the newest.
 */
const conversations: ConversationSummary[] = ['Roof', 'Cellar'].map((title, index) => ({
  id: title,
  title,
  workspace: '',
  sourceDevice: '',
  updatedMs: 9 - index,
}))

// Each row names everything that may be visible in that state. The names have to stand in the
// order of the list in the test, because toEqual compares arrays by position.
test.each([
  ['checking', ['app-auth-checking']],
  ['signed_out', ['app-login-gate', 'login-email-input', 'app-local-only-btn']],
  ['local_only', ['app-sidebar', 'app-input', 'app-model-trigger']],
] as const)('somebody who is %s sees what they can do', (authState, shown) => {
  open({ authState })
  const all = ['app-auth-checking', 'app-login-gate', 'login-email-input', 'app-local-only-btn', 'app-sidebar']
  // An element that is missing yields undefined and one that is hidden yields false, so both drop
  // out.
  const visible = [...all, 'app-input', 'app-model-trigger'].filter((testId) => find(testId)?.checkVisibility())
  expect(visible).toEqual(shown)
})

test.each([false, true])('Escape leaves the login, but not when the session has ended: %s', async (sessionHasEnded) => {
  const answers = {
    // Takes the place of the real handler, so that the click's outcome is a plain change of
    // authState without any command.
    LoginClickedUseLocally: (model: AppModel) => set(model, { authState: 'local_only' }),
  }
  open({ authState: 'signed_out', sessionHasEnded }, { answers })
  expect(find('login-info')?.textContent).toBe(sessionHasEnded ? 'Your session has ended.' : undefined)
  // The focus is put into the field first, so Escape has to work from inside an input that already
  // holds text.
  await userEvent.click(find('login-email-input')!)
  await userEvent.keyboard('ada{Escape}')
  expect(find('app-login-gate') === null).toBe(!sessionHasEnded)
})

test('who asks before there is a model still sees the ways to one, until there is', async () => {
  const errorText = 'No local model: put a GGUF file into /models'
  // The two snapshots differ in `installed` alone, so the change further down can come from
  // nothing else.
  const localModel = (installed: boolean) =>
    decodeLocalModelSnapshot({
      hardware: { probed: true },
      variants: [{ id: 'q4', name: 'Q4', modelFamily: 'qwen4-35b-a3b' }],
      qwen4: { supported: false, binaryAvailable: true, installed, server: {} },
      swarmSeeding: {},
    })
  const messages = [message('1', 'user', 'Hi'), message('2', 'assistant', '', { errorText })]
  // At this size the thread is taller than its box, without which there would be no scrolling to
  // check.
  await page.viewport(680, 500)
  const { send } = open({ messages, localModel: localModel(false) })
  expect(find('app-thread')!.contains(find('app-first-model'))).toBe(true)
  // A small window begins with the failure, not with the last of the ways.
  await vi.waitFor(() => expect(find('app-thread')!.scrollTop).toBeGreaterThan(0))
  // Together with the scrolling above, this shows that the thread moved, but not so far that the
  // top of the error left the window.
  await vi.waitFor(() => expect(find('app-error')!.getBoundingClientRect().top).toBeGreaterThan(0))
  expect(find('app-local-download-banner')).toBeNull()
  send(AppMsg.LocalModelSnapshotReceived({ snapshot: localModel(true)! }))
  await vi.waitFor(() => expect(find('app-first-model')).toBeNull())
  // textContent joins neighbouring elements without a space, hence "Retry.Retry".
  expect(find('app-error')!.textContent).toContain('Choose a model, then press Retry.Retry')
})

test('from an answer, Ctrl+A and Ctrl+C copy the conversation alone', async () => {
  open({ conversations, messages: [message('1', 'user', 'Which roof?'), message('2', 'assistant', 'The **red** one')] })
  let copied = ''
  // The data of a copy event starts out empty, so this reads what a handler before it has put in.
  // Listening on the document lets handlers on elements further down go first.
  const hear = ({ clipboardData }: ClipboardEvent) => {
    copied = clipboardData?.getData('text/plain') ?? ''
  }
  document.addEventListener('copy', hear)
  onTestFinished(() => document.removeEventListener('copy', hear))
  await userEvent.click(page.getByText('red'))
  await userEvent.keyboard('{Control>}ac{/Control}')
  // Blank lines are dropped and the first two lines compared, so text selected ahead of the
  // transcript would show up here. The stars of **red** must be gone.
  expect(copied.split(/\n+/).filter(Boolean).slice(0, 2)).toEqual(['Which roof?', 'The red one'])
})

test('wherever a person was, the keyboard comes back to the composer', async () => {
  open({ conversations, cwd: '/site', recentCwds: ['/site', '/shop'] })
  find('app-cwd-trigger')!.focus()
  await userEvent.keyboard('{Enter}')
  // Until the menu has the focus, the arrow key would still go to the trigger.
  await vi.waitFor(() => expect(document.activeElement?.role).toBe('menuitem'))
  // The first item is /site; one step down reaches /shop, and the trigger then shows the last part
  // of that path.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await hasFocus('app-input')
  expect(find('app-cwd-trigger')!.textContent).toBe('shop')

  await click('app-account-menu-trigger')
  await click('account-menu-item-settings')
  await hasFocus('app-settings')
  // The composer is hidden behind the settings but still in the document, otherwise `find` would
  // give null and this line would throw.
  expect(find('app-input')!.checkVisibility()).toBe(false)
  await userEvent.keyboard('{Escape}')
  await hasFocus('app-input')

  // Letters typed on a focused button belong to the composer, which takes the focus with them.
  find('app-sidebar-search-toggle')!.focus()
  await userEvent.keyboard('Hi')
  await hasFocus('app-input')

  // The search is left in three ways from here on: by Escape, by Enter on a hit, and by hiding the
  // sidebar around it. Each must hand the focus on.
  await userEvent.keyboard('{Control>}k{/Control}')
  await hasFocus('app-sidebar-search')
  await userEvent.keyboard('Roof{Escape}')
  await hasFocus('app-input')
  await userEvent.keyboard('{Control>}k{/Control}')
  await hasFocus('app-sidebar-search')
  await userEvent.keyboard('Roof{Enter}')
  await hasFocus('app-input')
  expect(find('app-sidebar-search')).toBeNull()
  await userEvent.keyboard('{Control>}k{/Control}')
  await hasFocus('app-sidebar-search')
  await userEvent.keyboard('{Control>}.{/Control}')
  await hasFocus('app-input')
  expect(find('app-sidebar')!.checkVisibility()).toBe(false)

  // With nothing focused, the key that brings the focus back must not be lost itself: the "!" has
  // to arrive as text.
  find('app-input')!.blur()
  await userEvent.keyboard('!')
  expect(find('app-input')!.textContent).toBe('!')

  // What is pasted goes there, too.
  find('app-input')!.blur()
  await userEvent.keyboard('{Control>}v{/Control}')
  await hasFocus('app-input')
})

test('a panel that covers the conversation has the keys, and Escape closes it alone', async () => {
  await page.viewport(680, 600)
  open({ conversations, sidebarOpen: false, chatInfoOpen: false, streaming: true }, { narrow: true })
  await hasFocus('app-input')
  await click('app-sidebar-toggle')
  await hasFocus('app-sidebar')
  // The "a" is typed while the sidebar has the keys. That it did not reach the composer is checked
  // below, where the composer's text must be empty.
  await userEvent.keyboard('a{Escape}')
  await hasFocus('app-input')
  expect(find('app-sidebar')!.checkVisibility()).toBe(false)

  await userEvent.keyboard('{Control>}i{/Control}')
  await hasFocus('app-chat-info-sidebar')
  // Were these keys to reach the composer, "b" would be sent as a prompt by Enter.
  await userEvent.keyboard('b{Enter}{Escape}')
  await hasFocus('app-input')
  expect([find('app-chat-info-sidebar'), find('app-input')!.textContent]).toEqual([null, ''])
  // A reply is streaming all the while. The stop button still being there shows that Escape closed
  // the panel and did not stop the reply as well.
  expect(find('app-stop')).not.toBeNull()

  await click('app-sidebar-toggle')
  await click('app-account-menu-trigger')
  await click('account-menu-item-settings')
  await hasFocus('app-settings')
})

test('keys that turn pages move the transcript while the composer is short', async () => {
  // Twelve short lines are more than a window 300 pixels high can show, so the thread has
  // somewhere to scroll.
  open(addPrompt(local, { text: 'Rain\n'.repeat(12) }, { startedAtMs: 0 }))
  await page.viewport(1152, 300)
  await hasFocus('app-input')
  const thread = find('app-thread')!
  await expect.poll(() => thread.scrollTop).toBeGreaterThan(0)
  // The position is read once the thread has scrolled down by itself; PageUp, pressed in the
  // composer, must lead to a smaller value.
  const end = thread.scrollTop
  await userEvent.keyboard('{PageUp}')
  await expect.poll(() => thread.scrollTop).toBeLessThan(end)
})

test('who writes Japanese goes on at once after a click on an answer, and can still scroll and mark there', async () => {
  const lines = Array.from({ length: 60 }, (_, index) => `Line ${index}`)
  open({ messages: [message('1', 'user', 'Hi'), message('2', 'assistant', lines.join('\n\n'))] })
  await hasFocus('app-input')
  const thread = find('app-thread')!
  await expect.poll(() => thread.scrollTop).toBeGreaterThan(0)
  const [first, second, third] = [...thread.querySelectorAll('.vx-app-reply p')].slice(-3)
  await userEvent.click(second!)
  // Right after the click the composer does not have the focus yet; further down it is waited for.
  expect(document.activeElement).toBe(document.body)
  // Sent by hand, as an input method would report the end of a composition while no field has the
  // focus.
  window.dispatchEvent(new CompositionEvent('compositionend', { data: '京都' }))

  await userEvent.click(second!)
  await hasFocus('app-input')
  await userEvent.click(third!, { modifiers: ['Shift'] })
  expect(getSelection()!.toString().trim()).toBe('Line 59')
  await userEvent.click(first!)
  await hasFocus('app-input')
  // Home is pressed in the composer and still scrolls the thread to its top, without taking the
  // focus away.
  await userEvent.keyboard('{Home}')
  await expect.poll(() => thread.scrollTop).toBe(0)
  await hasFocus('app-input')
  // The space matters: outside a field a browser would scroll with it instead of writing it.
  await userEvent.keyboard('a b')
  expect(find('app-input')!.textContent).toBe('a b')
})

test.each([420, 560, 700])('a window of %s pixels shows what one writes below a question', async (height) => {
  await page.viewport(640, height)
  // A command of some forty lines makes the question taller than these windows have room for.
  const resources = [`rm a ${'and another file\n'.repeat(40)}`]
  const pendingPermissions = [{ id: 'p', sessionId: '', action: 'shell', resources, message: '' }]
  open({ pendingPermissions, messages: [message('a', 'user', 'Tidy up')] })
  await hasFocus('app-input')
  // Puts all 880 characters in as one input, at the caret of the focused composer, so the focus
  // has to be there first.
  document.execCommand('insertText', false, 'many words '.repeat(80))
  const endOf = (testId: string) => find(testId)!.getBoundingClientRect().bottom
  // The composer has to have grown before anything is measured, or the checks would pass on the
  // short one.
  await expect.poll(() => find('app-input')!.clientHeight).toBeGreaterThan(50)
  expect(endOf('app-submit')).toBeLessThan(height)
  // The button must end inside the box of questions, so the long command may not push it out of
  // view.
  expect(endOf('permission-once')).toBeLessThan(endOf('app-pending-questions'))
})

test('what one waits for is told to those who hear the page, once', async () => {
  const request = { id: 'p', sessionId: 's', action: 'shell', resources: ['git push'], message: '' }
  const first = message('a', 'assistant', '**Done.**')
  const growing = (id: string, text = '') => message(id, 'assistant', text, { streaming: true })
  const working = { messages: [growing('a', 'Do')], streaming: true }
  // Each scene is laid over `local`. Reply "a" keeps its id from its first words to its end, so
  // that it counts as the same message.
  const scenes: Readonly<Record<string, Partial<AppModel>>> = {
    working,
    asked: { ...working, pendingPermissions: [request] },
    writing: { ...working, messages: [growing('a', '**Done.')] },
    queued: { messages: [first, message('b', 'user', 'And?'), growing('c')], streaming: true },
    ended: { messages: [first, message('b', 'user', 'And?'), message('c', 'assistant', 'Both')] },
    undone: { messages: [first], undone: { after: 'a', unclearFiles: ['/p/draft.md'], keptFiles: [] } },
    other: { messages: [first], undone: undoneBehind([first]), chatGen: 1 },
  }
  const { element, send } = show(Stage, { draw: (scene) => <SpokenNews model={{ ...local, ...scenes[scene] }} /> })
  const region = element.querySelector('[role=status]')!
  const heard: string[] = []
  // The observer reports after the current step, and the text is read only then. Waiting for
  // `drawn` between scenes keeps two changes from merging into one entry.
  const listening = new MutationObserver(() => heard.push(region.textContent))
  listening.observe(region, { childList: true })
  for (const scene of ['working', 'asked', 'working', 'writing', 'queued', 'ended', 'undone', 'ended', 'other']) {
    send(play(scene))
    await drawn()
  }
  // Nine scenes give eight entries: "writing" adds none, since a reply is read out when it is
  // complete and not as it grows. Going back from "undone" to "ended" says "Turn put back" and
  // does not repeat "Both". The last scene has another chatGen, so its undone turn is no news and
  // the region is emptied.
  expect(heard).toEqual([
    ...['Working', 'Waiting on you: Run this command? git push', '', 'Done.', 'Both'],
    ...['Turn undone, except what may be yours: draft.md', 'Turn put back', ''],
  ])
})

test('an earlier prompt comes back as it was typed', async () => {
  // The prompt holds the typed words and, after a blank line, the attached file. Only the typed
  // part may return.
  open(addPrompt(local, { text: 'Read this\n\n[Attached file: a.txt]\nIts text' }, { startedAtMs: 0 }))
  await hasFocus('app-input')
  await userEvent.keyboard('{ArrowUp}')
  await expect.poll(() => (find('app-input') as HTMLTextAreaElement).value).toBe('Read this')
})

test('in the app of a phone one types into a plain field', () => {
  // Has to be set before the page is drawn, and removed afterwards, because the tests share this
  // object.
  hostGlobals.__VX_MOBILE_INIT__ = { os: 'ios' }
  onTestFinished(() => {
    delete hostGlobals.__VX_MOBILE_INIT__
  })
  open({})
  expect([find('app-input')!.tagName, document.querySelector('.vx-rich-editor-host')]).toEqual(['TEXTAREA', null])
})

test('a conversation is renamed in the list', async () => {
  open({ conversations })
  await userEvent.hover(find('app-sidebar-conv-Cellar')!)
  await click('app-sidebar-row-menu-Cellar')
  await click('app-sidebar-rename-Cellar')
  await hasFocus('app-sidebar-rename-input-Cellar')
  await userEvent.keyboard('Attic{Enter}')
  // After renaming, the focus stays in the list, on the row that was renamed.
  await hasFocus('app-sidebar-conv-Cellar-hit')
  await expect.poll(() => find('app-sidebar-conv-Cellar')!.textContent).toBe('Attic') // the menu may still be closing
})

test('a chat that waits has no card elsewhere, but the header leads to it, also from the settings', async () => {
  // The request belongs to Cellar, which is not the open chat, so its card must not show yet.
  const request = { id: 'p', sessionId: 's', conversationId: 'Cellar', action: 'pay', resources: [], message: 'Pay?' }
  open({ conversations, pendingPermissions: [request], chatStates: { Cellar: 'waiting' }, settingsOpen: true })
  // visibilityProperty also leaves out rings hidden by CSS `visibility`, which a plain
  // checkVisibility would count as visible.
  const rings = [...document.querySelectorAll('.vx-sidebar-thread .vx-ring')].filter((ring) =>
    ring.checkVisibility({ visibilityProperty: true }),
  )
  expect([find('app-pending-questions'), rings.map((ring) => ring.ariaLabel)]).toEqual([null, ['Waiting on you']])
  expect(find('app-waiting-chats')!.textContent).toBe('A chat waits for you')
  // One click has to leave the settings and open Cellar; the hint then goes, and the card is
  // shown.
  await click('app-waiting-chats')
  await expect.poll(() => find('app-waiting-chats')).toBeNull()
  expect(find('app-permission-card-p')!.checkVisibility()).toBe(true)
})

test('chats keep their places while the pointer is over the list, and new ones come first', async () => {
  const listed = () => [...document.querySelectorAll('.vx-sidebar-thread')].map(({ textContent }) => textContent)
  const { send } = open({ conversations })
  const changed = ['Cellar', 'Attic'].map((title, index) => ({
    ...conversations[0]!,
    id: title,
    title,
    updatedMs: 99 - index,
  }))
  await userEvent.hover(find('app-sidebar-conv-Cellar')!)
  send(AppMsg.MoreConversationsListed({ accountId: '', conversations: changed, listedUntil: null }))
  // By time the order would be Cellar 99, Attic 98, Roof 9. Under the pointer Roof and Cellar stay
  // as they were, and only the new Attic is put in front.
  await expect.poll(listed).toEqual(['Attic', 'Roof', 'Cellar'])
  // Hiding the sidebar takes it from under the pointer, so the order by time may take effect.
  await userEvent.keyboard('{Control>}b{/Control}')
  await expect.poll(listed).toEqual(['Cellar', 'Attic', 'Roof'])
})

test('the arrow keys lead from the search to what was found, and the second hit opens', async () => {
  open({ conversations })
  await userEvent.keyboard('{Control>}k{/Control}')
  await hasFocus('app-sidebar-search')
  // Deleting the "l" brings back both chats. The arrows then go to Roof, Cellar, Roof and Cellar
  // again.
  await userEvent.keyboard('l{Backspace}{ArrowDown}{ArrowDown}{ArrowUp}{ArrowDown}')
  await hasFocus('app-sidebar-conv-Cellar-hit')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => find('app-header-title')!.textContent).toBe('Cellar')
})

test('the answer to a question beside a chat is there again when one comes back to it', async () => {
  const { send } = open({ conversations, conversationId: 'Roof' })
  const card = () => find('app-aside-card')?.textContent
  await userEvent.click(find('app-input')!)
  await userEvent.keyboard('/side What is a pear?{Enter}')
  await vi.waitFor(() => expect(card()).toContain('What is a pear?'))
  // The answer itself has not been waited for, so it must be kept with Roof even if it comes while
  // Cellar is open.
  send(AppMsg.SelectedConversation({ id: 'Cellar' }))
  await vi.waitFor(() => expect(card()).toBeUndefined())
  send(AppMsg.SelectedConversation({ id: 'Roof' }))
  await vi.waitFor(() => expect(card()).toContain('Only Vantrel Desktop can do that.'))
})

test('a voice call goes on in another chat, and ends with its person', async () => {
  hummingMicrophone()
  // The promise never settles, so the chat opened below keeps loading and the call can be checked
  // in that state.
  hostGlobals.__vxIdeBridge = { platform: 'desktop', invokeIde: () => new Promise(() => {}) }
  const messages = [message('m', 'user', 'Hi')]
  const account = { authState: 'signed_in', authAccountId: 'ada', hydratedAccountId: 'ada' } as const
  const { send } = open({ ...account, conversations, conversationId: 'Cellar', messages })
  send(AppMsg.ToggledVoiceView())
  await vi.waitFor(() => expect(find('app-voice-panel')).not.toBeNull())
  // The element itself is kept, because the same node after the change of chat proves that the
  // panel was not built anew.
  const panel = find('app-voice-panel')
  await click('app-sidebar-conv-Roof-hit')
  await vi.waitFor(() => expect(find('app-conv-loading')).not.toBeNull())
  expect(find('app-voice-panel')).toBe(panel)
  const bob = { state: 'signed_in', accountId: 'bob', email: '', label: 'Bob' } as const
  // Another account signs in, and the call of the one before must end.
  send(AppMsg.WorkerEvent({ event: { kind: 'auth', ...bob }, at: 0 }))
  await vi.waitFor(() => expect(find('app-voice-panel')).toBeNull())
})

test('while a reply grows, the header still says that the microphone is on', () => {
  const panels = { chatShown: true, sidebarOpen: true, focusMode: false, chatInfoOpen: false, menu: [] }
  const shown = { title: 'Roof', conversationId: 'Roof', states: {}, ...panels }
  // Both `busy` and `inCall` are set, and the label of the call must win.
  const draw = () => <AppHeader {...shown} busy inCall onMessage={() => {}} />
  const { element } = show(Stage, { draw })
  expect(element.querySelector('[role=img]')?.ariaLabel).toBe('Voice live')
})
