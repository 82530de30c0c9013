/*
 * Carries a new device's public keys to another device as a prefixed base64 text of JSON, and
 * reads it back. `createPairingQr` builds a body, signs its JSON and adds the signature as
 * `selfSig`. `parsePairingQr` decodes the text, compares account and expiry, works out hashes and
 * SAS code from the keys themselves, and then turns to the anchor and the signature. Both
 * directions pass through `bodyOf`, since the signature is checked over bytes that the reader has
 * to produce again. Nothing is kept between calls.
 */
import { Schema } from 'effect'
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import { lookupVx3eSuite } from '../envelope/common.ts'
import type { Vx3eCryptoProvider } from '../primitives/provider.ts'
import { type DeviceKeyPair, toDirectoryDevice } from './device-keys.ts'
import { signE2eeHybrid, verifyE2eeHybrid } from './hybrid-signature.ts'
import { roomIdHexOf } from './room-id.ts'
import { computeSasCode } from './sas-code.ts'

const PREFIX = 'vx-pair-v1:'
const VALID_MS = 600_000

/** A key that rests on hash functions alone, for those who know its owner by it. */
const HashRootAnchor = Schema.Struct({
  hashSigAlg: Schema.Literals([1, 2]),
  hashRootPkB64: Schema.String,
  roomIdHex: Schema.String,
  anchorSigB64: Schema.optionalKey(Schema.String),
})

/** What a new device shows to one that belongs to the account already. */
const PairingQrPayload = Schema.Struct({
  v: Schema.Literal(1),
  accountId: Schema.String,
  deviceId: Schema.String,
  name: Schema.String,
  platform: Schema.String,
  suiteId: Schema.Number,
  kemPublicKeyB64: Schema.String,
  sigPublicKeyB64: Schema.String,
  kemPubHash: Schema.String,
  sigPubHash: Schema.String,
  sasCode: Schema.String,
  issuedAtMs: Schema.Number,
  expiresAtMs: Schema.Number,
  hashRootAnchor: Schema.optionalKey(HashRootAnchor),
  /** By the new device itself. */
  selfSig: Schema.String,
})
export interface PairingQrPayload extends Schema.Schema.Type<typeof PairingQrPayload> {}
/**
 * What is signed. A signature can't cover itself, so it is left out.
 */
type Body = Omit<PairingQrPayload, 'selfSig'>

/**
 * Parses the JSON and checks its shape in one step, and throws if either fails.
 */
const readPayload = Schema.decodeUnknownSync(Schema.fromJsonString(PairingQrPayload))

/**
 * Account, name and platform are trimmed before they are signed, so the payload holds them in that
 * form. Without `ttlMs` the code lasts ten minutes from `nowMs`. An anchor that isn't given leaves
 * no key behind, which is what the schema's optional key expects.
 */
export function createPairingQr({
  deviceKeyPair,
  nowMs = Date.now(),
  ttlMs = VALID_MS,
  hashRootAnchor: anchor,
  provider,
  ...options
}: {
  readonly accountId: string
  readonly deviceKeyPair: DeviceKeyPair
  readonly name: string
  readonly platform: string
  readonly nowMs?: number
  readonly ttlMs?: number
  readonly hashRootAnchor?: {
    readonly hashSigAlg: 1 | 2
    readonly hashRootPk: Uint8Array
    readonly anchorSig?: Uint8Array
  }
  readonly provider?: Vx3eCryptoProvider
}): { readonly qrString: string; readonly payload: PairingQrPayload } {
  const accountId = options.accountId.trim()
  const { kem, sig } = deviceKeyPair
  // `bodyOf` picks the fields by name, so anything else that the spread device brings along stays
  // out of the payload.
  const body = bodyOf({
    ...toDirectoryDevice(deviceKeyPair),
    v: 1,
    accountId,
    name: options.name.trim(),
    platform: options.platform.trim(),
    sasCode: computeSasCode(kem.publicKey, sig.publicKey, accountId),
    issuedAtMs: nowMs,
    expiresAtMs: nowMs + ttlMs,
    ...(anchor && {
      hashRootAnchor: {
        hashSigAlg: anchor.hashSigAlg,
        hashRootPkB64: base64Encode(anchor.hashRootPk),
        roomIdHex: roomIdHexOf(anchor.hashSigAlg, anchor.hashRootPk),
        ...(anchor.anchorSig && { anchorSigB64: base64Encode(anchor.anchorSig) }),
      },
    }),
  })
  // The label 'device-qr-pair' has to be the same here and in `parsePairingQr`, or the signature
  // won't verify.
  const selfSig = signE2eeHybrid(sig, 'device-qr-pair', utf8Bytes(JSON.stringify(body)), provider)
  const payload = { ...body, selfSig }
  return { qrString: PREFIX + base64Encode(utf8Bytes(JSON.stringify(payload))), payload }
}

export interface PairingCheck {
  readonly expectedAccountId: string
  /** As the person has read it on the new device. */
  readonly expectedSasCode?: string
  readonly nowMs?: number
  readonly requireHashRootAnchor?: boolean
  readonly expectedRoomIdHex?: string
  /**
   * Gets the anchor decoded, with the bytes of the body. Where it is absent, an anchor's room id
   * is still worked out and compared, but its signature isn't looked at.
   */
  readonly verifyHashRootSignature?: (anchor: {
    readonly hashSigAlg: 1 | 2
    readonly hashRootPk: Uint8Array
    readonly roomIdHex: string
    readonly anchorSig: Uint8Array
    readonly bodyBytes: Uint8Array
  }) => boolean
  readonly provider?: Vx3eCryptoProvider
}

/** Reads the text of a QR code. Fails unless all in it belongs together and to this account. */
export function parsePairingQr(qrString: string, check: PairingCheck): PairingQrPayload {
  const payload = payloadOf(qrString)
  // Trimmed as in `createPairingQr`, so ' acct_1' still matches 'acct_1'.
  const accountId = check.expectedAccountId.trim()
  if (payload.accountId !== accountId) throw new Error('Pairing QR payload accountId mismatch')
  // The moment of expiry itself still counts as valid: issued at 1000 with the default time, a
  // code passes at 601_000 and fails at 601_001.
  if ((check.nowMs ?? Date.now()) > payload.expiresAtMs) throw new Error('Pairing QR payload has expired')

  const suite = lookupVx3eSuite(payload.suiteId)
  const [kem, sig] = [base64Decode(payload.kemPublicKeyB64), base64Decode(payload.sigPublicKeyB64)]
  if (kem.length !== suite.kemPublicKeyBytes) {
    throw new Error('Pairing QR KEM public key length does not match suite')
  }
  // The hashes came along with the keys, so this shows that they belong together, not whose they
  // are.
  if (sha256Hex(kem) !== payload.kemPubHash || sha256Hex(sig) !== payload.sigPubHash) {
    throw new Error('Pairing QR public key hash mismatch')
  }
  // Worked out from the decoded keys, so the digits that a person compares speak for these very
  // keys and not just for a text in the payload.
  const sas = computeSasCode(kem, sig, accountId)
  if (sas !== payload.sasCode) throw new Error('Pairing QR SAS code mismatch')
  if (check.expectedSasCode !== undefined && check.expectedSasCode.trim() !== sas) {
    throw new Error(`Pairing SAS code verification failed: expected ${check.expectedSasCode}, got ${sas}`)
  }

  // The payload as it was read also holds `selfSig`, which wasn't there when the device signed, so
  // the body is built again without it.
  const bodyBytes = utf8Bytes(JSON.stringify(bodyOf(payload)))
  assertAnchor(payload, bodyBytes, check)
  // The key is the payload's own, so this shows that its holder wrote these fields. It also covers
  // those that neither the hashes nor the SAS code do, such as name and expiry.
  if (!verifyE2eeHybrid(sig, 'device-qr-pair', bodyBytes, payload.selfSig, suite.sig, check.provider)) {
    throw new Error('Pairing QR hybrid self-signature verification failed')
  }
  return payload
}

function payloadOf(qrString: string): PairingQrPayload {
  if (!qrString.startsWith(PREFIX)) throw new Error('Invalid pairing QR payload prefix')
  // Stays outside the `try`, so an error from `base64Decode` keeps its own message.
  const json = new TextDecoder().decode(base64Decode(qrString.slice(PREFIX.length)))
  try {
    return readPayload(json)
  } catch {
    throw new Error('Malformed pairing QR payload fields')
  }
}

function assertAnchor({ hashRootAnchor: anchor }: PairingQrPayload, bodyBytes: Uint8Array, check: PairingCheck) {
  if (!anchor) {
    if (!check.requireHashRootAnchor) return
    throw new Error('Pairing QR payload missing required RFC-003 hash-based root anchor')
  }
  const { hashSigAlg, anchorSigB64 } = anchor
  const hashRootPk = base64Decode(anchor.hashRootPkB64)
  // Worked out from the key, which also refuses a key whose length doesn't suit the algorithm. The
  // hex in the payload is only compared with it, in either case of letters.
  const roomIdHex = roomIdHexOf(hashSigAlg, hashRootPk)
  if (anchor.roomIdHex.toLowerCase() !== roomIdHex) {
    throw new Error('Pairing QR hash root anchor roomIdHex mismatch')
  }
  const expected = check.expectedRoomIdHex
  if (expected !== undefined && expected.toLowerCase() !== roomIdHex) {
    throw new Error(`Pairing QR hash root anchor roomId mismatch: expected ${expected}, got ${roomIdHex}`)
  }
  if (!check.verifyHashRootSignature) return
  if (!anchorSigB64) throw new Error('Pairing QR hash root anchor missing anchorSigB64')
  const anchorSig = base64Decode(anchorSigB64)
  if (!check.verifyHashRootSignature({ hashSigAlg, hashRootPk, roomIdHex, anchorSig, bodyBytes })) {
    throw new Error('Pairing QR hash-based root anchor signature verification failed')
  }
}

/** What the new device signs. Both sides write it anew, so the order of the fields counts. */
const bodyOf = (payload: Body): Body => ({
  v: payload.v,
  accountId: payload.accountId,
  deviceId: payload.deviceId,
  name: payload.name,
  platform: payload.platform,
  suiteId: payload.suiteId,
  kemPublicKeyB64: payload.kemPublicKeyB64,
  sigPublicKeyB64: payload.sigPublicKeyB64,
  kemPubHash: payload.kemPubHash,
  sigPubHash: payload.sigPubHash,
  sasCode: payload.sasCode,
  issuedAtMs: payload.issuedAtMs,
  expiresAtMs: payload.expiresAtMs,
  ...(payload.hashRootAnchor && { hashRootAnchor: payload.hashRootAnchor }),
})
