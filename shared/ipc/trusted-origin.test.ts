/*
 * Runs addresses through the origin check in a table of URL, trust settings and expected verdict,
 * then tests origin parsing alone. Empty settings count as unpackaged, so cloud rows pass there
 * and fail once `packaged` is given.
 */
import { expect, test } from 'vitest'
import { CLOUD_ORIGIN, STAGING_ORIGIN } from '../net/cloud-origins.ts'
import { isTrustedOriginUrl, originOf } from './trusted-origin.ts'

const packaged = { isPackaged: true }
/**
 * The slash that ends `devOrigin` drops out when it is reduced to its origin. The second allowed
 * entry parses, yet is refused for lacking https.
 */
const development = { devOrigin: 'http://localhost:5173/', allowedOrigins: ['https://peer.test', 'http://plain.test'] }

// `/%70ricing` decodes to `/pricing` and is refused, while `/pricingtable` passes because a listed
// path must match whole or be followed by a slash.
test.each([
  ['vantrel://app/chat?x=1', packaged, true],
  ['vantrel://other/', {}, false],
  ['not an address', {}, false],

  [`${CLOUD_ORIGIN}/app/x`, {}, true],
  [`${CLOUD_ORIGIN}/app/x`, packaged, false],
  [`${CLOUD_ORIGIN}/`, {}, false],
  [`${CLOUD_ORIGIN}/API/x`, {}, false],
  [`${CLOUD_ORIGIN}/%70ricing`, {}, false],
  [`${CLOUD_ORIGIN}/pricingtable`, {}, true],
  [`${CLOUD_ORIGIN.replace('https', 'http')}/app`, {}, false],
  [`blob:${CLOUD_ORIGIN}/app`, {}, false],
  [`${CLOUD_ORIGIN}.test/app`, {}, false],

  [`${STAGING_ORIGIN}/app`, packaged, false],
  [`${STAGING_ORIGIN}/app`, {}, true],

  ['http://localhost:5173/any', development, true],
  ['http://localhost:5173/any', { ...development, ...packaged }, false],
  ['http://localhost:3000/', development, false],
  ['https://peer.test/app', development, true],
  ['http://plain.test/app', development, false],
])('%s with %j: %s', (url, trust, trusted) => {
  expect(isTrustedOriginUrl(url, trust)).toBe(trusted)
})

test('the program has an origin of its own, though the platform knows none', () => {
  expect(originOf('vantrel://app/index.html')).toBe('vantrel://app')
  expect(originOf('file:///index.html')).toBeNull()
})
