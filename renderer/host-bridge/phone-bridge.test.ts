/*
 * Plays both kinds of phone by recording what the page posts and answering through
 * `__vxMobileRecv`, the function the page defines once it calls or listens. Requests and answers
 * are matched by id, so the tests read the ids from the recorded requests.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { hostGlobals } from './host-globals.ts'
import { callMobileBridge, hasMobileBridge, mobileHaptic, subscribeMobileEvents } from './phone-bridge.ts'

type Request = { id: string; method: string }

/** An iPhone takes records, and an Android phone JSON. */
function openPhone(os: 'ios' | 'android') {
  // Returned while still empty; it fills as the page posts.
  const asked: Request[] = []
  if (os === 'ios') {
    const postMessage = (request: unknown) => asked.push(request as Request)
    hostGlobals.webkit = { messageHandlers: { vxMobile: { postMessage } } }
  } else hostGlobals.__vxAndroidBridge = { postMessage: (json) => asked.push(JSON.parse(json)) }
  return asked
}

afterEach(() => {
  delete hostGlobals.webkit
  delete hostGlobals.__vxAndroidBridge
})

/**
 * Turns a failure into its message, so that results and errors can be compared alike.
 */
const call = (method: string, withinMs?: number) =>
  Effect.runPromise(Effect.catch(callMobileBridge(method, {}, withinMs), ({ message }) => Effect.succeed(message)))

test.each(['ios', 'android'] as const)('answers of %s find those who asked, in any order', async (os) => {
  const asked = openPhone(os)
  const answers = [call('one'), call('two')]
  // Nothing has been awaited yet: both requests are posted as soon as their effects start.
  expect(asked).toMatchObject([{ v: 1, method: 'one', params: {} }, { method: 'two' }])
  // The second request is answered first and as a record, the first one afterwards as JSON text;
  // both forms must be understood.
  hostGlobals.__vxMobileRecv?.({ id: asked[1]!.id, ok: false, error: { message: 'No.' } })
  hostGlobals.__vxMobileRecv?.(JSON.stringify({ id: asked[0]!.id, ok: true, result: 1 }))
  expect(await Promise.all(answers)).toEqual([1, 'No.'])
})

test('says when no phone answers', async () => {
  expect(hasMobileBridge()).toBe(false)
  expect(await call('one')).toBe('MobileBridge unavailable for one')
  const asked = openPhone('ios')
  expect(await call('two', 1)).toBe('MobileBridge timeout calling two')
  // The timeout has already removed the waiting entry, so this late answer is ignored.
  hostGlobals.__vxMobileRecv?.({ id: asked[0]!.id, ok: true })
  // Nobody answers the haptic call, which would wait 5000 ms, so the race ends it after 1 ms.
  await Effect.runPromise(Effect.raceFirst(mobileHaptic(), Effect.sleep(1)))
  expect(asked[1]).toMatchObject({ method: 'mobile.haptic', params: { style: 'light' } })
})

test('events reach everyone who listens', () => {
  const heard: unknown[] = []
  // The listener that throws comes first, to show that its error doesn't keep the event from the
  // second.
  const stops = [
    subscribeMobileEvents(() => {
      throw new Error('Broken.')
    }),
    subscribeMobileEvents((event) => heard.push(event)),
  ]
  // A topic that isn't text drops that event alone.
  hostGlobals.__vxMobileRecv?.({ events: [{ topic: 'mobile.appForeground' }, { topic: 4 }] })
  hostGlobals.__vxMobileRecv?.('no JSON')
  for (const stop of stops) stop()
  hostGlobals.__vxMobileRecv?.({ events: [{ topic: 'mobile.appForeground' }] })
  // One event is left: the last was sent after both had stopped listening. A missing `seq` becomes
  // 0.
  expect(heard).toEqual([{ topic: 'mobile.appForeground', seq: 0, payload: undefined }])
})
