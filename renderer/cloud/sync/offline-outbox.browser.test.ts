/*
 * Drives real outboxes in a browser, with `fetch`, `navigator.onLine` and once the clock replaced.
 * What reaches `fetch` is noted in `asked` with its idempotency key, then `answer` decides what
 * the cloud says. The tests queue requests, switch the network or the answer, flush, and compare
 * what went out with what still waits.
 */
import { Effect } from 'effect'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { sendOrQueue } from '../client/send-or-queue.ts'
import { LocalCache } from './local-cache.ts'
import { OfflineOutbox } from './offline-outbox.ts'
import { answerApproval, answerThread, changeThread, type OutboxRequest, startTurn } from './outbox-requests.ts'

/** The cloud, as a page of the web reaches it. It does each key once. */
const asked: { what: string; key: string | null }[] = []
/**
 * Looked up at each request, after that request was added to `asked`, so a test can swap it midway
 * and `asked.length` already counts the request being answered.
 */
let answer: (path: string) => Response | Promise<Response>
/**
 * Not reset between tests: a new account id means a new store and new locks, so nothing left
 * waiting by one test is sent in the next.
 */
let accounts = 0
beforeEach(() => {
  asked.length = 0
  answer = () => Response.json({})
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (path, init) => {
    const key = new Headers(init?.headers).get('idempotency-key')
    asked.push({ what: `${init?.method} ${path} ${init?.body}`, key })
    return answer(String(path))
  })
})

/** Windows of one person share what waits. */
const openWindows = async () => {
  const accountId = `acct_${++accounts}`
  const windows = [new OfflineOutbox(new LocalCache()), new OfflineOutbox(new LocalCache())] as const
  for (const outbox of windows) {
    await outbox.setAccountId(accountId)
    // `setAccountId` starts a pass without waiting for it. A later forced flush would merely join
    // a pass still under way and lose its force, so this one is waited for.
    await outbox.flush()
  }
  return windows
}

/**
 * Only the value changes and no `online` event fires, so a test has to flush by itself after going
 * online.
 */
function goOffline() {
  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  onTestFinished(() => online.mockRestore())
  return () => online.mockReturnValue(true)
}
const send = (outbox: OfflineOutbox, request: OutboxRequest) => Effect.runPromise(sendOrQueue(outbox, request))

test('what two windows have changed without a network is sent once, in order', async () => {
  const goOnline = goOffline()
  const [one, other] = await openWindows()
  await send(one, answerThread('p', 't', 'Yes'))
  await send(other, changeThread('p', 't', { triageState: 'resolved', settledAtMs: 5 }))
  await send(one, changeThread('p', 't', { unread: false }))
  // Joins the waiting `unread` change, since both are `update_state` and nothing came between
  // them: four calls, three requests.
  await send(one, changeThread('p', 't', { triageSummary: 'Done' }))
  expect(asked).toEqual([])
  goOnline()
  // Both passes want the lock of the same account, so the second starts when the first is done and
  // finds nothing left.
  await Promise.all([one.flush(), other.flush()])
  expect(asked.map(({ what }) => what)).toEqual([
    'POST /api/projects/p/threads/t/answer {"answer":"Yes"}',
    'PATCH /api/projects/p/threads/t {"triageState":"resolved","settledAtMs":5}',
    'PATCH /api/projects/p/threads/t {"unread":false,"triageSummary":"Done"}',
  ])
  expect(new Set(asked.map(({ key }) => key)).size).toBe(3)
})

test('a lost answer is no second turn, and a refusal holds back nothing', async () => {
  const [outbox] = await openWindows()
  const refused = vi.fn()
  outbox.onFailure(refused)
  answer = () => Promise.reject(new TypeError('Failed to fetch'))
  const body = { task: 'Hi', harness: 'codex-app-server' }
  expect(await send(outbox, startTurn('s', body))).toEqual({ _tag: 'Ok' })
  await send(outbox, startTurn('s', { task: 'And now?' }))
  expect(outbox.snapshot.entries).toMatchObject([{ body, label: 'Hi' }, {}])
  // Whoever blocks the cloud doesn't speak for it.
  answer = () => new Response('<h1>Blocked</h1>', { status: 403 })
  // The 403 counts as passing, so the first turn keeps waiting and holds back the second, which
  // has the same scope.
  expect(await outbox.flush({ forceRetry: true })).toMatchObject({ remaining: 2, failed: 0 })
  asked.length = 1
  // One request is left in `asked`, so the retry of "Hi" is number 2 and is refused, and the
  // second turn is number 3 and succeeds.
  answer = () => (asked.length === 2 ? Response.json({ error: 'No credits.' }, { status: 400 }) : Response.json({}))
  expect(await outbox.flush({ forceRetry: true })).toMatchObject({ flushed: 1, remaining: 1, failed: 1 })
  expect(asked.map(({ key }) => key)).toEqual([asked[0]!.key, asked[0]!.key, asked[2]!.key])
  expect(asked[2]!.key).not.toBe(asked[0]!.key)
  expect(refused.mock.calls).toMatchObject([[{ label: 'Hi', lastError: 'No credits.' }]])

  // A 409 counts as done: the refused "Hi", tried again only because of the force, leaves the
  // outbox as flushed.
  answer = () => Response.json({}, { status: 409 })
  expect(await outbox.flush({ forceRetry: true })).toMatchObject({ flushed: 1, remaining: 0 })
  answer = () => Response.json({ error: 'No.' }, { status: 400 })
  expect(await send(outbox, startTurn('s', { task: 'Hm' }))).toMatchObject({ _tag: 'Failed' })
  expect(outbox.snapshot.entries).toEqual([])
})

test('who denies after all is heard, and an old permission is not given', async () => {
  const goOnline = goOffline()
  const [outbox, other] = await openWindows()
  // The denial replaces the waiting approval; the approval after it changes nothing, because the
  // denial already stands.
  for (const allow of [true, false, true]) await send(outbox, answerApproval('s', { ticket: 1, answer: allow }))
  await send(outbox, answerApproval('s', { ticket: 2, answer: true }))
  expect(outbox.snapshot.entries.map(({ label }) => label)).toEqual(['Deny #1', 'Approve #2'])

  goOnline()
  // 700 seconds is past the 600 that an approval is good for. The denial has no such limit and
  // still goes out.
  const late = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 700_000)
  onTestFinished(() => late.mockRestore())
  await other.flush()
  expect(asked.map(({ what }) => what)).toEqual(['POST /api/sessions/s/approve {"ticket":1,"answer":false}'])
  expect(other.snapshot.entries).toMatchObject([{ label: 'Approve #2', status: 'failed' }])

  goOffline()
  // A failed reply doesn't stand in the way of a new one to the same ticket, which replaces it and
  // gets a new creation time.
  await send(outbox, answerApproval('s', { ticket: 2, answer: true }))
  expect(outbox.snapshot.entries).toMatchObject([{ label: 'Approve #2', status: 'pending' }])
})

test('what the cloud has refused swallows nothing that is said after it', async () => {
  const [outbox] = await openWindows()
  answer = () => Response.json({ error: 'No.' }, { status: 400 })
  const changes = [{ triageState: 'resolved' }, { unread: false }]
  for (const change of changes) await outbox.enqueue(changeThread('p', 't', change))
  expect(await outbox.flush()).toMatchObject({ failed: 2 })
  const goOnline = goOffline()
  // A pending settle would have swallowed this snooze. The refused one is removed instead, while
  // the refused `unread` change stays stored and is passed over by the unforced flush.
  await send(outbox, changeThread('p', 't', { snoozedUntilMs: 9 }))
  await send(outbox, changeThread('p', 't', { triageSummary: 'New' }))
  goOnline()
  asked.length = 0
  await outbox.flush()
  expect(asked.map(({ what }) => what)).toEqual([
    'PATCH /api/projects/p/threads/t {"snoozedUntilMs":9}',
    'PATCH /api/projects/p/threads/t {"triageSummary":"New"}',
  ])
})

test('a change that joins one whose answer was lost is more than the cloud has done', async () => {
  const [outbox] = await openWindows()
  answer = () => Promise.reject(new TypeError('Failed to fetch'))
  for (const change of [{ unread: false }, { triageSummary: 'New' }]) await send(outbox, changeThread('p', 't', change))
  answer = () => Response.json({})
  await outbox.flush({ forceRetry: true })
  expect(asked.map(({ what }) => what.replace(/.* /, ''))).toEqual([
    '{"unread":false}',
    '{"unread":false,"triageSummary":"New"}',
  ])
  // Under the old key, a cloud that had already done the first change could take the joined one
  // for a repeat and drop the summary.
  expect(asked[0]!.key).not.toBe(asked[1]!.key)
})

test('a busy cloud is asked again, and nobody but the one who has said it', async () => {
  const [outbox] = await openWindows()
  answer = () => Response.json({}, { status: asked.length < 2 ? 503 : 200 })
  await outbox.enqueue(startTurn('s', { task: 'Hi' }))
  // Nobody flushes here. The timer wakes the outbox about a second after queuing, gets the 503,
  // and wakes it again after the first backoff of another second.
  await vi.waitFor(() => expect(outbox.snapshot.entries).toEqual([]), 10_000)
  expect(asked).toHaveLength(2)

  const goOnline = goOffline()
  await outbox.enqueue(startTurn('s', { task: 'Mine' }))
  await outbox.setAccountId(`acct_${++accounts}`)
  goOnline()
  // "Mine" still lies under the earlier account, so this one neither sends nor counts it.
  expect(await outbox.flush()).toMatchObject({ flushed: 0, remaining: 0 })
  await outbox.setAccountId('')
  await expect(outbox.enqueue(startTurn('s', { task: 'Hi' }))).rejects.toThrow('Sign in first.')
})
