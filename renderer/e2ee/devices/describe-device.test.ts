/*
 * Checks the labels against user agent strings passed in by hand, so no browser is needed.
 */
import { expect, test } from 'vitest'
import { describeThisDevice } from './describe-device.ts'

test('devices are called by their system and browser', () => {
  const chrome = 'AppleWebKit/537.36 (KHTML, like Gecko) Chrome/156.0.0.0 Safari/537.36'
  const linux = `Mozilla/5.0 (X11; Linux x86_64) ${chrome}`
  const phone = `Mozilla/5.0 (Linux; Android 16) ${chrome}`
  expect(describeThisDevice(true, linux)).toEqual({ name: 'Vantrel Desktop (Linux)', platform: 'desktop-linux' })
  expect(describeThisDevice(false, phone)).toEqual({ name: 'Chrome on Android', platform: 'web-android' })
  // Names Chrome, Safari and Edge at once, so it passes because Edge is tried first.
  expect(describeThisDevice(false, `Windows NT ${chrome} Edg/156`).name).toBe('Edge on Windows')
  // An empty string matches no pattern and gets both fallbacks.
  expect(describeThisDevice(false, '')).toEqual({ name: 'Browser on Web', platform: 'web-web' })
})
