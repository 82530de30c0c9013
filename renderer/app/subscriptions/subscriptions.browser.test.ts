/*
 * Runs the page's subscriptions in a real browser: events go to the document and the window, a
 * host is played through `hostGlobals`, and the messages that come out are compared. `listen`
 * starts a subscription and notes its stop function in `stops`, which `afterEach` works off
 * together with the page's content and two of the host's globals. Subscriptions started in one
 * test therefore all keep listening until it ends, also when a second one of the same kind is
 * started. Those whose start gives an Effect are run with `Effect.runCallback` instead, whose
 * result stops them.
 */
import { Effect } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { registerModal, type Subscription } from '#platform/page/index.ts'
import { textsTold } from '../../cloud/sync/searchable-chats.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { snapshotBackgroundThread } from '../model/background-threads.ts'
import { AppMsg } from '../model/messages.ts'
import { desktop, local, message, signedIn } from '../update/tell.fixture.ts'
import { appSubscriptions } from './app-subscriptions.ts'
import { changedFiles } from './changed-files.ts'
import { conversationInFront } from './conversation-in-front.ts'
import { environmentsPresence } from './environments-presence.ts'
import { fileLinks } from './file-links.ts'
import { hostEvents } from './host-events.ts'
import { imageEvents } from './image-events.ts'
import { prewarmOnFocus } from './prewarm-on-focus.ts'
import { shortcutKeys } from './shortcuts.ts'
import { escapeInThread } from './stop-key.ts'
import { workspaceEvents } from './workspace-events.ts'

const stops: (() => void)[] = []
afterEach(() => {
  // `splice(0)` empties the list while handing it over, so that no stop function is called again
  // after the next test.
  for (const stop of stops.splice(0)) stop()
  document.body.innerHTML = ''
  delete hostGlobals.__vxIdeBridge
  delete hostGlobals.__vxDesktopPostMessage
})

/** Starts a subscription as the program would, and collects its messages. */
function listen<M extends AppMsg | null>({ read, start }: Subscription<M>): M[] {
  const messages: M[] = []
  const stop = start((heard) => messages.push(read(heard)))
  // A start may also give back nothing to call, and then there is nothing to stop.
  if (typeof stop === 'function') stops.push(stop)
  return messages
}
/**
 * A null has no tag and becomes an empty list, which `flatMap` drops.
 */
const tagsOf = (messages: readonly (AppMsg | null)[]) => messages.flatMap((message) => message?._tag ?? [])

/**
 * Presses a key with Ctrl, unless `init` says otherwise, and tells whether a listener took it,
 * which shows in its default being prevented.
 */
const press = (key: string, init: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true, ...init })
  document.body.dispatchEvent(event)
  return event.defaultPrevented
}

test('keys work on the whole page, unless somebody else has a use for them', () => {
  const messages = listen(shortcutKeys)
  // 'B' is lowered to 'b' and toggles the sidebar. The held key is taken but makes no message, and
  // the quote opens the model picker. Shift+b isn't meant, since for letters Shift has to agree,
  // and 'q' is no shortcut. So three keys are taken and two messages made.
  expect([press('B'), press('b', { repeat: true }), press("'"), press('b', { shiftKey: true }), press('q')]).toEqual([
    ...[true, true, true],
    ...[false, false],
  ])
  const editor = document.body.appendChild(document.createElement('div'))
  editor.addEventListener('keydown', (event) => event.preventDefault())
  // The editor hears the key before it bubbles up to the window, where `defaultPrevented` then
  // keeps Ctrl+i from toggling the chat info.
  editor.dispatchEvent(new KeyboardEvent('keydown', { key: 'i', ctrlKey: true, bubbles: true, cancelable: true }))
  const close = registerModal(editor)
  expect(press('n')).toBe(false)
  // The modal has to be let go, or shortcuts would stay at rest for the tests that follow.
  close()
  expect(tagsOf(messages)).toEqual(['ToggledSidebar', 'OpenedModelPicker'])
})

test('Escape stops the agent after a click on a text of the conversation, and only then', () => {
  const heard: string[] = []
  const stop = escapeInThread().start(() => heard.push('stop'))
  if (typeof stop === 'function') stops.push(stop)
  let at = 0
  // Presses Escape `after` milliseconds after the last one and gives the number of stops heard
  // from it alone, as `splice(0)` clears them. The time stamp is set by hand because real ones
  // would lie so close together that the 400 ms rule would swallow the presses.
  const stopped = (target: Element = document.body, after = 1000) => {
    const event = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true })
    at += after
    Object.defineProperty(event, 'timeStamp', { value: at })
    target.dispatchEvent(event)
    return heard.splice(0).length
  }
  document.body.innerHTML = '<div class="vx-app-thread"><p>Some words</p><a tabindex="0">a.ts</a></div><aside></aside>'
  const find = (name: string) => document.querySelector(name)!
  const click = (name: string) => find(name).dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  // Nothing has been clicked yet, so the key isn't taken as meant for the conversation.
  expect(stopped()).toBe(0)
  click('p')
  // The times are 2000, 2300, 3300 and 4300. The first stops; the second comes 300 ms later, under
  // the limit of 400; the third goes to a link instead of the body; the fourth is free again.
  expect([stopped(), stopped(document.body, 300), stopped(find('a')), stopped()]).toEqual([1, 0, 0, 1])
  getSelection()!.selectAllChildren(find('p'))
  expect(stopped()).toBe(0)
  getSelection()!.removeAllRanges()
  const closeFirst = (event: Event) => event.preventDefault()
  // This listener on the body runs before the one on the window that would stop the agent, as a
  // menu does that closes on Escape.
  document.body.addEventListener('keydown', closeFirst, { once: true })
  // The first press is prevented, yet its time is noted in the capture phase. So the second, 300
  // ms later, counts as the same wish although nothing prevents it, and only the third, 1000 ms
  // on, stops the agent.
  expect([stopped(), stopped(document.body, 300), stopped()]).toEqual([0, 0, 1])
  click('aside')
  expect(stopped()).toBe(0)
})

test('a link to a file is followed by click and Enter, but not by who marks its words', () => {
  const messages = listen(fileLinks())
  document.body.innerHTML = '<a data-file="docs/To do.md" tabindex="0"><b>the list</b></a> <a href="#x">x</a>'
  const [link, other] = document.querySelectorAll('a')
  const words = link!.querySelector('b')!
  words.click()
  other!.click()
  getSelection()!.selectAllChildren(words)
  words.click()
  link!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  const file = { path: 'docs/To do.md', name: 'To do.md', source: 'message', isLink: true }
  // Four actions give two messages: the plain click and Enter. The link without `data-file` gives
  // none, nor does the click while the words are selected. Enter works although that selection
  // still stands.
  expect(messages).toMatchObject([file, file])
  getSelection()!.removeAllRanges()
})

test('git is asked twice for the same only while an agent changes files', async () => {
  const asked: unknown[] = []
  hostGlobals.__vxIdeBridge = {
    platform: 'linux',
    invokeIde: async (_, how) => {
      asked.push(how)
      return { ok: true, git: {} }
    },
  }
  const shown = { ...local, cwd: '/p', chatInfoOpen: true }
  const messages = [{ ...message('1', 'assistant', ''), streaming: true }]
  const atWork = { ...shown, conversationId: 'a', messages, streaming: true }
  const withOther = { ...shown, backgroundThreads: snapshotBackgroundThread(atWork) }
  // In turn: a folder with no agent at work, one whose shown chat is streaming, one where only a
  // chat in the background is, and another folder, which the agent working in `/p` doesn't
  // concern. Hence `fresh` is false, true, true, false.
  for (const model of [shown, atWork, withOther, { ...withOther, cwd: '/q' }]) {
    const reads = changedFiles(model)
    if (reads) stops.push(Effect.runCallback(reads.start(() => {}) as Effect.Effect<unknown>))
  }
  // The reads run on their own time, so the check is repeated until all four questions have
  // arrived.
  await vi.waitFor(() => expect(asked).toEqual([false, true, true, false].map((fresh) => ({ fresh }))))
})

test('a window shows only the changes of its own folder, whichever the host has open', async () => {
  const branches: Readonly<Record<string, string>> = { '/blog': 'draft', '/shop': 'main' }
  // `open` is the folder that the host has open, at first another one than the window's `/shop`.
  let [open, asked] = ['/blog', 0]
  let tell = (_: unknown) => {}
  hostGlobals.__vxIdeBridge = {
    platform: 'linux',
    async invokeIde() {
      asked++
      return { ok: true, git: { cwd: open, isGitRepo: true, branch: branches[open] } }
    },
    onIdeEvent(listener) {
      tell = listener
      return () => {}
    },
  }
  const heard: unknown[] = []
  const reads = changedFiles({ ...local, cwd: '/shop', chatInfoOpen: true })
  if (reads) stops.push(Effect.runCallback(reads.start((message) => heard.push(message)) as Effect.Effect<unknown>))
  // The host must have been asked while `/blog` was open, or the test would never see an answer
  // for the wrong folder.
  await vi.waitFor(() => expect(asked).toBe(1))
  await vi.waitFor(() => {
    open = '/shop'
    // The event is sent anew with each attempt, so it doesn't matter if an early one comes before
    // the subscription listens.
    tell({ kind: 'cwd', cwd: open })
    // Looking at the first message proves that the answer for `/blog` was passed over: otherwise
    // 'draft' would stand here.
    expect(heard[0]).toMatchObject({ branch: 'main' })
  })
})

test('an open search is sent again when the host has learnt what was said in further chats', () => {
  const subscribed = appSubscriptions({ ...signedIn, sidebarSearchQuery: 'roof' }, { page: desktop })
  // Picks the subscription by its name and only translates what it would hear, without starting
  // it.
  const told = subscribed.flatMap((heard) => (heard && heard.name === textsTold().name ? heard.read(undefined) : []))
  expect(told).toEqual([AppMsg.UpdatedSidebarSearch({ value: 'roof' })])
})

test('files are taken wherever they are dropped, but by the composer itself', () => {
  const messages = listen(imageEvents())
  document.body.innerHTML = '<main><p></p></main><div class="vx-composer-host"></div>'
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['x'], 'a.txt', { type: 'text/plain' }))
  const drag = (type: string, target: string, data: DataTransfer | null = dataTransfer) =>
    document
      .querySelector(target)!
      .dispatchEvent(new DragEvent(type, { dataTransfer: data, bubbles: true, cancelable: true }))

  // Entering `main` and then `p` counts to 2, and only the first step tells that files are over
  // the page. Leaving both counts back to 0, which tells the end.
  drag('dragenter', 'main')
  drag('dragenter', 'p')
  drag('dragleave', 'main')
  drag('dragleave', 'p')
  // A drop tells the end of dragging whatever the count is, hence the second `dragging: false`. It
  // takes a text file too, unlike a paste.
  drag('drop', 'p')
  drag('drop', '.vx-composer-host')
  expect(messages).toMatchObject([
    { _tag: 'DraggingImagesChanged', dragging: true },
    { _tag: 'DraggingImagesChanged', dragging: false },
    { _tag: 'DraggingImagesChanged', dragging: false },
    { _tag: 'AddedImageFiles', files: [{ name: 'a.txt' }] },
  ])
})

test('only images are taken from the clipboard, and none that came with a text for a field', () => {
  const messages = listen(imageEvents())
  document.body.innerHTML = '<input>'
  const paste = (type: string, target: Element = document.body) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'], 'a', { type }))
    if (target !== document.body) clipboardData.setData('text/plain', 'Slates\t900')
    return target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }
  const field = document.querySelector('input')!
  // `dispatchEvent` gives false when the default was prevented. Only the picture pasted on the
  // page is taken; the text file is no image, and the picture for the field came with text.
  expect([paste('text/plain'), paste('image/png'), paste('image/png', field)]).toEqual([true, false, true])
  expect(messages).toMatchObject([{ _tag: 'AddedImageFiles', files: [{ type: 'image/png' }] }])
})

test('without a host nobody is signed in; with one, it is asked how things stand', () => {
  // No `__vxDesktopPostMessage` is set yet, so the page itself tells that nobody is signed in.
  expect(listen(hostEvents())).toMatchObject([{ _tag: 'WorkerEvent', event: { kind: 'auth', state: 'signed_out' } }])
  const posted: string[] = []
  hostGlobals.__vxDesktopPostMessage = ({ method }) => posted.push(method)
  const messages = listen(hostEvents())
  hostGlobals.__vxAppEvent?.({ kind: 'reply', text: 'Hi' })
  dispatchEvent(new Event('online'))
  // The subscription from the start of the test is still listening and posts `networkOnline` as
  // well, so only the first four are compared.
  expect(posted.slice(0, 4)).toEqual(['getAuth', 'getCwd', 'getUpdateState', 'networkOnline'])
  expect(messages).toMatchObject([{ event: { kind: 'reply' } }])

  document.body.innerHTML = '<input data-testid="app-input"><input>'
  listen(prewarmOnFocus())
  posted.length = 0
  // The second input isn't the composer. The composer gets the focus twice, but the second time
  // falls within the minute in which the host isn't asked again.
  for (const index of [1, 0, 1, 0]) document.querySelectorAll('input')[index]!.focus()
  expect(posted).toEqual(['prewarmInference'])

  listen(conversationInFront({ conversationId: 'c', cwd: '/p' }))
  dispatchEvent(new Event('focus'))
  expect(posted.at(-1)).toBe('setConversation')
})

test("a phone's app opens the environments", () => {
  hostGlobals.__VX_MOBILE_INIT__ = { os: 'ios' }
  const messages = listen(environmentsPresence({ scope: 'acc' }))
  const links = ['vantrel://pair?code=1', 'vantrel://chat/c'].map((url) => ({
    topic: 'mobile.openDeepLink',
    payload: { url },
  }))
  hostGlobals.__vxMobileRecv?.({ events: [...links, { topic: 'mobile.openEnvironments' }] })
  // Three events come in and two messages are expected, so not every link opens the environments.
  expect(tagsOf(messages)).toEqual(['EnvOpenedEnvironments', 'EnvOpenedEnvironments'])
  // `afterEach` doesn't clear this global, so the test does it itself.
  delete hostGlobals.__VX_MOBILE_INIT__
})

test('the host tells its whole state, then what changes', async () => {
  let push = (_: unknown) => {}
  const permission = { id: 'p', sessionId: 's', action: 'shell', resources: ['ls'], message: '' }
  const prefs = {
    selectedModel: 'quorlix/qwen4-35b-a3b',
    claudeDelegateEnabled: true,
    notificationsEnabled: false,
    fontSize: 'large',
  }
  const subqStatus = { baseUrl: 'http://subq', configured: true }
  const models = (name: string) => [{ id: 'quorlix/ergo-1.1t', name }]
  const pending = { pendingPermissions: [permission], pendingQuestions: [{}] }
  const state = { ok: true, prefs, subqStatus, models: models('Ergo'), ...pending }
  hostGlobals.__vxIdeBridge = {
    platform: 'linux',
    invokeIde: async () => state,
    onIdeEvent(listener) {
      push = listener
      return () => {}
    },
  }
  const messages = listen(workspaceEvents())
  // Pushed before the promise of the state can be handled, so this status and its models are newer
  // than those in the state.
  push({ kind: 'subq_status', subqStatus: { ...subqStatus, reachable: true }, models: models('llama3.2:3b') })
  // One message comes from the push and two from the state: preferences and permissions. The
  // state's own `subq_status` is passed over, and its question `{}` can't be read.
  await vi.waitFor(() => expect(messages).toHaveLength(3))
  push({ kind: 'permission_replied', id: 'p' })
  push({ kind: 'question_resolved', id: 'q', status: 'CANCELLED' })
  push({ kind: 'mcp_state', mcpState: { servers: [{ id: ' a ' }, { name: 'none' }] } })
  // `git` has no reader, and the snapshot 'none' below can't be decoded, so these two pushes add
  // nothing to the list.
  push({ kind: 'git', snapshot: {} })
  push({ kind: 'local_model', snapshot: 'none' })
  expect(messages).toMatchObject([
    { _tag: 'SubqStatusReceived', status: { reachable: true }, models: models('llama3.2:3b') },
    {
      _tag: 'IdePreferencesSynced',
      selectedModel: prefs.selectedModel,
      models: [],
      settings: { notificationsEnabled: false },
    },
    { _tag: 'PendingPermissionsHydrated', permissions: [permission] },
    { _tag: 'PermissionResolvedReceived', id: 'p' },
    { _tag: 'QuestionResolvedReceived', id: 'q', status: 'replied' },
    { _tag: 'McpConnectorsReceived', connectors: [{ id: 'a', name: 'a', enabled: true }] },
  ])
})
