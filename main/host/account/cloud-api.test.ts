/*
 * Checks which values of the environment variable choose the cloud's origin, and that others fall
 * back to `CLOUD_ORIGIN`.
 */
import { expect, test } from 'vitest'
import { CLOUD_ORIGIN, STAGING_ORIGIN } from '#shared/net/cloud-origins.ts'
import { resolveApiOrigin } from './cloud-api.ts'

test.each([
  [undefined, CLOUD_ORIGIN],
  [` ${STAGING_ORIGIN}/ `, STAGING_ORIGIN],
  ['http://localhost:3000/', 'http://localhost:3000'],
  ['https://elsewhere.example', CLOUD_ORIGIN],
  ['http://127.0.0.1:80@elsewhere.example', CLOUD_ORIGIN],
])('with VANTREL_API_ORIGIN %j the cloud is at %s', (chosen, origin) => {
  expect(resolveApiOrigin({ VANTREL_API_ORIGIN: chosen })).toBe(origin)
})
