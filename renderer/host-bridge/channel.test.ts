/*
 * Tests how the page's channel talks to its host: matching replies to questions by id, giving up
 * in time, passing events on and managing without a host. `openDesktop` plays the desktop bridge,
 * while the last test plays a native web view through window globals. A host must be in place
 * before `loadChannel` imports the module, and each test starts with a fresh copy of it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentAck, AgentRpcReply, PageMessage } from '#shared/ipc/events.ts'
import type { DesktopBridge, HostGlobals } from './host-globals.ts'

/** The desktop, as the page finds it. What the page posts is kept, and the test pushes for it. */
function openDesktop() {
  const posted: PageMessage[] = []
  // Empty until the channel subscribes, when `hear` fills in the listeners. Calling one of them
  // earlier would throw.
  const push = {} as {
    event(event: unknown): void
    ack(ack: AgentAck): void
    rpc(reply: AgentRpcReply): void
    shortcut(name: string): void
  }
  // Keeps one listener per name, the latest. The returned unsubscribe does nothing, so silence
  // after a stop has to come from the channel itself.
  const hear = (name: keyof typeof push) => (listener: never) => {
    push[name] = listener
    return () => {}
  }
  globals.VantrelDesktop = {
    agent: {
      postMessage: (message: PageMessage) => posted.push(message),
      onEvent: hear('event'),
      onAck: hear('ack'),
      onRpc: hear('rpc'),
    },
    window: { onFocus: () => () => {} },
    navigation: { onShortcut: hear('shortcut') },
  } as unknown as DesktopBridge
  return { posted, push }
}

const globals = globalThis as HostGlobals
/**
 * Covers what the tests set as well as the callbacks that the channel puts on the global object,
 * so that none leaks into the next test.
 */
const names = [
  ...(['VantrelDesktop', 'webkit', '__vxAppInitialCwd', '__vxAppInitialAppVersion'] as const),
  ...(['__vxAppEvent', '__vxAppAck', '__vxAppRpc', '__vxAppFocus'] as const),
]

/** A page that has just been loaded. */
const loadChannel = () => import('./channel.ts')

beforeEach(() => {
  // Imports are cached. Without the reset, a test would get the module as the previous one left
  // it, bound to the host of that time.
  vi.resetModules()
  // Also freezes `Date.now()`, which lets a test compare an event's time exactly.
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  for (const name of names) delete globals[name]
})

test('answers find those who asked, in any order', async () => {
  const { posted, push } = openDesktop()
  const { callDesktopRpc, postForAck } = await loadChannel()
  const token = callDesktopRpc('authSyncToken', { forceRefresh: true })
  const isTaken = postForAck('bare', { method: 'submit', text: 'Hi' })
  expect(posted).toEqual([
    { id: expect.stringMatching(/^rpc_\d+$/), method: 'authSyncToken', forceRefresh: true },
    { id: expect.stringMatching(/^bare_\d+$/), method: 'submit', text: 'Hi' },
  ])
  // Answered in the opposite order to the asking, with a reply to an unknown id in between that
  // must disturb neither.
  push.ack({ id: posted[1]!.id!, accepted: true })
  push.rpc({ id: 'of-another-page', result: {} })
  push.rpc({ id: posted[0]!.id!, result: { ok: true } })
  expect([await token, await isTaken]).toEqual([{ ok: true }, true])
})

test('what was asked before the page was loaded again is answered to nobody', async () => {
  const { posted, push } = openDesktop()
  const ask = async () => (await loadChannel()).postForAck('bare', { method: 'submit' })
  void ask()
  // The question is posted after an asynchronous import, so the test has to wait before it resets
  // the modules.
  await vi.waitFor(() => expect(posted).toHaveLength(1))
  vi.resetModules()
  const isTaken = ask()
  await vi.waitFor(() => expect(posted).toHaveLength(2))
  // The refusal carries the id from the earlier load. Were ids to repeat across loads, it would
  // settle the new question with false.
  push.ack({ id: posted[0]!.id!, accepted: false })
  push.ack({ id: posted[1]!.id!, accepted: true })
  expect(await isTaken).toBe(true)
})

test('a question is given up in time, a prompt never', async () => {
  const { posted, push } = openDesktop()
  const { callDesktopRpc, postForAck } = await loadChannel()
  const late = callDesktopRpc('getJobDetail', {}, 15_000)
  const isTaken = postForAck('bare', { method: 'submit' })
  // Ten minutes, far beyond the 15 seconds allowed. The late reply can no longer change the null,
  // while the prompt, which has no limit, still takes its acknowledgement.
  await vi.advanceTimersByTimeAsync(600_000)
  push.rpc({ id: posted[0]!.id!, result: { ok: true } })
  push.ack({ id: posted[1]!.id!, accepted: true })
  expect([await late, await isTaken]).toEqual([null, true])
})

test('without a host every answer comes at once', async () => {
  const { callDesktopRpc, postDesktopMessage, postForAck } = await loadChannel()
  expect(postDesktopMessage({ method: 'getCwd' })).toBe(false)
  expect(await callDesktopRpc('getJobs')).toBeNull()
  expect(await postForAck('bare', { method: 'submit' })).toBe(false)
})

test('those who listen hear what is understood, until they stop', async () => {
  const { push } = openDesktop()
  const { listenToHost } = await loadChannel()
  const heard: unknown[] = []
  const stop = listenToHost({
    onEvent: (event, at) => heard.push([event.kind, at === Date.now()]),
    onShortcut: (name) => heard.push(name),
  })
  push.event({ kind: 'creditsRefresh' })
  // An unknown kind is dropped without an error, so it is absent from `heard`.
  push.event({ kind: 'of a later version' })
  push.shortcut('new-chat')
  stop()
  push.shortcut('new-chat')
  expect(heard).toEqual([['creditsRefresh', true], 'new-chat'])
})

test('a native program talks to the page through its window', async () => {
  const posted: PageMessage[] = []
  globals.webkit = { messageHandlers: { vxDesktop: { postMessage: (message) => posted.push(message as PageMessage) } } }
  globals.__vxAppInitialCwd = { kind: 'cwd', cwd: '/p' }
  const ownListener = () => {}
  // Set before the channel loads, to check at the end that an existing callback is left in place.
  globals.__vxAppFocus = ownListener
  const { callDesktopRpc, readStartEvents } = await loadChannel()
  const answer = callDesktopRpc('getJobs')
  // The test never defines this callback; the channel has to install it. It takes the id and the
  // result as two arguments, unlike the desktop's single object.
  globals.__vxAppRpc?.(posted[0]!.id!, { ok: false })
  expect(await answer).toEqual({ ok: false })
  expect(posted).toMatchObject([{ method: 'getJobs' }])
  // The event left on the window had no `recentCwds`; reading it fills in an empty list.
  expect(readStartEvents()).toEqual([{ kind: 'cwd', cwd: '/p', recentCwds: [] }])
  expect(globals.__vxAppFocus).toBe(ownListener)
})
