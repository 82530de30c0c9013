import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { startTunnelPeer, type TunnelPeerOptions } from '#test/peers/tunnel.ts'
import { connectTunnel } from './connect-tunnel.ts'
import type { TunnelLimits } from './encrypted-tunnel.ts'

const device = { devicePubkeyHex: 'd1'.repeat(32) }

async function open(options: Partial<TunnelPeerOptions> = {}, limits?: Partial<TunnelLimits>) {
  const gpu = await startTunnelPeer({
    answer: async (request) =>
      new Response(`${request.method} ${new URL(request.url).pathname} ${await request.text()}`),
    telemetry: () => ({ hostId: 'gpu', label: 'Far', backend: 'CUDA', models: [{ contextTokens: 4096 }] }),
    ...options,
  })
  onTestFinished(() => gpu.close())
  const onClose = vi.fn()
  const tunnel = await connectTunnel(gpu.invite, { ...device, onClose }, limits)
  onTestFinished(() => tunnel.close())
  return { gpu, onClose, tunnel }
}

test('requests go through the tunnel, and the relay sees only noise', async () => {
  const { gpu, onClose, tunnel } = await open()
  expect(tunnel.kexMode).toBe('hybrid_x25519_mlkem768_v2')
  expect(tunnel.getTelemetry()).toMatchObject({ label: 'Far', backend: 'cuda', contextTokens: 4096, zdr: false })
  const long = 'secret '.repeat(6000)
  const { authHeaderName, authToken, baseUrl } = await tunnel.ensureLoopbackBridge()
  const answer = await fetch(`${baseUrl}/v1/chat`, {
    method: 'POST',
    body: long,
    headers: { [authHeaderName]: authToken },
  })
  expect(await answer.text()).toBe(`POST /v1/chat ${long}`)
  expect((await fetch(baseUrl)).status).toBe(403)
  expect(gpu.relayed.some((message) => message.includes('secret'))).toBe(false)

  // An invite is good once.
  await expect(connectTunnel(gpu.invite, device)).rejects.toMatchObject({
    _tag: 'RemoteTunnelTransportError',
    message: expect.stringContaining('invite may already be claimed'),
  })
  tunnel.close()
  tunnel.close()
  expect(onClose).toHaveBeenCalledTimes(1)
  await expect(tunnel.fetchImpl(tunnel.virtualOrigin)).rejects.toThrow('Cloud GPU E2EE tunnel is closed.')
})

test('keys change while answers go on, on both ways', async () => {
  const { gpu, tunnel } = await open({}, { rekeyBytes: 2000 })
  const ask = async (text: string) => {
    const response = await tunnel.fetchImpl(`${tunnel.virtualOrigin}/`, { method: 'POST', body: text })
    expect(await response.text()).toBe(`POST / ${text}`)
  }
  await Promise.all(Array.from({ length: 8 }, (_, index) => ask(`${index}`.repeat(900))))
  expect(await tunnel.attemptP2pDirectUdpUpgrade()).toMatchObject({ path: 'direct_udp' })
  const before = { relayed: gpu.relayed.length, epoch: gpu.host().epoch() }
  expect(before.epoch).toBeGreaterThan(0)
  await ask('x'.repeat(600_000)) // more than may be underway at once
  await Promise.all(Array.from({ length: 8 }, (_, index) => ask(`${index}`.repeat(900))))
  expect(Buffer.concat(gpu.relayed.slice(before.relayed)).length).toBeLessThan(60_000)
  expect(gpu.host().epoch()).toBeGreaterThan(before.epoch)
  expect(tunnel.getP2pStatus()).toMatchObject({ path: 'direct_udp' })
})

test('a change of keys outlives the direct way on which it was due', async () => {
  const { gpu, tunnel } = await open({}, { rekeyMs: 1000 })
  await tunnel.attemptP2pDirectUdpUpgrade()
  const before = gpu.host().epoch()
  gpu.cutUdp()
  await vi.waitFor(() => expect(gpu.host().epoch()).toBeGreaterThan(before))
  const ask = async () => (await tunnel.fetchImpl(tunnel.virtualOrigin)).text()
  // The loss may be noticed before anybody asks.
  await ask().catch((error) => expect(String(error)).toContain('direct_udp_lost'))
  expect(await ask()).toBe('GET / ')
})

test('an answer comes whole when the direct way is cut in the middle of it', async () => {
  const { promise: isCut, resolve: cut } = Promise.withResolvers<void>()
  const answer = async () => {
    const body = new ReadableStream({
      async start(controller) {
        controller.enqueue(Buffer.from('one '))
        await isCut
        controller.enqueue(Buffer.from('two '))
        controller.enqueue(Buffer.from('three'))
        controller.close()
      },
    })
    return new Response(body)
  }
  const { gpu, tunnel } = await open({ answer })
  await tunnel.attemptP2pDirectUdpUpgrade()
  const response = await tunnel.fetchImpl(tunnel.virtualOrigin)
  gpu.cutUdp()
  cut()
  expect(await response.text()).toBe('one two three')
  expect(tunnel.getP2pStatus()).toEqual({ path: 'relay' })
})

test('whoever asked learns that an answer broke off', async () => {
  const endless = () => new Response(new ReadableStream({ start: (body) => body.enqueue(Buffer.from('Half')) }))
  const { gpu, tunnel } = await open({ answer: endless })
  const ask = (id: string) => tunnel.fetchImpl(tunnel.virtualOrigin, { headers: { 'x-vx-request-id': id } })
  const [first, second] = [await ask('r1'), await ask('r2')]
  expect([tunnel.cancelByRequestId('r1'), tunnel.cancelByRequestId('r1')]).toEqual([true, false])
  await expect(first.text()).rejects.toThrow('stream_cancelled')
  const stop = new AbortController()
  const third = await tunnel.fetchImpl(new Request(tunnel.virtualOrigin, { signal: stop.signal }))
  stop.abort()
  await expect(third.text()).rejects.toThrow('stream_cancelled')
  await vi.waitFor(() => expect(gpu.host().cancelled).toEqual([1, 3]))
  gpu.close()
  await expect(second.text()).rejects.toThrow('Cloud GPU E2EE tunnel closed')
})

test('a line that has died ends the tunnel, however long an answer takes on one that lives', async () => {
  const { onClose, tunnel } = await open({ answer: () => new Promise(() => {}) }, { keepaliveMs: 50 })
  const answer = tunnel.fetchImpl(tunnel.virtualOrigin)
  await wait(500)
  expect(tunnel.isOpen()).toBe(true)
  const silence = vi.spyOn(WebSocket.prototype, 'send').mockImplementation(() => {}) // of the relay, which stays open
  onTestFinished(() => silence.mockRestore())
  await expect(answer).rejects.toThrow('Cloud GPU E2EE tunnel closed (keepalive_unanswered).')
  expect(onClose).toHaveBeenCalledTimes(1)
})

test.for<[string, Partial<TunnelPeerOptions>]>([
  ['Cloud GPU tunnel invite has expired.', { invite: { exp: 1 } }],
  ['PQC_REQUIRED_DOWNGRADE_REFUSED', { invite: { pq: ' ' } }],
  ['rejected Phase-1 claim', { invite: { h: '09'.padEnd(64, '0') } }],
  [
    'tdx attestation refused: missing quote',
    { invite: { att: 'tdx' }, telemetry: () => ({ attestationKind: 'none' }) },
  ],
])('refuses a connection: %s', async ([reason, options]) => {
  await expect(open(options)).rejects.toThrow(reason)
})
