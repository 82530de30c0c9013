import { Schema } from 'effect'
import { bytesToHex } from '#shared/text/bytes.ts'
import { reportWorldwrightNonFatal } from './non-fatal.ts'
import { embedder, readMeta, writeMeta } from './world-store.ts'

/** Who the player is in every world, without an account. */
const GuestIdentity = Schema.Struct({
  /** "guest_" and the first 12 digits of the key. */
  actorId: Schema.String,
  /** Bans know people by it, too. Nothing is signed with it, so its private half isn't kept. */
  pubKey: Schema.String,
  displayName: Schema.String,
  createdAtMs: Schema.Finite,
})
export interface GuestIdentity extends Schema.Schema.Type<typeof GuestIdentity> {}

const META_KEY = 'guest_identity'
const LONGEST_NEW_NAME = 28

/** The identity of this device, under a new name if one is given. */
export async function loadOrCreateGuestIdentity(typedName = ''): Promise<GuestIdentity> {
  const name = typedName.trim()
  const stored = Schema.decodeUnknownOption(GuestIdentity)(
    (await embedder()?.getMeta(META_KEY)) ?? (await readMeta(META_KEY)),
  )
  if (stored._tag === 'Some') {
    const known = stored.value
    return name && name !== known.displayName ? keep({ ...known, displayName: name.slice(0, LONGEST_NEW_NAME) }) : known
  }
  const pubKey = await makePublicKey()
  const [, digits = ''] = pubKey.split(':')
  const actorId = `guest_${digits.slice(0, 12)}`
  return keep({ actorId, pubKey, displayName: name || 'Explorer', createdAtMs: Date.now() })
}

async function keep(identity: GuestIdentity): Promise<GuestIdentity> {
  await embedder()?.setMeta(META_KEY, identity)
  await writeMeta(META_KEY, identity)
  return identity
}

async function makePublicKey(): Promise<string> {
  // Pages that came over plain http have no keys.
  if (crypto.subtle) {
    try {
      const pair = await crypto.subtle.generateKey({ name: 'Ed25519' }, true, ['sign', 'verify'])
      if ('publicKey' in pair)
        return `ed25519:${bytesToHex(new Uint8Array(await crypto.subtle.exportKey('raw', pair.publicKey)))}`
    } catch (error) {
      reportWorldwrightNonFatal('worldwright/storage', error, 'ed25519-keygen-fallback')
    }
  }
  return `ed25519-fallback:${bytesToHex(crypto.getRandomValues(new Uint8Array(32)))}`
}
