/*
 * Carries requests between this computer and a host in sealed frames. Outgoing frames take the
 * direct UDP path when there is one and otherwise the relay; incoming ones from both pass the same
 * checks in `#receive` before they are acted on or handed to the requests. The key ring, shared by
 * both paths, is renewed by time or traffic, with the change itself proposed over the relay.
 * Losing the direct path only brings frames back to the relay, while losing the relay ends the
 * tunnel. All endings go through `#end`, which runs once.
 */
import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'
import { type CloudTunnelInvite, tunnelVirtualOrigin } from '#shared/net/cloud-invite.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { openPinnedBridge } from '../routing/pinned-bridge.ts'
import { evaluateCloudGpuAttestation } from './attestation.ts'
import { type DirectPath, findDirectPath } from './direct-path.ts'
import { frameNumber, frameTypes, readFrame, type TunnelFrame, type TunnelPath } from './frames.ts'
import { KeyRing } from './key-ring.ts'
import type { RelaySocket } from './relay-socket.ts'
import type { SessionKeys } from './session-keys.ts'
import {
  type CloudGpuTelemetry,
  type LoopbackBridge,
  type RemoteTunnelTransport,
  RemoteTunnelTransportError,
  type TunnelP2pStatus,
} from './transport.ts'
import { TunnelRequests } from './tunnel-requests.ts'
import { within } from './within.ts'

export interface TunnelLimits {
  readonly keepaliveMs: number
  /** The keys are replaced after so much time, or so many bytes. */
  readonly rekeyMs: number
  /**
   * Sent and received bytes count together, over both paths.
   */
  readonly rekeyBytes: number
}

export interface TunnelParts extends Pick<RemoteTunnelTransport, 'kexMode'> {
  readonly invite: CloudTunnelInvite
  readonly relay: RelaySocket
  readonly keys: SessionKeys
  readonly limits: TunnelLimits
  readonly requireHardwareAttestation?: boolean
  readonly onClose?: () => void
}

const usualSearchMs = 1500
/**
 * With the usual 900,000 ms between changes, half would be 450,000, so the check runs at this cap
 * of 30,000. Short limits are checked at half their length.
 */
const longestRekeyCheckMs = 30_000
/** A line that has died says nothing. Signs are counted, and not the time: that goes on while the computer sleeps. */
const unansweredSigns = 3
/** Only what is sent shows that the direct path is gone, and whoever waits for an answer sends nothing. */
const watchDirectEveryMs = 2000

/** This computer's end of a tunnel: frames over the relay or directly, under keys that change. */
export class EncryptedTunnel implements RemoteTunnelTransport {
  readonly relayOrigin: string
  readonly virtualOrigin: string
  readonly kexMode: RemoteTunnelTransport['kexMode']
  readonly #parts: TunnelParts
  readonly #ring: KeyRing
  readonly #requests: TunnelRequests
  readonly #timers: readonly NodeJS.Timeout[]
  /**
   * Resolves with the first telemetry that passes judgement, and rejects when the tunnel ends
   * before that.
   */
  readonly #told = Promise.withResolvers<void>()
  #telemetry: CloudGpuTelemetry | undefined
  #bridge: ReturnType<typeof openPinnedBridge> | undefined
  #direct: DirectPath | undefined
  /**
   * Set only while an offer waits for its answer. It also holds back key changes.
   */
  #answerOffer: ((answer: JsonRecord) => void) | undefined
  #bytesSinceRekey = 0
  #rekeyedAtMs = Date.now()
  /**
   * The first reason for ending. Being set is what the other methods take for closed.
   */
  #closedBy: string | undefined
  /** Signs of life since something came from the other end. */
  #signs = 0

  constructor(parts: TunnelParts) {
    const { invite, keys, kexMode, limits, relay } = parts
    this.#parts = parts
    this.kexMode = kexMode
    this.relayOrigin = invite.r
    this.virtualOrigin = tunnelVirtualOrigin(invite.s)
    this.#ring = new KeyRing(keys, invite.s)
    this.#requests = new TunnelRequests(
      (frame) => this.#send(frame),
      (streamId) => this.#tellCancelled(streamId),
    )
    this.#told.promise.catch(() => {}) // nobody may be waiting
    this.#timers = [
      this.#every(limits.keepaliveMs, 'keepalive_send_failed', () => this.#sendSign()),
      this.#every(watchDirectEveryMs, 'keepalive_send_failed', () => {
        if (this.#direct && this.#requests.areOpen) this.#send(ping())
      }),
      this.#every(Math.min(limits.rekeyMs / 2, longestRekeyCheckMs), 'rekey_timer_failed', () => this.#rekeyIfDue()),
    ]
    relay.onEnd((reason) => this.#end(reason))
    // Listening starts after the ring and the requests exist, because `#receive` uses both.
    relay.listen((message) => this.#receive(message, 'relay'))
  }

  /** Waits until the host has told of itself. One that says nothing is what the invite says of it. Fails for one that lies. */
  async introduced(limitMs: number): Promise<void> {
    try {
      await within(limitMs, this.#told.promise, 'initialTelemetryTimeout')
    } catch (error) {
      // Two things lead here. If the tunnel has ended, its error goes on to the caller. If only
      // the time ran out, an empty record is judged, and when that judgement throws, so does this
      // method.
      if (this.#closedBy) throw error
      this.#telemetry = this.#judge({})
    }
  }

  /**
   * Being async, it reports a closed tunnel as a rejected promise, as callers of `fetch` expect.
   * As an arrow function it can be passed on without its object.
   */
  readonly fetchImpl: typeof fetch = async (input, init) => {
    this.#assertOpen()
    return this.#requests.fetch(input, init)
  }

  isOpen(): boolean {
    // The relay must be open even while frames travel directly: key changes, offers and the
    // fallback notice depend on it.
    return !this.#closedBy && this.#parts.relay.isOpen
  }

  getTelemetry(): CloudGpuTelemetry {
    return this.#telemetry ?? this.#judge({})
  }

  getP2pStatus(): TunnelP2pStatus {
    return this.#direct ? { path: 'direct_udp', rttMs: this.#direct.rttMs } : { path: 'relay' }
  }

  cancelByRequestId(requestId: string): boolean {
    return this.#requests.cancelByRequestId(requestId)
  }

  async attemptP2pDirectUdpUpgrade({ timeoutMs = usualSearchMs } = {}): Promise<TunnelP2pStatus> {
    if (this.#closedBy) return this.getP2pStatus()
    // The old path is given up before the search starts, so frames use the relay until a new one
    // is found.
    this.#leaveDirectPath('replaced')
    // Keeps the limit between 150 and 5000 ms: 50 becomes 150, and 9000 becomes 5000. It applies
    // to each step of the search, so the whole may take longer.
    const limitMs = Math.min(Math.max(timeoutMs, 150), 5000)
    try {
      const found = await findDirectPath({
        sessionId: this.#parts.invite.s,
        keys: () => this.#ring.keys,
        limitMs,
        offer: (offer) => this.#offer(offer, limitMs),
        onFrame: (frame) => this.#receive(frame, 'direct'),
        onLost: (reason) => this.#leaveDirectPath(reason),
      })
      // During the search the tunnel may have closed, or another call may have found a path first.
      // The path found here would then keep a socket and a timer that nobody closes.
      if (this.#closedBy || this.#direct) found.close()
      else this.#direct = found
    } catch (error) {
      // A failed search is no error for the caller, who reads from the returned status that the
      // relay is still in use.
      logNonFatalError('RemoteTunnelTransport', error, 'directUdp')
    }
    return this.getP2pStatus()
  }

  async ensureLoopbackBridge(): Promise<LoopbackBridge> {
    this.#assertOpen()
    // The promise is stored, not the bridge, so calls that come while it is still opening share
    // one bridge.
    this.#bridge ??= openPinnedBridge(this.virtualOrigin, async (input, init) => {
      try {
        return await this.fetchImpl(input, init)
      } catch (error) {
        const refusal = { ok: false, code: 'tunnel_bridge_error', error: messageOf(error) }
        // Whoever uses the bridge speaks HTTP and can't catch an exception, so a failure becomes a
        // 502 with a readable body.
        return Response.json(refusal, { status: 502 })
      }
    })
    return this.#bridge
  }

  close(): void {
    this.#end('client_disconnect')
  }

  #assertOpen(): void {
    if (this.#closedBy) throw new RemoteTunnelTransportError({ message: 'Cloud GPU E2EE tunnel is closed.' })
  }

  #every(intervalMs: number, failure: string, work: () => void): NodeJS.Timeout {
    const timer = setInterval(() => {
      try {
        work()
      } catch (error) {
        // Work that throws in a timer ends the tunnel, unlike in `#tryTo`, which only logs.
        logNonFatalError('RemoteTunnelTransport', error, failure)
        this.#end(failure)
      }
    }, intervalMs)
    // The timers alone don't keep the process running.
    return timer.unref()
  }

  #sendSign(): void {
    this.#signs++
    // Counted before it is compared: signs 1, 2 and 3 send a ping, and the fourth ends the tunnel.
    // With 15 seconds between them, that is about a minute of silence.
    if (this.#signs > unansweredSigns) this.#end('keepalive_unanswered')
    else this.#send(ping())
  }

  /** Takes the direct path while there is one, and while the host surely has the keys. */
  #send(frame: TunnelFrame): void {
    // The check for a key change follows the frame, so that its bytes are already counted.
    // `#changeKeys` answers through `#sendOnce` instead, which keeps a new change from starting in
    // the middle of one.
    this.#sendOnce(frame)
    this.#rekeyIfDue()
  }

  #sendOnce(frame: TunnelFrame): void {
    if (this.#direct && !this.#ring.isChanging) {
      const wire = this.#ring.seal('direct', frame)
      if (this.#direct.send(wire, frame.streamId)) {
        this.#bytesSinceRekey += wire.length
        return
      }
      // Leaving sends the fallback notice first. The same frame is then sealed anew for the relay
      // and follows it.
      this.#leaveDirectPath('utp_send_failed')
    }
    this.#sendOverRelay(frame)
  }

  #sendOverRelay(frame: TunnelFrame): void {
    this.#assertOpen()
    const wire = this.#ring.seal('relay', frame)
    this.#parts.relay.send(Uint8Array.from(wire))
    // Reached only when sealing and sending didn't throw.
    this.#bytesSinceRekey += wire.length
  }

  /** On both ways, for the request may have gone either. */
  #tellCancelled(streamId: number): void {
    const frame = { streamId, type: frameTypes.streamCancel, payload: Buffer.alloc(0) }
    if (this.#closedBy) return
    try {
      if (!this.#ring.isChanging) this.#direct?.send(this.#ring.seal('direct', frame), 0)
      this.#sendOverRelay(frame)
    } catch (error) {
      // Cancelling is a courtesy to the host, so a failure here is logged and doesn't reach
      // whoever cancelled.
      logNonFatalError('RemoteTunnelTransport', error, 'cancel')
    }
  }

  #receive(wire: Buffer, path: TunnelPath) {
    if (this.#closedBy) return
    const number = frameNumber(wire, path)
    if (number === undefined) return this.#refuse('protocol_error', path)
    // Numbers must rise on each path. If 7 came last, 8 is opened, while 7 or less ends the tunnel
    // on the relay and is merely dropped on the direct path.
    if (number <= this.#ring.lastReceived(path)) {
      if (path === 'relay') this.#end('replay_seq_error')
      return
    }
    const opened = this.#ring.open(path, number, wire)
    if (!opened) return this.#refuse('aead_auth_failed', path)
    // Reset only after the frame was opened with the keys, so that bytes from a stranger don't
    // pass for a sign of life.
    this.#signs = 0
    const frame = readFrame(opened)
    if (!frame) return this.#refuse('bad_frame_length', path)
    this.#take(frame, path)
    // `#changeKeys` has just set the count to zero, and the frame that carried the change isn't
    // added to it.
    if (frame.type === frameTypes.rekey || frame.type === frameTypes.rekeyAck) return
    this.#bytesSinceRekey += wire.length
    // A failure is only logged here; the timer asks again later.
    this.#tryTo('rekey', () => this.#rekeyIfDue())
  }

  /** Over UDP anybody can send something, which takes the place of a frame. The host sends that again over the relay. */
  #refuse(reason: string, path: TunnelPath): void {
    if (path === 'relay') this.#end(reason)
    else this.#leaveDirectPath(reason)
  }

  #take(frame: TunnelFrame, path: TunnelPath) {
    const { payload, type } = frame
    if (type === frameTypes.rekey || type === frameTypes.rekeyAck) return this.#changeKeys(frame, path)
    if (type === frameTypes.ping) {
      return this.#tryTo('pong', () => this.#send({ streamId: 0, type: frameTypes.pong, payload }))
    }
    if (type === frameTypes.telemetry) return this.#hear(payload)
    // An answer that nobody waits for is dropped. One that can't be read becomes an empty record,
    // which the search refuses because its `ok` isn't true.
    if (type === frameTypes.p2pAnswer) this.#answerOffer?.(parseRecord(textIn(payload)) ?? {})
    else this.#requests.receive(frame)
  }

  #hear(payload: Uint8Array): void {
    try {
      const record = parseRecord(textIn(payload))
      if (!record) throw new Error("The Cloud GPU's telemetry can't be read.")
      this.#telemetry = this.#judge(record)
      this.#told.resolve()
    } catch (error) {
      // Telemetry that can't be read or doesn't pass judgement ends the tunnel. The error goes
      // along as the cause, so `introduced` fails with it and not with a general one.
      this.#end(messageOf(error), error)
    }
  }

  #judge(told: JsonRecord): CloudGpuTelemetry {
    return evaluateCloudGpuAttestation(told, this.#parts.invite, this.#parts.requireHardwareAttestation)
  }

  #changeKeys({ payload, type }: TunnelFrame, path: TunnelPath) {
    const isAnswer = type === frameTypes.rekeyAck
    // The payload is the epoch alone, as four bytes with the highest first.
    if (payload.length !== 4) return this.#end(isAnswer ? 'invalid_rekey_ack_frame' : 'invalid_rekey_frame')
    const epoch = Buffer.from(payload).readUInt32BE()
    try {
      // An acknowledgement settles a change that this end proposed. Otherwise the host proposed
      // one, and the ring gets a callback that sends the same epoch back.
      const isRight = isAnswer
        ? this.#ring.settle(epoch, path)
        : this.#ring.follow(epoch, path, () =>
            this.#sendOnce({ streamId: 0, type: frameTypes.rekeyAck, payload: Buffer.from(payload) }),
          )
      if (!isRight) return this.#end(isAnswer ? 'rekey_ack_epoch_mismatch' : 'rekey_epoch_mismatch')
    } catch (error) {
      return this.#end('rekey_ack_send_failed', error)
    }
    this.#bytesSinceRekey = 0
    this.#rekeyedAtMs = Date.now()
  }

  #rekeyIfDue(): void {
    const { rekeyBytes, rekeyMs } = this.#parts.limits
    // Either limit is enough. At the usual ones, a quiet tunnel changes its keys after 15 minutes,
    // and a busy one after 2 ** 30 bytes.
    const isDue = this.#bytesSinceRekey >= rekeyBytes || Date.now() - this.#rekeyedAtMs >= rekeyMs
    // With an offer on its way, both ends are about to prove themselves with the keys that they have now.
    if (this.#closedBy || this.#answerOffer || !isDue || !this.#ring.canRekey) return
    // The change overtakes what is still underway directly, which nobody could read then.
    const direct = this.#direct
    // Nothing is lost by waiting: the change stays due, and the next frame or timer asks again.
    if (direct && (direct.unacknowledgedStreams().size > 0 || this.#ring.expectsLate('direct'))) return
    this.#ring.propose((epoch) => {
      const payload = Buffer.alloc(4)
      payload.writeUInt32BE(epoch)
      // A change that got lost with the direct path would leave a tunnel that the host can't read any more.
      this.#sendOverRelay({ streamId: 0, type: frameTypes.rekey, payload })
    })
    // Both counts restart with the proposal, and once more in `#changeKeys` when the
    // acknowledgement has settled it.
    this.#bytesSinceRekey = 0
    this.#rekeyedAtMs = Date.now()
  }

  async #offer(offer: JsonRecord, limitMs: number): Promise<JsonRecord> {
    const { promise, resolve } = Promise.withResolvers<JsonRecord>()
    // Set before the offer is sent, so that even a very quick answer finds somebody waiting.
    this.#answerOffer = resolve
    try {
      this.#sendOverRelay({ streamId: 0, type: frameTypes.p2pOffer, payload: jsonIn(offer) })
      return await within(limitMs, promise, 'p2p_answer_timeout')
    } finally {
      // Cleared after a timeout too. A late answer is then ignored, and key changes are possible
      // again.
      this.#answerOffer = undefined
    }
  }

  /**
   * The host learns what arrived last, and sends the rest of its answers over the relay. A request that may not have
   * arrived whole fails, so that whoever made it tries again.
   */
  #leaveDirectPath(reason: string): void {
    const direct = this.#direct
    if (!direct) return
    // Cleared before anything else happens, so that a second report of the loss returns at once
    // and the cancellations below don't use the dead path.
    this.#direct = undefined
    direct.close()
    if (!this.isOpen()) return
    const about = { reason, lastUdpRxSeq: Number(this.#ring.lastReceived('direct')) }
    this.#tryTo('fallback', () => {
      this.#sendOverRelay({ streamId: 0, type: frameTypes.p2pFallback, payload: jsonIn(about) })
    })
    // The path can still tell this after `close`, which ends its timer and its socket but leaves
    // the record of unacknowledged streams.
    for (const streamId of direct.unacknowledgedStreams()) this.#requests.cancel(streamId, 'direct_udp_lost')
  }

  #tryTo(what: string, work: () => void): void {
    try {
      work()
    } catch (error) {
      logNonFatalError('RemoteTunnelTransport', error, what)
    }
  }

  #end(reason: string, cause?: unknown): void {
    if (this.#closedBy) return
    // Set before the cleanup, because closing the parts may call back into this tunnel. A second
    // `#end` then returns at once, and no cancellation is sent with keys that are wiped.
    this.#closedBy = reason
    const { onClose, relay } = this.#parts
    const error = new RemoteTunnelTransportError({ message: `Cloud GPU E2EE tunnel closed (${reason}).`, cause })
    for (const timer of this.#timers) clearInterval(timer)
    this.#direct?.close()
    this.#direct = undefined
    // Releases a search that waits for the host: the answer isn't ok, so the search fails now and
    // not at its time limit.
    this.#answerOffer?.({ ok: false, reason })
    this.#ring.wipe()
    this.#told.reject(cause ?? error)
    this.#requests.failAll(error)
    this.#bridge?.then(
      (bridge) => bridge.close(),
      () => {}, // it never opened
    )
    // The relay goes after the requests have failed with the tunnel's own error, and the owner is
    // told last.
    relay.close()
    onClose?.()
  }
}

function ping(): TunnelFrame {
  const payload = Buffer.alloc(8)
  // The time fills the eight bytes. The receiving code here treats the payload of a ping as opaque
  // and returns it unchanged in the pong.
  payload.writeBigUInt64BE(BigInt(Date.now()))
  return { streamId: 0, type: frameTypes.ping, payload }
}

const textIn = (payload: Uint8Array) => Buffer.from(payload).toString()
const jsonIn = (record: JsonRecord) => Buffer.from(JSON.stringify(record))
