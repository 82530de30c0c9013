/*
 * Turns a passkey's secret into access for this device: the passkey is evaluated, a local storage
 * key is derived from the secret, the manager enrols the device with it, and only then does the
 * page switch to the new key. A refusal of the passkey is handed on as it is, and later errors
 * take the same form.
 */
import { messageOf } from '#shared/text/message-of.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import type { E2eeDeviceManager, Enrolment } from './device-manager.ts'
import { evaluatePasskeyPrf, type PasskeyFailure, type PasskeyOptions } from './passkey-prf.ts'
import { derivePrfStorageKey, type WebLocalCrypto, webLocalCrypto } from './web-local-crypto.ts'

export interface PasskeyUnlock extends Enrolment {
  readonly ok: true
  readonly credentialId: string
  readonly localStorageKey: CryptoKey
}

/** Lets this device into its account with a passkey. The page's own key changes only when that has worked. */
export async function unlockDeviceWithPasskeyPrf({
  manager,
  credentialIds,
  expectedRootAikPublicKey,
  localCrypto = webLocalCrypto,
  options,
}: {
  readonly manager: E2eeDeviceManager
  readonly credentialIds?: readonly (string | Uint8Array)[]
  readonly expectedRootAikPublicKey?: Uint8Array
  readonly localCrypto?: WebLocalCrypto
  readonly options?: PasskeyOptions
}): Promise<PasskeyUnlock | PasskeyFailure> {
  const passkey = await evaluatePasskeyPrf(manager.accountId, credentialIds, options)
  if (!passkey.ok) return passkey
  const { credentialId, prfOutput32 } = passkey
  try {
    const localStorageKey = await derivePrfStorageKey(prfOutput32, manager.accountId)
    const enrolment = await manager.enrollWithPasskeyPrf(credentialId, prfOutput32, expectedRootAikPublicKey)
    // Comes after the enrolment, since a failure there jumps to the `catch` and leaves the earlier
    // key active.
    localCrypto.setActiveKey(localStorageKey)
    return { ok: true, credentialId, ...enrolment, localStorageKey }
  } catch (error) {
    return { ok: false, reason: 'error', message: messageOf(error) }
  } finally {
    // Runs on success and failure alike, so the secret can't be used after this call.
    zeroize(prfOutput32)
  }
}
