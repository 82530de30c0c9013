/*
 * Derives Nostr key pairs, signs events and checks signed ones. Signing and checking share one id
 * function, a hash over the event's fields, and the signature covers nothing but that id. Keys
 * given as text are trimmed and lower-cased first, while events to be checked must already be
 * lower case. The npub form is built here by hand, checksum included.
 */
import { hash } from 'node:crypto'
import { schnorr } from '@noble/curves/secp256k1.js'
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js'
import type { SignedEvent } from '#shared/contracts/swarm-xp.ts'
import { recordOf } from '#shared/json/fields.ts'

/** A key pair that signs Nostr events. All parts are lower-case hexadecimal but the last, which people see. */
export interface NostrIdentity {
  readonly privateKeyHex: string
  readonly pubkeyHex: string
  readonly npub: string
}

export interface EventTemplate extends Pick<SignedEvent, 'created_at' | 'kind' | 'tags' | 'content'> {
  readonly pubkey?: string
}

export function generateNostrIdentity(): NostrIdentity {
  return nostrIdentity(bytesToHex(schnorr.keygen().secretKey))
}

export function nostrIdentity(privateKeyHex: string): NostrIdentity {
  const pubkeyHex = deriveXOnlyPublicKey(privateKeyHex)
  return { privateKeyHex, pubkeyHex, npub: encodeNpub(pubkeyHex) }
}

function deriveXOnlyPublicKey(privateKeyHex: string): string {
  const key = hexOf(privateKeyHex, 64, 'Invalid secp256k1 private key: expected 64 lowercase hex characters.')
  // The text is 64 hex digits by now, so what fails here is the number itself: zero, or not below
  // the order of the curve.
  try {
    return bytesToHex(schnorr.getPublicKey(hexToBytes(key)))
  } catch {
    throw new Error('Invalid secp256k1 private key scalar range.')
  }
}

/** Signs an event. `auxRand` is only given where a signature has to be the same each time. */
export function signNostrEvent(template: EventTemplate, privateKeyHex: string, auxRand?: Uint8Array): SignedEvent {
  const own = deriveXOnlyPublicKey(privateKeyHex)
  // A blank pubkey counts as none and gives way to the derived one.
  const pubkey = template.pubkey?.trim().toLowerCase() || own
  if (pubkey !== own) throw new Error('Provided event.pubkey does not match derived private key pubkey.')
  const { content, created_at, kind, tags } = template
  // Rounding comes before hashing, so the id covers the numbers that are returned: 1.9 is signed
  // as 1. The tags are copied, so later changes to the template's lists don't reach the signed
  // event.
  const event = {
    pubkey,
    created_at: Math.floor(created_at),
    kind: Math.floor(kind),
    tags: tags.map((tag) => [...tag]),
    content,
  }
  const id = nostrEventId(event)
  // The key is trimmed and lower-cased again because the check above gave back only the public
  // key. Without auxRand the library draws random bytes, and the signature differs each time.
  const sig = bytesToHex(schnorr.sign(hexToBytes(id), hexToBytes(privateKeyHex.trim().toLowerCase()), auxRand))
  return { ...event, id, sig }
}

/**
 * The leading 0, the order of the fields and JSON without spaces are fixed by the Nostr protocol;
 * any change gives ids that others refuse.
 */
export const nostrEventId = ({ content, created_at, kind, pubkey, tags }: Omit<SignedEvent, 'id' | 'sig'>): string =>
  hash('sha256', JSON.stringify([0, pubkey, created_at, kind, tags, content]))

export type EventCheck = { readonly ok: true } | { readonly ok: false; readonly reason: string }

/** Whether somebody really has signed this. */
export function validateNostrEvent(value: unknown): EventCheck {
  const event = recordOf(value)
  if (!event) return { ok: false, reason: 'Nostr event must be a JSON object.' }
  const { content, created_at, id, kind, pubkey, sig, tags } = event
  const refuse = (reason: string): EventCheck => ({ ok: false, reason })
  // The shape is checked before anything is hashed or decoded, and the first mismatch is the
  // reason given.
  if (!isHex(id, 64)) return refuse('Invalid Nostr event id (expected 64 lowercase hex).')
  if (!isHex(pubkey, 64)) return refuse('Invalid Nostr event pubkey (expected 64 lowercase hex).')
  if (!isHex(sig, 128)) return refuse('Invalid Nostr event signature (expected 128 lowercase hex).')
  if (!isCount(kind)) return refuse('Invalid Nostr event kind.')
  if (!isCount(created_at)) return refuse('Invalid Nostr event created_at timestamp.')
  if (typeof content !== 'string') return refuse('Invalid Nostr event content (expected string).')
  if (!isTagList(tags)) return refuse('Invalid Nostr event tags (expected string[][]).')
  // The signature proves only the id. Without this comparison, changed content would pass under
  // its old id and signature.
  if (id !== nostrEventId({ pubkey, created_at, kind, tags, content })) {
    return refuse('Nostr event id does not match canonical SHA-256 event hash.')
  }
  const isSigned = schnorr.verify(hexToBytes(sig), hexToBytes(id), hexToBytes(pubkey))
  return isSigned ? { ok: true } : refuse('Invalid BIP-340 Schnorr signature.')
}

const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0
const isHex = (value: unknown, digits: number): value is string =>
  typeof value === 'string' && value.length === digits && /^[0-9a-f]*$/.test(value)
const isTagList = (value: unknown): value is string[][] =>
  Array.isArray(value) && value.every((tag) => Array.isArray(tag) && tag.every((text) => typeof text === 'string'))

function hexOf(text: string, digits: number, refusal: string): string {
  const hex = text.trim().toLowerCase()
  if (isHex(hex, digits)) return hex
  throw new Error(refusal)
}

const ALPHABET = 'qpzry9x8gf2tvdw0s3jn54khce6mua7l'

/** A public key as people pass it on, in Bech32. */
export function encodeNpub(pubkeyHex: string): string {
  const key = hexOf(pubkeyHex, 64, 'pubkeyHex must be 64 lowercase hex characters.')
  // The 32 bytes become 256 bits; the padding keeps leading zeros, so that 5 becomes 00000101.
  const bits = [...hexToBytes(key)].map((byte) => byte.toString(2).padStart(8, '0')).join('')
  // 256 bits make 51 groups of five and one bit over, which is filled up with four zeros on the
  // right: 52 groups.
  const groups = bits.match(/.{1,5}/g)!.map((group) => Number.parseInt(group.padEnd(5, '0'), 2))
  const prefix = [...'npub'].map((letter) => letter.charCodeAt(0))
  // The checksum also covers the prefix, as the high bits of each letter, a zero, then the low
  // five bits. The letter n, 110, gives 3 and 14.
  const before = [...prefix.map((code) => code >> 5), 0, ...prefix.map((code) => code & 31)]
  // The six zeros hold the place of the checksum. The final 1 is the constant of Bech32; Bech32m
  // has another.
  const sum = polymod([...before, ...groups, 0, 0, 0, 0, 0, 0]) ^ 1
  // Cuts the 30-bit sum into six groups of five, highest first: the shifts run 25, 20, down to 0.
  const checksum = Array.from({ length: 6 }, (_, index) => (sum >> (5 * (5 - index))) & 31)
  return `npub1${[...groups, ...checksum].map((group) => ALPHABET[group]).join('')}`
}

const GENERATORS = [0x3b6a57b2, 0x26508e6d, 0x1ea119fa, 0x3d4233dd, 0x2a1462b3]

/**
 * The remainder stays within 30 bits, so the signed 32-bit operators never turn it negative. Each
 * step moves out the top five bits and mixes in one generator for each of them that is set.
 */
function polymod(values: readonly number[]): number {
  return values.reduce((sum, value) => {
    const top = sum >>> 25
    const next = ((sum & 0x1ffffff) << 5) ^ value
    return GENERATORS.reduce((mixed, generator, index) => ((top >> index) & 1 ? mixed ^ generator : mixed), next)
  }, 1)
}
