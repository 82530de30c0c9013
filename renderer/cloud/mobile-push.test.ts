/*
 * Plays an Android app behind its bridge and checks what `registerMobilePush` makes of a poor
 * answer, and which method it asks for.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { hostGlobals } from '../host-bridge/host-globals.ts'
import { registerMobilePush } from './mobile-push.ts'

afterEach(() => {
  delete hostGlobals.__VX_MOBILE_INIT__
  delete hostGlobals.__vxAndroidBridge
})

test('a phone tells how it can be reached', async () => {
  // No bridge is there yet, so the result is null and nothing is asked.
  expect(await Effect.runPromise(registerMobilePush())).toBeNull()
  // The blank token becomes null, while the number and the unknown environment are dropped.
  const answer = { pushToken: ' ', liveActivityId: 5, apsEnvironment: 'elsewhere', permissionStatus: 'denied' }
  const asked: string[] = []
  hostGlobals.__VX_MOBILE_INIT__ = { os: 'android', buildNumber: '7', appVersion: '1.2' }
  hostGlobals.__vxAndroidBridge = {
    postMessage(json) {
      const { id, method } = JSON.parse(json)
      asked.push(method)
      queueMicrotask(() => hostGlobals.__vxMobileRecv?.({ id, ok: true, result: answer }))
    },
  }
  // With no `deviceId` in the answer, it is made of the system and the build number.
  expect(await Effect.runPromise(registerMobilePush())).toEqual({
    deviceId: 'android-7',
    platform: 'android',
    appVersion: '1.2',
    pushToken: null,
    permissionStatus: 'denied',
  })
  await Effect.runPromise(registerMobilePush({ requestPermission: false }))
  expect(asked).toEqual(['mobile.push.register', 'mobile.push.getTokens'])
})
