import dns from 'node:dns'
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { personLeaves } from '../../base/person.ts'
import type { RemoteTunnelTransport } from '../tunnel/transport.ts'
import { createPinnedHttpsFetch, normalizeSpkiPin } from './pinned-fetch.ts'
import { AgentTavikSplitRouter, type SplitRouterDeps } from './split-router.ts'

const pin = 'sha256/yiCGLNjkLxe9tuxnfe03Yea8nup+BGLoUCAZRlHLDXk='
const claimToken = 'c'.repeat(32)

const createRouter = (options: Partial<SplitRouterDeps> = {}) =>
  new AgentTavikSplitRouter({
    getPrefs: () => defaultDesktopPrefs,
    getExecution: () => ({ executionHostId: 'local', executionCwd: '/' }),
    runTailscaleStatusJson: async () => null,
    ...options,
  })

/** A GPU host at gpu.example.org, which is this computer for the test. Its certificate is vouched for by nobody. */
async function startHost() {
  const server = createServer({ key, cert }, async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString()
    const isClaimed = request.url !== '/v1/infer/grant' || request.headers['x-vx-claim-token'] === claimToken
    if (!isClaimed) return response.writeHead(401).end('Wrong token')
    if (request.url === '/v1/broken') return response.write('Half', () => response.destroy())
    const grant = { ok: true, hostId: 'gpu', grantId: 'g', grantSecretHex: 'ab', epoch: 1 }
    const info = { label: 'Rented', backend: 'cuda', zdr: true, body, signature: request.headers['x-vx-signature'] }
    response.end(JSON.stringify({ ...grant, ...info }))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const { lookup } = dns
  vi.spyOn(dns, 'lookup').mockImplementation(((_name: string, options: dns.LookupOptions, done: () => void) =>
    lookup('127.0.0.1', options, done)) as typeof lookup)
  return `https://gpu.example.org:${(server.address() as AddressInfo).port}`
}

test('a rented host is taken once, by its key, and reached over this computer', async () => {
  const baseUrl = await startHost()
  const onRouteTelemetry = vi.fn()
  const router = createRouter({ onRouteTelemetry })
  const endpoint = { baseUrl, claimToken, tlsSpkiSha256: pin, rejectUnauthorized: false }
  const refusal = (change: object) => router.connectDirectHttpsEndpoint({ ...endpoint, ...change }, 'c1')
  await expect(refusal({ claimToken: 'short' })).rejects.toThrow('requires a >= 32-char one-time claim token')
  await expect(refusal({ claimToken: 'd'.repeat(32) })).rejects.toThrow('refused one-time claim token (HTTP 401)')
  await expect(refusal({ tlsSpkiSha256: 'a'.repeat(64) })).rejects.toThrow('TLS SPKI pin mismatch for gpu.example.org')
  await expect(refusal({ rejectUnauthorized: true })).rejects.toThrow('self-signed certificate')

  const cloud = { kind: 'cloud_https_pinned', hostLabel: 'Rented', zdr: true, transportPath: 'https_pinned' }
  expect(await router.connectDirectHttpsEndpoint(endpoint, 'c1')).toMatchObject(cloud)
  expect(await router.resolveInferenceRoute('c2')).toBeNull()
  const route = await router.resolveInferenceRoute('c1')
  const signed = await route?.signRequest?.('POST', '/v1/chat', 'Hello')
  const headers = { ...route?.extraHeaders, ...signed?.headers }
  const answer = await fetch(`${route?.transportUrl}/v1/chat`, { method: 'POST', body: 'Hello', headers })
  expect(await answer.json()).toMatchObject({ body: 'Hello', signature: signed?.headers['x-vx-signature'] })
  expect((await fetch(`${route?.transportUrl}/v1/chat`)).status).toBe(403)
  // A clean end would look like a whole answer.
  const broken = fetch(`${route?.transportUrl}/v1/broken`, { headers })
  await expect(broken.then((response) => response.text())).rejects.toThrow()

  expect(router.disconnectCloudGpu('c1')).toBe(true)
  expect(onRouteTelemetry.mock.calls.map(([{ location }]) => location)).toEqual(['cloud_https_pinned', 'local'])
  expect(await router.resolveInferenceRoute('c1')).toBeNull()
})

test('a pin is hex or base64', async () => {
  expect(normalizeSpkiPin(`SHA256:${normalizeSpkiPin(pin).toUpperCase()}`)).toBe(normalizeSpkiPin(pin))
  expect(() => normalizeSpkiPin('sha256/abc')).toThrow('Invalid TLS SPKI SHA-256 pin')
  await expect(createPinnedHttpsFetch(pin)('http://127.0.0.1')).rejects.toThrow('refused non-HTTPS scheme "http:"')
})

test('a tunnel serves its conversation until it closes', async () => {
  let closeTunnel = () => {}
  const transport: RemoteTunnelTransport = {
    relayOrigin: 'https://relay.example.org',
    virtualOrigin: `https://${'a'.repeat(32)}.vx-tunnel.invalid`,
    kexMode: 'x25519_v1',
    fetchImpl: async () => Response.json({ cancelled: false }),
    isOpen: () => true,
    getTelemetry: () => ({ hostId: 'gpu', label: 'Far', backend: 'cuda', zdr: true, attestationKind: 'tdx' }),
    getP2pStatus: () => ({ path: 'relay' }),
    attemptP2pDirectUdpUpgrade: async () => ({ path: 'relay' }),
    cancelByRequestId: (id) => id === 'r1',
    ensureLoopbackBridge: async () => ({ baseUrl: 'http://127.0.0.1:1', authHeaderName: 'x-key', authToken: 'k' }),
    close: vi.fn(),
  }
  const stop = new AbortController()
  const router = createRouter({
    connectTunnel: async (invite, { onClose, signal }) => {
      closeTunnel = onClose ?? closeTunnel
      if (invite === 'stopped') stop.abort()
      expect(signal?.aborted).toBe(invite === 'stopped' || undefined)
      return transport
    },
  })
  router.setSessionInferenceTarget('c1', 'lab')
  await router.connectCloudTunnelInvite('invite', 'c1')
  expect(router.getInferenceTarget('c1')).toBe('cloud_e2ee_tunnel:Far')
  const route = await router.resolveInferenceRoute('c1')
  expect(route).toMatchObject({
    trustTier: 'external_cloud',
    extraHeaders: { 'x-key': 'k' },
    secretEgressPolicy: 'scrub_secrets',
  })
  expect([await route?.cancelRequest?.('r1'), await route?.cancelRequest?.('r2')]).toEqual([true, false])

  await router.connectCloudTunnelInvite('another', 'c1')
  expect(transport.close).toHaveBeenCalledTimes(1)
  closeTunnel()
  expect(router.getInferenceTarget('c1')).toBe('local')
  await router.connectCloudTunnelInvite('of somebody who leaves', 'c1')
  personLeaves()
  expect([router.getInferenceTarget('c1'), vi.mocked(transport.close).mock.calls.length]).toEqual(['local', 2])
  await expect(router.connectCloudTunnelInvite('stopped', 'c1', stop.signal)).rejects.toThrow('aborted')
  expect(transport.close).toHaveBeenCalledTimes(3)
  expect(router.getInferenceTarget('c1')).toBe('local')
  await expect(createRouter().connectCloudTunnelInvite('invite', 'c1')).rejects.toThrow(
    "can't connect to cloud GPUs yet",
  )
})

const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgQnOHTrSgyrc/kgkJ
JSLTp1277F1b2MHPRDBwcDoFRjOhRANCAATuECPXJfnMXzzVb72h6LntMXfrtd54
X5OJ5GyWLGC7nfP0pIptV6jZnEdYzuxieRXd+jecdXOZGBs7XRKfS6yU
-----END PRIVATE KEY-----`

const cert = `-----BEGIN CERTIFICATE-----
MIIBrjCCAVOgAwIBAgIUYcHJNI6oqE9NGtd9Gsyav8uxlWAwCgYIKoZIzj0EAwIw
GjEYMBYGA1UEAwwPZ3B1LmV4YW1wbGUub3JnMCAXDTI2MTIzMDE1MTgyNloYDzIx
MjYxMjA2MTUxODI2WjAaMRgwFgYDVQQDDA9ncHUuZXhhbXBsZS5vcmcwWTATBgcq
hkjOPQIBBggqhkjOPQMBBwNCAATuECPXJfnMXzzVb72h6LntMXfrtd54X5OJ5GyW
LGC7nfP0pIptV6jZnEdYzuxieRXd+jecdXOZGBs7XRKfS6yUo3UwczAdBgNVHQ4E
FgQUmYFhV2H0Iay/DNSDzPc9gnhKiOIwHwYDVR0jBBgwFoAUmYFhV2H0Iay/DNSD
zPc9gnhKiOIwDwYDVR0TAQH/BAUwAwEB/zAgBgNVHREEGTAXgg9ncHUuZXhhbXBs
ZS5vcmeHBH8AAAEwCgYIKoZIzj0EAwIDSQAwRgIhALdNJhB0+usEAdRyEctlYah3
0ShC5G8S/lSQfP2nZUoMAiEAvgFywOrfGIEeg8q16JmkWgp63npuJHc9g3TCNE9f
sKs=
-----END CERTIFICATE-----`
