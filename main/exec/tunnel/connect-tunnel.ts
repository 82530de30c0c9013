/*
 * Turns an invite text into an open tunnel. The invite is parsed and becomes a claim, which goes
 * to the host over a fresh relay socket; the host's reply turns the claim into session keys, and
 * an `EncryptedTunnel` is built on these. The tunnel is handed out only after its introduction has
 * passed. On any failure after the socket was made, the socket is closed again, and callers get
 * either their own abort reason or a transport error.
 */
import type { CloudTunnelInvite } from '#shared/net/cloud-invite.ts'
import { base64UrlDecode } from '#shared/text/base64.ts'
import { asError } from '../../base/as-error.ts'
import { EncryptedTunnel, type TunnelLimits } from './encrypted-tunnel.ts'
import { parseCloudTunnelInvite } from './invite.ts'
import { RelaySocket } from './relay-socket.ts'
import { buildClaimFrame, type Claim, claimReplies, type SessionKeys } from './session-keys.ts'
import { type RemoteTunnelTransport, RemoteTunnelTransportError, type TunnelConnectOptions } from './transport.ts'
import { within } from './within.ts'

const handshakeMs = 10_000
const introductionMs = 3000
const postQuantumKeyBytes = 1184
const claimAcceptedBytes = 33
const usualLimits: TunnelLimits = { keepaliveMs: 15_000, rekeyMs: 900_000, rekeyBytes: 2 ** 30 }

/**
 * Takes the host that an invite leads to. Invite and host prove themselves to each other; the relay between them can only
 * carry or refuse.
 */
export async function connectTunnel(
  text: string,
  options: TunnelConnectOptions,
  limits: Partial<TunnelLimits> = {},
): Promise<RemoteTunnelTransport> {
  try {
    return await openTunnel(text, options, { ...usualLimits, ...limits })
  } catch (error) {
    // An abort closes the relay, which shows up as some connection failure. Checking the signal
    // first gives callers their own reason and not that consequence.
    options.signal?.throwIfAborted()
    throw asError(RemoteTunnelTransportError, error)
  }
}

async function openTunnel(
  text: string,
  { devicePubkeyHex, onClose, requireHardwareAttestation, requirePqc = true, signal }: TunnelConnectOptions,
  limits: TunnelLimits,
): Promise<RemoteTunnelTransport> {
  const invite = parseCloudTunnelInvite(text)
  // `exp` is compared in milliseconds, and an invite that expires at this very moment is already
  // refused.
  if (invite.exp <= Date.now()) throw new Error('Cloud GPU tunnel invite has expired.')
  const claim = buildClaimFrame({
    claimSecret: Buffer.from(invite.k, 'hex'),
    sessionId: Buffer.from(invite.s),
    hostKey: Buffer.from(invite.h, 'hex'),
    deviceId: Buffer.from(devicePubkeyHex, 'hex'),
    postQuantumKey: readPostQuantumKey(invite, requirePqc || invite.pqRequired === true),
  })
  // A listener added to a signal that was already aborted is never called, so an earlier abort has
  // to be caught here, before a socket is opened.
  signal?.throwIfAborted()
  // Only the leading `http` is replaced, so `https` becomes `wss` and stays encrypted.
  const relay = new RelaySocket(`${invite.r.replace(/^http/, 'ws')}/v1/tunnel/client?sid=${invite.s}`)
  const hangUp = () => relay.close()
  signal?.addEventListener('abort', hangUp, { once: true })
  let tunnel: EncryptedTunnel | undefined
  try {
    const keys = await shakeHands(relay, claim, invite)
    tunnel = new EncryptedTunnel({
      invite,
      relay,
      keys,
      kexMode: claim.kexMode,
      onClose,
      requireHardwareAttestation,
      limits,
    })
    await tunnel.introduced(introductionMs)
    return tunnel
  } catch (error) {
    // After a failed handshake there is no tunnel yet, so the relay also has to be closed
    // directly.
    tunnel?.close()
    relay.close()
    throw error
  } finally {
    claim.wipe()
    // From here on the signal has no hold on the tunnel: a later abort leaves it open, and whoever
    // received it must call `close`.
    signal?.removeEventListener('abort', hangUp)
  }
}

/** What is recorded today could be read later, if only classical keys protected it. */
function readPostQuantumKey({ pq }: CloudTunnelInvite, isRequired: boolean): Buffer | undefined {
  const refusal = isRequired ? 'PQC_REQUIRED_DOWNGRADE_REFUSED: ' : ''
  // Only an absent key may be skipped. One that is present must have the right length even when it
  // isn't required.
  if (!pq && !isRequired) return undefined
  if (!pq) {
    throw new Error(`${refusal}Cloud GPU tunnel invite is missing required ML-KEM-768 encapsulation key (pq).`)
  }
  // When decoding gives nothing, the empty list makes a key of length 0, which the length check
  // below refuses.
  const key = Buffer.from(base64UrlDecode(pq) ?? [])
  if (key.length === postQuantumKeyBytes) return key
  throw new Error(`${refusal}Invalid ML-KEM-768 encapsulation key length in invite (${key.length}).`)
}

async function shakeHands(relay: RelaySocket, claim: Claim, { r: origin }: CloudTunnelInvite): Promise<SessionKeys> {
  await step(relay.opened(), {
    late: `Timed out connecting to tunnel relay ${origin}.`,
    ended: `Failed to connect to tunnel relay ${origin} (already claimed or unreachable).`,
  })
  relay.send(Uint8Array.from(claim.message))
  const reply = await step(relay.next(), {
    late: 'Timed out waiting for Cloud GPU tunnel handshake reply.',
    ended: 'Cloud GPU tunnel closed during Phase-1 Claim-and-Pin handshake (invite may already be claimed).',
  })
  if (reply[0] === claimReplies.refused) {
    throw new Error('Cloud GPU host rejected Phase-1 claim (invalid, downgraded, or expired invite).')
  }
  // The frame is one type byte and 32 bytes for `confirm`, 33 together.
  if (reply[0] !== claimReplies.accepted || reply.length !== claimAcceptedBytes) {
    throw new Error(`Malformed Phase-1 CLAIM_OK frame (${reply.length} bytes).`)
  }
  return claim.confirm(reply.subarray(1))
}

/** The relay is asked for something that it may not give, or not in time. */
function step<Result>(work: Promise<Result>, said: { readonly late: string; readonly ended: string }): Promise<Result> {
  // The error is renamed before the time limit is put around it, so a timeout keeps its own
  // message. Each step gets the full ten seconds.
  const named = work.catch((cause: unknown) => {
    throw new Error(said.ended, { cause })
  })
  return within(handshakeMs, named, said.late)
}
