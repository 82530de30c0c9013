/*
 * Makes one QR text from a fresh device key pair when the module loads, then reads it back under a
 * check that single cases alter. What is expected is either the payload that was made or the
 * message of the first check that fails, so the cases lean on the order in which `parsePairingQr`
 * checks. The second test adds a root anchor to the same offer and watches what the caller's
 * signature callback is given.
 */
import { expect, test } from 'vitest'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { bytesToHex, utf8Bytes } from '#shared/text/bytes.ts'
import { createPurePqcProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { generateDeviceKeyPair } from './device-keys.ts'
import { createPairingQr, type PairingCheck, parsePairingQr } from './pairing-qr.ts'
import { deriveRoomId } from './room-id.ts'
import { computeSasCode } from './sas-code.ts'

const provider = createPurePqcProvider()
const deviceKeyPair = generateDeviceKeyPair('dev_1', undefined, provider)
const offer = { accountId: 'acct_1', deviceKeyPair, name: 'Phone ', platform: 'web-ios', nowMs: 1000, provider }
const { qrString, payload } = createPairingQr(offer)
/**
 * The latest time that is still accepted: issued at 1000 and valid for 600_000 ms, the code ends
 * at 601_000, and the parser refuses only later times. The space before the account shows that it
 * is trimmed.
 */
const check = { expectedAccountId: ' acct_1', nowMs: 601_000, provider }
const parse = (more: Partial<PairingCheck> = {}, text = qrString) => parsePairingQr(text, { ...check, ...more })
/**
 * Keeps the old `selfSig`, so the signature no longer fits a changed field, if nothing earlier
 * notices the change.
 */
const changed = (change: object, from = payload) =>
  `vx-pair-v1:${base64Encode(utf8Bytes(JSON.stringify({ ...from, ...change })))}`

test('a QR code brings the keys of a new device to one that is trusted', () => {
  expect(parse({ expectedSasCode: ` ${payload.sasCode} ` })).toEqual(payload)
  expect(payload).toMatchObject({
    name: 'Phone',
    expiresAtMs: 601_000,
    sasCode: expect.stringMatching(/^\d{3}-\d{3}$/),
  })
  const { kem, sig } = deviceKeyPair
  expect(computeSasCode(kem.publicKey, sig.publicKey, 'acct_2')).not.toBe(payload.sasCode)

  expect(() => parse({ nowMs: 601_001 })).toThrow('Pairing QR payload has expired')
  expect(() => parse({ expectedAccountId: 'acct_2' })).toThrow('accountId mismatch')
  expect(() => parse({ expectedSasCode: '1-2' })).toThrow(`expected 1-2, got ${payload.sasCode}`)
  expect(() => parse({}, qrString.slice(1))).toThrow('Invalid pairing QR payload prefix')
  expect(() => parse({}, changed({ v: 2 }))).toThrow('Malformed pairing QR payload fields')
  expect(() => parse({}, changed({ suiteId: 0x0202 }))).toThrow('KEM public key length does not match suite')
  // A key of the right length for the suite, so the length check lets it pass and the hash is what
  // fails.
  const otherKey = base64Encode(provider.generateKemKeyPair('x25519-ml-kem-768').publicKey)
  expect(() => parse({}, changed({ kemPublicKeyB64: otherKey }))).toThrow('public key hash mismatch')
  // The name enters neither the key hashes nor the SAS code, so the signature is what catches it.
  expect(() => parse({}, changed({ name: 'Mine' }))).toThrow('hybrid self-signature verification failed')
})

test('a QR code can name the root that its owner is known by', () => {
  const hashRootPk = randomBytes(32)
  const anchored = createPairingQr({ ...offer, hashRootAnchor: { hashSigAlg: 2, hashRootPk, anchorSig: hashRootPk } })
  const roomIdHex = bytesToHex(deriveRoomId(2, hashRootPk))
  const seen: unknown[] = []
  // `push` returns the new length, which is at least 1, so this notes the anchor and accepts it.
  const verifyHashRootSignature: PairingCheck['verifyHashRootSignature'] = (anchor) => seen.push(anchor) > 0
  const wanted = { requireHashRootAnchor: true, expectedRoomIdHex: roomIdHex.toUpperCase(), verifyHashRootSignature }
  expect(parse(wanted, anchored.qrString)).toEqual(anchored.payload)
  // `JSON.stringify` leaves out undefined fields, so these are the bytes that the device signed.
  const bodyBytes = utf8Bytes(JSON.stringify({ ...anchored.payload, selfSig: undefined }))
  expect(seen).toEqual([{ hashSigAlg: 2, hashRootPk, roomIdHex, anchorSig: hashRootPk, bodyBytes }])

  expect(() => parse(wanted)).toThrow('missing required RFC-003 hash-based root anchor')
  expect(() => parse({ expectedRoomIdHex: 'ff' }, anchored.qrString)).toThrow('roomId mismatch: expected ff')
  const refusing = { verifyHashRootSignature: () => false }
  expect(() => parse(refusing, anchored.qrString)).toThrow('hash-based root anchor signature verification failed')
  expect(() => deriveRoomId(1, hashRootPk.subarray(1))).toThrow('must be 32, 48, or 64 bytes (got 31)')
  expect(base64Decode(anchored.payload.hashRootAnchor!.hashRootPkB64)).toEqual(hashRootPk)
})
