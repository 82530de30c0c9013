/*
 * Exercises the key registry and its transport with the global `fetch` replaced, so token
 * handling, retries and decoding run as they do in the app. A test sets `token` and `answer` to
 * choose what the cloud and the backend say, then checks the result that comes out. Requests to
 * the backend collect in `calls`, which shows how often it was asked.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ConvexAccess } from '../convex-browser-client.ts'
import { createE2eeRpcTransport, e2eeRegistryOf } from './e2ee-transport.ts'

/** The cloud hands out tokens, and the backend answers as a test says. */
let token: object | null
let answer: object | null
const calls: { path: string; args: object }[] = []
beforeEach(() => {
  calls.length = 0
  token = { token: 't', accountId: 'acct_1', expiresAtMs: Date.now() + 3_600_000 }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // Token requests return before the push, so they don't count in `calls`.
    if (String(url).endsWith('/api/auth/sync-token')) return Response.json(token, { status: token ? 200 : 503 })
    calls.push(JSON.parse(String(init?.body)))
    // With `answer` null the request fails as it does without a network, which `callBackend`
    // reports as status 0.
    if (!answer) throw new TypeError('Failed to fetch')
    return Response.json(answer)
  })
})
const tell = (value: unknown) => ({ status: 'success', value })
const refuse = (errorData: object) => ({ status: 'error', errorMessage: 'Uncaught', errorData })

test('the registry tells of devices that have keys, and why it refuses', async () => {
  const { accountId, rpc } = await e2eeRegistryOf(new ConvexAccess()).choose('other', true)
  expect(accountId).toBe('acct_1')
  const device = { accountId, deviceId: 'dev_1', name: 'Mine', platform: 'web', status: 'active' }
  const keyed = { ...device, kemPublicKeyB64: 'a2Vt', sigPublicKeyB64: 'c2ln' }
  // The first row lacks keys and is dropped; the second loses `_id` and `lastSyncMs`, which the
  // schema doesn't know.
  answer = tell([device, { ...keyed, _id: 'x', lastSyncMs: 5 }])
  expect(await rpc.listE2eeDevices({ includeRevoked: true })).toEqual([keyed])
  answer = tell(null)
  expect(await rpc.getDeviceKeyBundle({ targetId: 'dev:dev_1' })).toBeNull()
  expect(calls).toMatchObject([
    { path: 'e2eeDevices:listE2eeDevices', args: { includeRevoked: true } },
    { path: 'e2eeDevices:getDeviceKeyBundle', args: { targetId: 'dev:dev_1' } },
  ])
  answer = refuse({ _tag: 'E2eeDeviceError', code: 'EPOCH_CONFLICT', reason: 'Epoch 1 exists' })
  await expect(rpc.getEpochChain()).rejects.toThrow('E2eeDeviceError: Epoch 1 exists')
  // Status 0 is retried twice on the real clock, so this step waits about 300 + 600 ms before it
  // rejects.
  answer = null
  await expect(rpc.getEpochChain()).rejects.toThrow("Vantrel Cloud can't be reached.")
})

test('whoever is signed in never gets a registry of this browser alone', async () => {
  token = null
  const registry = e2eeRegistryOf(new ConvexAccess())
  await expect(registry.choose('acct_1', true)).rejects.toThrow("Vantrel Cloud can't be reached.")
  expect(await registry.choose(' ', false)).toMatchObject({
    accountId: 'acct_local_workspace',
    transportMode: 'local_device',
  })
})

test('a sealed write is answered with what the outbox has to do', async () => {
  const rpc = createE2eeRpcTransport(new ConvexAccess())
  const sealed = {
    encryptionTier: 'e2ee_pq',
    keyEpoch: 1,
    ciphertextEnvelope: 'x',
    deviceId: 'd',
    deviceOpSeq: 1,
  } as const
  const write = () =>
    rpc.applyEncryptedSync({ operation: 'o', conversation: 'c', compute: 'local', ...sealed, events: [] })
  const answers = [
    tell({ replayed: true }),
    refuse({ code: 'EPOCH_STALE', minWriteEpoch: 3 }),
    refuse({ _tag: 'DeviceRevokedError' }),
    null,
  ]
  const results: unknown[] = []
  for (const next of answers) {
    answer = next
    results.push(await write())
  }
  expect(results).toEqual([
    { kind: 'ok', replayed: true },
    { kind: 'epoch_stale', minWriteEpoch: 3, currentEpoch: 3 },
    { kind: 'device_revoked', reason: 'DEVICE_REVOKED' },
    { kind: 'retryable_error', message: expect.stringContaining('Failed to fetch') },
  ])
  // Four writes make four requests. With the default retries the unanswered one would be sent
  // three times, six in all.
  expect(calls).toHaveLength(4)
})
