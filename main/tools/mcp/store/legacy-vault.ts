import { createDecipheriv } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** A secret as versions sealed it that had a key file of their own in place of the keyring. */
export interface VaultSecret {
  readonly ciphertext_b64: string
  readonly iv_b64: string | null
  readonly auth_tag_b64: string | null
}

const keySize = 32

/** Opens old secrets, until all of them are sealed by the keyring and the key can go. */
export class LegacyVault {
  readonly #keyFile: string | undefined
  #key: Buffer | undefined

  /** A database in memory has none. */
  constructor(databaseFile: string) {
    this.#keyFile = databaseFile === ':memory:' ? undefined : `${databaseFile}.vault.key`
  }

  /** Fails without the key, and for a secret that was changed. */
  open({ ciphertext_b64, iv_b64, auth_tag_b64 }: VaultSecret): string {
    const key = this.#loadKey()
    if (!key || !ciphertext_b64 || !iv_b64 || !auth_tag_b64) throw new Error('This secret can no longer be opened.')
    const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(iv_b64, 'base64'), { authTagLength: 16 })
    decipher.setAuthTag(Buffer.from(auth_tag_b64, 'base64'))
    return Buffer.concat([decipher.update(ciphertext_b64, 'base64'), decipher.final()]).toString()
  }

  /** Leaves nothing of the key, neither here nor on the disk. */
  async wipe(): Promise<void> {
    this.#key?.fill(0)
    this.#key = undefined
    if (!this.#keyFile || !existsSync(this.#keyFile)) return
    try {
      const { size } = await stat(this.#keyFile)
      const file = await open(this.#keyFile, 'r+')
      try {
        await file.write(Buffer.alloc(Math.max(size, keySize)), 0, undefined, 0)
        await file.sync()
      } finally {
        await file.close()
      }
    } catch (error) {
      logNonFatalError('desktopMcpStore', error, 'wipe-vault-key')
    }
    await rm(this.#keyFile, { force: true }).catch((error) =>
      logNonFatalError('desktopMcpStore', error, 'remove-vault-key'),
    )
  }

  #loadKey(): Buffer | undefined {
    if (this.#key || !this.#keyFile || !existsSync(this.#keyFile)) return this.#key
    const key = readFileSync(this.#keyFile)
    if (key.length === keySize) this.#key = key
    return this.#key
  }
}
