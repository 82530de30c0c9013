/*
 * Plays the relay, a WebSocket server, and the GPU host behind it in one process. The first
 * message of the one admitted connection is a claim: `accept` checks it and derives the keys, then
 * `serve` decrypts frames, gathers them into requests for `answer` and sends the responses back in
 * parts. Frames can move to a direct UDP path after `meet` and return to the relay after
 * `fallBack`. Keys are named from the device's side, so the host encrypts with `receive` and
 * decrypts with `send`.
 */
import {
  createHash,
  createHmac,
  createPublicKey,
  decapsulate,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import {
  decryptTunnelFrame,
  encryptTunnelFrame,
  frameNumber,
  frameTypes,
  readFrame,
  type TunnelFrame,
  type TunnelPath,
} from '../../main/exec/tunnel/frames.ts'
import { deriveRekeyKeys, type SessionKeys, tunnelLabels } from '../../main/exec/tunnel/session-keys.ts'
import { UtpConnection } from '../../main/exec/tunnel/utp-connection.ts'
import { CLOUD_INVITE_PREFIX, type CloudTunnelInvite } from '../../shared/net/cloud-invite.ts'

/**
 * A rented GPU and the relay that leads to it:
 *
 *     const gpu = await startTunnelPeer({ answer: async (request) => fetch(model.url, request) })
 *     await connectTunnel(gpu.invite, { devicePubkeyHex })
 */
export interface TunnelPeerOptions {
  readonly answer: (request: Request) => Response | Promise<Response>
  /** What the host tells of itself, once it knows the invite. */
  readonly telemetry?: (invite: CloudTunnelInvite) => object
  /** Other words in the invite. */
  readonly invite?: Partial<CloudTunnelInvite>
}

const label = (text: string) => Buffer.from(text)
const mode = 'hybrid_x25519_mlkem768_v2'
const partBytes = 16_384

export async function startTunnelPeer({ answer, invite: words, telemetry }: TunnelPeerOptions) {
  const [staticKey, kemKey] = [generateKeyPairSync('x25519'), generateKeyPairSync('ml-kem-768')]
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(relay, 'listening')
  const hostKey = staticKey.publicKey.export({ format: 'raw-public' })
  // `words` come last and win. The session id and secret are later read from this finished invite,
  // but the host goes on using its real `hostKey`, even if `h` says something else.
  const invite: CloudTunnelInvite = {
    v: 1,
    r: `http://127.0.0.1:${(relay.address() as AddressInfo).port}`,
    s: randomBytes(16).toString('hex'),
    h: hostKey.toString('hex'),
    k: randomBytes(32).toString('hex'),
    exp: Date.now() + 60_000,
    pq: kemKey.publicKey.export({ format: 'raw-public' }).toString('base64url'),
    ...words,
  }
  // The bytes of the hex text itself, not of what it encodes: 16 random bytes give 32 here.
  const sessionId = Buffer.from(invite.s)
  const relayed: Buffer[] = []
  const udp = createSocket('udp4')
  udp.bind(0, '127.0.0.1')
  await once(udp, 'listening')
  let isClaimed = false
  let isCut = false
  let host: ReturnType<typeof serve> | undefined

  relay.on('connection', (socket, { url }) => {
    const isKnown = url === `/v1/tunnel/client?sid=${invite.s}`
    if (!isKnown || isClaimed) return socket.close(4403)
    // Set on connecting, before the claim is checked, so a failed claim uses up the invite as
    // well.
    isClaimed = true
    socket.on('message', (data: Buffer) => void relayed.push(data))
    socket.once('message', (claim: Buffer) => {
      const keys = accept(claim)
      if (!keys) return socket.send(Buffer.of(0x12))
      // The confirmation is keyed with a derived key and covers the device's key, so it shows that
      // the host reached the same keys for this very device.
      const about = Buffer.concat([label(tunnelLabels.confirm[mode]), sessionId, hostKey, claim.subarray(1, 33)])
      socket.send(Buffer.concat([Buffer.of(0x11), createHmac('sha256', keys.receive).update(about).digest()]))
      // Comes after the confirmation, so that telemetry can't overtake it. `serve` adds its own
      // message listener while the claim is still being delivered; Node doesn't call listeners
      // added during an event, so the claim isn't read as a frame.
      host = serve(socket, keys)
    })
  })

  /** The keys, named as the other end names them; nothing for a claim without the invite's secret. */
  function accept(claim: Buffer): SessionKeys | undefined {
    const secret = Buffer.from(invite.k, 'hex')
    // The claim is one type byte, two keys of 32 bytes, 1,088 bytes of ciphertext and a MAC of 32
    // bytes: 1 + 32 + 32 + 1,088 + 32 = 1,185.
    const [device, ephemeral, ciphertext] = [claim.subarray(1, 33), claim.subarray(33, 65), claim.subarray(65, 1153)]
    const parties = Buffer.concat([sessionId, hostKey, device, ephemeral])
    const digest = createHash('sha256').update(ciphertext).digest()
    const mac = createHmac('sha256', secret).update(Buffer.concat([label(tunnelLabels.claim[mode]), parties, digest]))
    // Checked before any key is derived. `equals` is false for differing lengths, so a claim that
    // was cut short fails here too.
    if (claim[0] !== 0x13 || !mac.digest().equals(claim.subarray(1153))) return undefined
    const publicKey = createPublicKey({ key: ephemeral, format: 'raw-public', asymmetricKeyType: 'x25519' })
    const shared = diffieHellman({ privateKey: staticKey.privateKey, publicKey })
    // Both secrets go into the keys, in this order; an end that gets either one wrong derives
    // other keys.
    const material = Buffer.concat([shared, decapsulate(kemKey.privateKey, ciphertext)])
    const info = Buffer.concat([label(tunnelLabels.keys[mode]), parties])
    const bytes = Buffer.from(hkdfSync('sha256', material, secret, info, 64))
    return { send: bytes.subarray(0, 32), receive: bytes.subarray(32) }
  }

  function serve(socket: WebSocket, first: SessionKeys) {
    let keys = first
    let epoch = 0
    // Each path counts for itself, and the first frame has number 1. A rekey doesn't start the
    // count again.
    const numbers = { relay: 0n, direct: 0n }
    const requests = new Map<number, { head: TunnelFrame; body: Uint8Array[] }>()
    const cancelled: number[] = []
    /** Kept until the tunnel ends, for what doesn't arrive. */
    const sentDirectly: { number: bigint; frame: TunnelFrame }[] = []
    let direct: UtpConnection | undefined
    // Looks up `direct` on each tick, so it follows a connection that is replaced or dropped.
    // Without the clearing below, the timer would keep the process alive.
    const ticking = setInterval(() => direct?.tick(), 25)
    socket.once('close', () => clearInterval(ticking))

    // The path is chosen anew for each frame, so a response may begin on the relay and go on
    // directly.
    function send(frame: TunnelFrame, path: TunnelPath = direct?.isConnected ? 'direct' : 'relay') {
      const number = ++numbers[path]
      const wire = encryptTunnelFrame(keys.receive, path, number, frame)
      if (path === 'relay') return socket.send(wire)
      // Keeps the frame rather than its encrypted form, because sending it again takes the other
      // path, a new number and the current keys.
      sentDirectly.push({ number, frame })
      direct?.sendFrame(wire, frame.streamId)
    }
    const tell = (type: number, content: object) =>
      send({ streamId: 0, type, payload: Buffer.from(JSON.stringify(content)) }, 'relay')

    function receive(wire: Buffer, path: TunnelPath) {
      const opened = frameNumber(wire, path) && decryptTunnelFrame(keys.send, path, wire)
      const frame = opened && readFrame(opened)
      if (!frame) throw new Error(`The host can't read what came over the ${path} path.`)
      const { payload, streamId, type } = frame
      const request = requests.get(streamId)
      if (type === frameTypes.requestHead) requests.set(streamId, { head: frame, body: [] })
      if (type === frameTypes.requestBody) request?.body.push(payload)
      // A request without a body can end with its head, so the last flag counts there too,
      // provided the head's type number isn't above the body's.
      if (type <= frameTypes.requestBody && frame.isLast) void reply(streamId)
      if (type === frameTypes.streamCancel) cancelled.push(streamId)
      if (type === frameTypes.ping) send({ ...frame, type: frameTypes.pong })
      if (type === frameTypes.p2pOffer) meet(JSON.parse(String(payload)).nonceHex)
      if (type === frameTypes.p2pFallback) fallBack(JSON.parse(String(payload)).lastUdpRxSeq)
      if (type === frameTypes.rekey) {
        // The acknowledgement has to leave before the keys change: the other end can read it only
        // with the old ones. It takes the path on which the rekey came.
        send({ ...frame, type: frameTypes.rekeyAck }, path)
        keys = deriveRekeyKeys(keys, invite.s, ++epoch)
      }
    }

    async function reply(streamId: number) {
      const { body, head } = requests.get(streamId)!
      const { headers, method, path } = JSON.parse(String(head.payload))
      // `Request` throws if a GET has a body, even an empty one.
      const content = method === 'GET' ? undefined : Buffer.concat(body)
      const response = await answer(new Request(`http://gpu${path}`, { method, headers, body: content }))
      const told = { status: response.status, headers: Object.fromEntries(response.headers) }
      send({ streamId, type: frameTypes.responseHead, payload: Buffer.from(JSON.stringify(told)) })
      for await (const chunk of response.body ?? []) {
        // A chunk of 40,000 bytes goes out as 16,384, 16,384 and 7,232.
        for (let start = 0; start < chunk.length; start += partBytes) {
          send({ streamId, type: frameTypes.responseBody, payload: chunk.subarray(start, start + partBytes) })
        }
      }
      // The loop can't tell which chunk is the last, so an empty frame ends the stream, also for a
      // response without a body.
      send({ streamId, type: frameTypes.responseBody, isLast: true, payload: Buffer.alloc(0) })
    }

    function meet(nonce: string) {
      const ours = randomBytes(16).toString('hex')
      const about = tunnelLabels.probe + invite.s + nonce + ours
      const probe = (key: Buffer) => Buffer.concat([label('P2P1'), createHmac('sha256', key).update(about).digest()])
      // Both probes cover the same two nonces but use different keys, so a probe sent back
      // unchanged doesn't pass for an answer.
      const [expected, known] = [probe(keys.send), probe(keys.receive)]
      // A new offer replaces the listener of the one before, whose nonces no longer count.
      udp.removeAllListeners('message').on('message', (packet, { address, port }) => {
        if (isCut) return
        if (packet.equals(expected)) return udp.send(known, port, address)
        // The first packet that isn't the probe opens the connection, and replies go to the
        // address it came from.
        direct ??= new UtpConnection({
          sendPacket: (bytes) => isCut || udp.send(bytes, port, address),
          onFrame: (frame) => receive(frame, 'direct'),
        })
        direct.receivePacket(packet)
      })
      tell(frameTypes.p2pAnswer, { ok: true, ip: '127.0.0.1', port: udp.address().port, nonceHex: ours })
    }

    function fallBack(lastReceived: number) {
      // Has to come first: with no direct connection, `send` falls to the relay. If frames 1 to 5
      // were sent directly and 3 was the last received, 4 and 5 go again. `splice` empties the
      // list, so a second fallback doesn't repeat them.
      direct = undefined
      for (const { frame, number } of sentDirectly.splice(0)) if (number > lastReceived) send(frame)
    }

    socket.on('message', (data: Buffer) => receive(data, 'relay'))
    if (telemetry) tell(frameTypes.telemetry, telemetry(invite))
    return { send, cancelled, epoch: () => epoch }
  }

  return {
    invite: CLOUD_INVITE_PREFIX + Buffer.from(JSON.stringify(invite)).toString('base64url'),
    /** All that the relay has seen of this computer. */
    relayed: relayed as readonly Buffer[],
    // Undefined until a claim has been accepted, whatever the type says.
    host: () => host!,
    cutUdp() {
      // Drops packets in both directions without closing the socket, as a dead network would; the
      // relay goes on.
      isCut = true
    },
    /** Also when the host is gone already. */
    close() {
      isCut = true
      udp.removeAllListeners('message')
      udp.unref()
      // Closing a WebSocket server leaves its connected clients open. Ending them here also stops
      // the timer in `serve`.
      for (const socket of relay.clients) socket.terminate()
      relay.close()
    },
  }
}
