/*
 * Drives the recovery dialog in a real browser, with the true security layer over a local registry
 * in place of the cloud. The tests share `accountId` and `isAway`, which the registry reads at
 * each call, so a test can change them while the dialog is open. `beforeEach` gives a fresh
 * account, which keeps keys and devices of one test out of the next.
 */
import { Effect, Layer } from 'effect'
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { LocalE2eeRegistry } from '../../e2ee/devices/local-registry.ts'
import { E2eeRegistry } from '../../e2ee/devices/registry.ts'
import { E2eeSecurity, e2eeSecurityLayer } from '../../e2ee/devices/security-service.ts'
import { AccountRecoveryModal, maskRecoveryKey } from './recovery-modal.tsx'

/** Each test has an account of its own. */
let accountId = ''
/**
 * While true, the registry refuses, as if the cloud were out of reach.
 */
let isAway = false
const registry: E2eeRegistry = {
  async choose() {
    if (isAway) throw new Error('No cloud.')
    return { accountId, rpc: LocalE2eeRegistry(accountId), transportMode: 'convex_live' }
  },
  post: async () => ({}),
}
const services = e2eeSecurityLayer.pipe(Layer.provide(Layer.succeed(E2eeRegistry, registry)))

const find = (name: string) => document.querySelector<HTMLElement>(`[data-testid="account-recovery-${name}"]`)
const click = (name: string) => userEvent.click(find(name)!)
/**
 * Waits for the text, since the answers of commands arrive later than the click.
 */
const shows = (name: string, text: string) => vi.waitFor(() => expect(find(name)?.textContent).toContain(text))
beforeEach(() => {
  accountId = `acct_${crypto.randomUUID()}`
  isAway = false
})

test('a person makes a key, sees it when they want to, and copies it', async () => {
  const onRequestedClose = vi.fn()
  show(AccountRecoveryModal, { open: true, accountId, onRequestedClose }, services)
  await shows('status', 'Private recovery key')
  // The lookup that precedes making a key fails, so no key may turn up and there is nothing to
  // reveal.
  isAway = true
  await click('generate-btn')
  await shows('error', 'No cloud.')
  expect(find('reveal-btn')).toBeNull()

  isAway = false
  await click('generate-btn')
  await shows('notice', 'Recovery key created')
  await shows('warning', 'nobody can open the encryption keys')
  await shows('status', 'Encrypted sync unlocked · 1 active device')
  // Masked at first: four covered groups and the last four characters.
  expect(find('key-value')!.textContent).toMatch(/^(••••-){4}.{4}$/)
  await click('reveal-btn')
  await vi.waitFor(() => expect(find('key-value')!.textContent).toMatch(/^VX-.{65}$/))
  const key = find('key-value')!.textContent!

  // Only the first write is refused, but the spy counts it as a call too.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('Denied.'))
  await click('copy-btn')
  await shows('notice', 'Clipboard unavailable.')
  await shows('copy-btn', 'Copy')
  write.mockResolvedValue()
  await click('copy-btn')
  await shows('copy-btn', 'Copied')
  expect(write).toHaveBeenLastCalledWith(key)

  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(onRequestedClose).toHaveBeenCalled())
  // Closing has dropped the key, so the mask for no key is back, though the `open` prop is still
  // true.
  await shows('key-value', maskRecoveryKey(null))

  // Nobody loses the key that they have written down with one press.
  const { calls } = vi.mocked(navigator.clipboard.writeText).mock
  await click('generate-btn')
  await vi.waitFor(() => expect(find('replace-btn')).not.toBeNull())
  await click('replace-btn')
  await vi.waitFor(() => expect(find('copy-btn')).not.toBeNull())
  await click('copy-btn')
  // The refused copy, the one that worked and this one make three.
  await vi.waitFor(() => expect(calls).toHaveLength(3))
  expect(calls.at(-1)).not.toEqual([key])
})

test('a key that is refused can be corrected', async () => {
  // Makes the key through the service, so the dialog starts without having seen it.
  const made = await Effect.runPromise(
    E2eeSecurity.use((security) =>
      security.use((operations) =>
        operations.generateAndUploadRecoveryKit({ accountId, signedIn: true, isDesktop: false }),
      ),
    ).pipe(Effect.provide(services)),
  )
  const key = made.ok ? made.recoveryKeyFormatted : ''
  // Without this entry the browser counts as a device that isn't unlocked yet; the unlock later
  // brings the count to two.
  localStorage.removeItem(`vx.e2ee.device_meta.v1:${accountId}`)

  show(AccountRecoveryModal, { open: true, accountId }, services)
  await vi.waitFor(() => expect(find('unlock-input')).not.toBeNull())
  expect(find('warning')).toBeNull()
  await click('refresh-btn')
  await shows('warning', 'nobody can open the encryption keys')
  await userEvent.fill(find('unlock-input')!, key.slice(0, -1))
  await click('unlock-btn')
  await shows('error', 'Recovery key length mismatch')
  // A refused key stays in the field to be corrected.
  expect(find('unlock-input')).toHaveProperty('value', key.slice(0, -1))
  await userEvent.fill(find('unlock-input')!, key)
  await userEvent.keyboard('{Enter}')
  await shows('notice', 'Device unlocked with recovery key.')
  await shows('status', '2 active devices')
  expect(find('warning')).toBeNull()
  expect(find('unlock-input')).toHaveProperty('value', '')
})

test('without an account there is nothing to do', async () => {
  // A blank id is trimmed away and counts as no account.
  show(AccountRecoveryModal, { open: true, accountId: ' ' }, services)
  await shows('status', 'Sign in to manage device encryption.')
  expect([find('refresh-btn'), find('unlock-input')]).toEqual([null, null])
  expect(find('generate-btn')).toHaveProperty('disabled', true)
})
