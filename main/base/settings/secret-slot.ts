import type { DesktopStore, SecretCipher } from './desktop-store.ts'

/** The place of one secret. Whoever needs a secret gets its slot, never the store and the key. */
export interface SecretSlot {
  /** Null when there is none, and when it can't be read without the keyring. */
  load(): string | null
  /** Fails when the secret can't be kept safely. */
  save(secret: string): void
  clear(): void
}

export function secretSlot(store: DesktopStore, name: string, cipher: SecretCipher): SecretSlot {
  return {
    load: () => store.getSecret(name, cipher),
    save: (secret) => store.setSecret(name, secret, cipher),
    clear: () => store.deleteSecret(name, cipher),
  }
}
