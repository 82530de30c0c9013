import { Option, Schema } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { deviceStorageKey } from './device-storage-key.ts'
import { isWebLocalEnvelope, openWebLocalRecord, sealWebLocalRecord } from './web-local-record.ts'

const NAMESPACE = 'vx.e2ee.device_meta.v1'

/** What makes this browser one of the account's devices. Keys are standard base64. */
export const E2eeDeviceIdentity = Schema.Struct({
  deviceId: Schema.String,
  deviceName: Schema.String,
  platform: Schema.String,
  kemPubB64: Schema.String,
  kemSecB64: Schema.String,
  sigPubB64: Schema.String,
  sigSecB64: Schema.String,
  passkeyCredentialId: Schema.optional(Schema.NullOr(Schema.String)),
  e2eeEnabled: Schema.optional(Schema.Boolean),
})
export interface E2eeDeviceIdentity extends Schema.Schema.Type<typeof E2eeDeviceIdentity> {}

const decode = Schema.decodeUnknownOption(Schema.fromJsonString(E2eeDeviceIdentity))

/**
 * Null when there is none that can be read. Rejects when the key that seals its secrets can't be had: whoever took that for
 * a new device would write over this one.
 */
export async function readDeviceMeta(accountId: string): Promise<E2eeDeviceIdentity | null> {
  const stored = Option.getOrNull(decode(localStorage.getItem(keyOf(accountId))))
  if (!stored) return null
  const key = await deviceStorageKey()
  const open = (secret: string) => openWebLocalRecord(key, NAMESPACE, accountId, secret)
  try {
    const identity = { ...stored, kemSecB64: await open(stored.kemSecB64), sigSecB64: await open(stored.sigSecB64) }
    const isSealed = isWebLocalEnvelope(stored.kemSecB64) && isWebLocalEnvelope(stored.sigSecB64)
    if (!isSealed) await writeDeviceMeta(accountId, identity)
    return identity
  } catch {
    return null
  }
}

/** Its two secret keys are stored sealed. Where the browser stores nothing, the device lasts as long as the page. */
export async function writeDeviceMeta(accountId: string, identity: E2eeDeviceIdentity): Promise<void> {
  const key = await deviceStorageKey()
  const seal = (secret: string) => sealWebLocalRecord(key, NAMESPACE, accountId, secret)
  const stored = { ...identity, kemSecB64: await seal(identity.kemSecB64), sigSecB64: await seal(identity.sigSecB64) }
  try {
    localStorage.setItem(keyOf(accountId), JSON.stringify(stored))
  } catch (error) {
    logNonFatalError('page/e2ee', error, 'store-device')
  }
}

const keyOf = (accountId: string) => `${NAMESPACE}:${accountId}`
