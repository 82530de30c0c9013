import {
  createHash,
  createHmac,
  createPublicKey,
  diffieHellman,
  encapsulate,
  generateKeyPairSync,
  hkdfSync,
  timingSafeEqual,
} from 'node:crypto'
import type { TunnelKexMode } from './transport.ts'

/** One for each direction. Whoever holds one wipes it when it is replaced. */
export interface SessionKeys {
  /** From this computer to the host. */
  readonly send: Buffer
  readonly receive: Buffer
}

/** What both ends mix into each computation, so that a value made for one purpose serves no other. */
export const tunnelLabels = {
  claim: { x25519_v1: 'vx-tunnel-v1-claim:', hybrid_x25519_mlkem768_v2: 'vx-tunnel-v2-claim:' },
  confirm: { x25519_v1: 'vx-tunnel-v1-confirm:', hybrid_x25519_mlkem768_v2: 'vx-tunnel-v2-confirm:' },
  keys: { x25519_v1: 'vx-tunnel-v1-keys:', hybrid_x25519_mlkem768_v2: 'vx-tunnel-v2-hybrid-keys:' },
  rekey: 'vx-tunnel-v2-rekey:',
  attestation: 'vx-tunnel-v2-attesting:',
  probe: 'vx-tunnel-v2-udp-probe:',
} as const

export const claimReplies = { accepted: 0x11, refused: 0x12 } as const
const claimKinds = { x25519_v1: 0x10, hybrid_x25519_mlkem768_v2: 0x13 } as const

/** What a claim is made of, as bytes. */
export interface ClaimParties {
  readonly claimSecret: Buffer
  /** The characters themselves, not what they spell. */
  readonly sessionId: Buffer
  readonly hostKey: Buffer
  readonly deviceId: Buffer
  /** ML-KEM-768. Without it only X25519 is used. */
  readonly postQuantumKey?: Buffer
}

export interface Claim {
  readonly kexMode: TunnelKexMode
  /** For the host. */
  readonly message: Buffer
  /** Makes the keys of what the host has answered. Fails when it isn't the host that the invite names. */
  confirm(reply: Buffer): SessionKeys
  /** Forgets the secrets of a claim that came to nothing. */
  wipe(): void
}

/** Proves to the host that this computer holds the invite, and agrees with it on keys. */
export function buildClaimFrame({ claimSecret, deviceId, hostKey, postQuantumKey, sessionId }: ClaimParties): Claim {
  const ephemeral = generateKeyPairSync('x25519')
  const ephemeralKey = ephemeral.publicKey.export({ format: 'raw-public' })
  const host = createPublicKey({ key: hostKey, format: 'raw-public', asymmetricKeyType: 'x25519' })
  const kem =
    postQuantumKey &&
    encapsulate(createPublicKey({ key: postQuantumKey, format: 'raw-public', asymmetricKeyType: 'ml-kem-768' }))
  const kexMode = kem ? 'hybrid_x25519_mlkem768_v2' : 'x25519_v1'
  const parties = [sessionId, hostKey, deviceId]
  const mac = createHmac('sha256', claimSecret)
  mac.update(Buffer.concat([Buffer.from(tunnelLabels.claim[kexMode]), ...parties, ephemeralKey]))
  if (kem) mac.update(createHash('sha256').update(kem.ciphertext).digest())
  const ciphertext = kem?.ciphertext ?? Buffer.alloc(0)
  return {
    kexMode,
    message: Buffer.concat([Buffer.of(claimKinds[kexMode]), deviceId, ephemeralKey, ciphertext, mac.digest()]),
    confirm(reply) {
      const agreed = diffieHellman({ privateKey: ephemeral.privateKey, publicKey: host })
      const secret = Buffer.concat([agreed, kem?.sharedKey ?? Buffer.alloc(0)])
      const info = Buffer.concat([Buffer.from(tunnelLabels.keys[kexMode]), ...parties, ephemeralKey])
      const keys = splitKeys(hkdfSync('sha256', secret, claimSecret, info, 64))
      wipe(agreed, secret)
      const label = Buffer.from(tunnelLabels.confirm[kexMode])
      const expected = createHmac('sha256', keys.receive)
        .update(Buffer.concat([label, ...parties]))
        .digest()
      if (timingSafeEqual(expected, reply)) return keys
      wipe(keys.send, keys.receive)
      throw new Error('Cloud GPU host identity verification failed (CLAIM_OK MAC mismatch).')
    },
    wipe: () => wipe(claimSecret, ...(kem ? [kem.sharedKey] : [])),
  }
}

/** The keys that follow, which both ends find by themselves. The current ones stay as they are. */
export function deriveRekeyKeys({ receive, send }: SessionKeys, sessionId: string, epoch: number): SessionKeys {
  const number = Buffer.alloc(4)
  number.writeUInt32BE(epoch)
  const current = Buffer.concat([send, receive])
  const salt = Buffer.concat([Buffer.from(tunnelLabels.rekey), number])
  const next = splitKeys(hkdfSync('sha256', current, salt, Buffer.concat([Buffer.from(sessionId), number]), 64))
  wipe(current)
  return next
}

export function wipe(...secrets: readonly Uint8Array[]): void {
  for (const secret of secrets) secret.fill(0)
}

function splitKeys(material: ArrayBuffer): SessionKeys {
  const bytes = Buffer.from(material)
  return { send: bytes.subarray(0, 32), receive: bytes.subarray(32) }
}
