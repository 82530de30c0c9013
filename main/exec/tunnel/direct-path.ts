import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { createSocket, type Socket } from 'node:dgram'
import { once } from 'node:events'
import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type SessionKeys, tunnelLabels } from './session-keys.ts'
import { UtpConnection } from './utp-connection.ts'
import { within } from './within.ts'

/** A way to the host without the relay, for frames that only the two ends can read. */
export interface DirectPath {
  readonly rttMs: number
  /** False when the way can't carry it. */
  send(frame: Buffer, streamId: number): boolean
  unacknowledgedStreams(): ReadonlySet<number>
  close(): void
}

export interface DirectPathSearch {
  readonly sessionId: string
  /** Asked once the host has answered: then both ends have the same. */
  readonly keys: () => SessionKeys
  /** For each step. */
  readonly limitMs: number
  /** Sends the host an offer over the relay, and gives its answer. */
  readonly offer: (offer: JsonRecord) => Promise<JsonRecord>
  readonly onFrame: (frame: Buffer) => void
  /** Comes once, and only after the way was found. */
  readonly onLost: (reason: string) => void
}

const probeEveryMs = 80
const tickEveryMs = 25
/** The other side is gone, or packets no longer get through. */
const longestSilenceMs = 3000
const probeMagic = Buffer.from('P2P1')
/** Only right when the host is on this computer. Any other answers where the probes come from. */
const offeredAddress = '127.0.0.1'

interface Address {
  readonly ip: string
  readonly port: number
}

/** Looks for the host over UDP. Fails with the reason when there is no way. */
export async function findDirectPath(search: DirectPathSearch): Promise<DirectPath> {
  const socket = createSocket('udp4')
  try {
    socket.bind(0)
    await once(socket, 'listening')
    // A packet that can't be delivered is one that isn't answered.
    socket.on('error', (error) => logNonFatalError('RemoteTunnelTransport', error, 'udpSocket'))
    const nonce = randomBytes(16).toString('hex')
    const answer = await search.offer({ ip: offeredAddress, port: socket.address().port, nonceHex: nonce })
    const [ip, port, hostNonce = ''] = [textOf(answer.ip), numberOf(answer.port), textOf(answer.nonceHex)]
    if (answer.ok !== true || !ip || !port || !/^[0-9a-f]{32}$/i.test(hostNonce)) throw new Error('host_declined_p2p')
    const host = { ip, port: Math.floor(port) }
    const about = Buffer.from(tunnelLabels.probe + search.sessionId + nonce + hostNonce.toLowerCase())
    const rttMs = await probe(socket, host, about, search)
    return await connect(socket, host, rttMs, search)
  } catch (error) {
    socket.close()
    throw error
  }
}

/** Both sides prove that they hold the tunnel's keys. Gives the time that it took. */
async function probe(socket: Socket, host: Address, about: Buffer, { keys, limitMs }: DirectPathSearch) {
  const { receive, send: sendKey } = keys()
  const tagOf = (key: Buffer) => createHmac('sha256', key).update(about).digest()
  const expected = Buffer.concat([probeMagic, tagOf(receive)])
  const ours = Buffer.concat([probeMagic, tagOf(sendKey)])
  const startedAt = performance.now()
  const reached = Promise.withResolvers<void>()
  const hear = (packet: Buffer) => {
    if (packet.length === expected.length && timingSafeEqual(packet, expected)) reached.resolve()
  }
  socket.on('message', hear)
  send(socket, ours, host)
  const timer = setInterval(() => send(socket, ours, host), probeEveryMs)
  try {
    await within(limitMs, reached.promise, 'udp_unreachable_fallback_relay')
    return performance.now() - startedAt
  } finally {
    clearInterval(timer)
    socket.off('message', hear)
  }
}

async function connect(socket: Socket, host: Address, rttMs: number, search: DirectPathSearch): Promise<DirectPath> {
  const connected = Promise.withResolvers<void>()
  let isFound = false
  const lose = (reason: string) => {
    if (isFound) search.onLost(reason)
  }
  const utp = new UtpConnection({
    sendPacket: (packet) => send(socket, packet, host),
    onFrame: search.onFrame,
    onConnected: connected.resolve,
    onBroken: () => lose('utp_broken'),
  })
  socket.on('message', (packet) => utp.receivePacket(packet))
  socket.on('error', () => lose('udp_socket_error'))
  const timer = setInterval(() => {
    utp.tick()
    if (utp.silentForMs() >= longestSilenceMs) lose('udp_path_lost')
  }, tickEveryMs)
  try {
    utp.connect()
    await within(search.limitMs, connected.promise, 'utp_handshake_timeout_fallback_relay')
  } catch (error) {
    clearInterval(timer)
    throw error
  }
  isFound = true
  return {
    rttMs,
    send: (frame, streamId) => utp.sendFrame(frame, streamId),
    unacknowledgedStreams: () => utp.unacknowledgedStreams(),
    close() {
      isFound = false
      clearInterval(timer)
      socket.removeAllListeners('message')
      socket.close()
    },
  }
}

function send(socket: Socket, packet: Buffer, { ip, port }: Address): void {
  try {
    socket.send(packet, port, ip, (error) => {
      if (error) logNonFatalError('RemoteTunnelTransport', error, 'udpSend')
    })
  } catch (error) {
    logNonFatalError('RemoteTunnelTransport', error, 'udpSend') // an impossible address, or closed meanwhile
  }
}
