/*
 * Drives the passkey path in a real browser, with a virtual authenticator in place of a person's.
 * One account id is shared by the registry stub and the calls: a passkey founds the account, the
 * stored device record is dropped, and a second SecurityOperations gets in with the same passkey.
 * The failure mapping is tested apart from that, with made-up exceptions.
 */
import { beforeAll, expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { LocalE2eeRegistry } from './local-registry.ts'
import { evaluatePasskeyPrf, mapWebAuthnFailure } from './passkey-prf.ts'
import { SecurityOperations } from './security-operations.ts'

const accountId = `acct_${crypto.randomUUID()}`
const account = { accountId, signedIn: true, isDesktop: false }
const registry = {
  choose: async () => ({ accountId, rpc: LocalE2eeRegistry(accountId), transportMode: 'convex_live' as const }),
  post: async () => ({}),
}

/** The browser's protocol, with what a test says of it. */
const browser = cdp() as unknown as { send(method: string, params?: object): Promise<{ authenticatorId: string }> }
const authenticator = { protocol: 'ctap2', ctap2Version: 'ctap2_1', transport: 'internal', hasResidentKey: true }
const present = { hasUserVerification: true, isUserVerified: true, automaticPresenceSimulation: true }
// WebAuthn has to be enabled before an authenticator can be added. `hasPrf` lets it give a secret,
// and the simulated presence and verification spare the test a prompt that nobody would answer.
beforeAll(async () => {
  await browser.send('WebAuthn.enable')
  await browser.send('WebAuthn.addVirtualAuthenticator', { options: { ...authenticator, ...present, hasPrf: true } })
})

test('a passkey founds the account and unlocks another device', async () => {
  const enabled = await new SecurityOperations(registry).enableEndToEndPqSync({ ...account, userEmail: 'pia@a.b' })
  expect(enabled).toMatchObject({ ok: true, prfBound: true, epoch: 1 })
  // Without its record the next instance counts as another device.
  localStorage.removeItem(`vx.e2ee.device_meta.v1:${accountId}`)
  const other = new SecurityOperations(registry)
  expect(await other.unlockWithPasskeyPrf(account)).toMatchObject({ ok: true, epoch: 1 })
  expect(await other.loadSnapshot(account)).toMatchObject({ isUnlocked: true, hasPasskeySupport: true })

  // Each call sends a new random challenge, so equal results show that the secret hangs on the
  // salt and the passkey alone.
  const [first, second] = [await evaluatePasskeyPrf(accountId), await evaluatePasskeyPrf(accountId)]
  expect(first).toMatchObject({ ok: true, prfOutput32: expect.any(Uint8Array) })
  expect(second).toEqual(first)
  expect(await evaluatePasskeyPrf(' ')).toMatchObject({ reason: 'error' })
})

test('refusals of the browser are told apart', () => {
  const cancelled = 'Passkey authentication was cancelled or timed out.'
  expect(mapWebAuthnFailure(new DOMException('', 'AbortError'))).toMatchObject({
    reason: 'cancelled',
    message: cancelled,
  })
  // The browser's own text wins; the fallback serves only for an empty message, as above.
  const insecure = new DOMException('No.', 'SecurityError')
  expect(mapWebAuthnFailure(insecure)).toEqual({ ok: false, reason: 'unsupported', message: 'No.' })
  expect(mapWebAuthnFailure('odd')).toMatchObject({ reason: 'error', message: 'odd' })
})
