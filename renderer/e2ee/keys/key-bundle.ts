/** The key of an epoch, sealed for one device, passkey or recovery key. */
export interface KeyBundle {
  readonly targetId: string
  readonly targetKind: 'device' | 'passkey_prf' | 'recovery_kit'
  readonly wrappedKeyEnvelopeB64: string
}

/** For whom a bundle is. */
export const RECOVERY_KIT = 'recovery_kit'
export const deviceTarget = (deviceId: string): string => `dev:${deviceId}`
export const passkeyTarget = (credentialId: string): string => `prf:${credentialId.trim()}`
