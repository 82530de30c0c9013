/*
 * Keeps secrets in one table, keyed by server, kind and name, with the value encrypted and the
 * names readable. New values go through `#write`, which seals with the keyring cipher, while
 * `#open` chooses by `enc_mode` between that cipher and the older key-file vault. Both kinds of
 * row can therefore be read side by side until `migrateLegacy` has moved the old ones over.
 */
import type { DatabaseSync } from 'node:sqlite'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SecretCipher } from '../../../base/settings/desktop-store.ts'
import { LegacyVault, type VaultSecret } from './legacy-vault.ts'
import { upsertRow } from './store-tables.ts'

/**
 * Part of the table's key, so a header and an environment variable of the same name are two
 * separate secrets. Stored rows contain these words; renaming one would orphan them.
 */
export type SecretKind = 'header' | 'env' | 'token' | 'oauth_client_secret'

interface SecretRow extends VaultSecret {
  readonly server_id: string
  readonly secret_kind: SecretKind
  readonly secret_key: string
  readonly enc_mode: string
}

/** The secrets of the person's servers, sealed by the keyring. Reading never fails: what can't be opened is missing. */
export class ServerSecrets {
  readonly #database: DatabaseSync
  readonly #cipher: SecretCipher
  readonly #vault: LegacyVault

  constructor(database: DatabaseSync, databaseFile: string, cipher: SecretCipher) {
    this.#database = database
    this.#cipher = cipher
    this.#vault = new LegacyVault(databaseFile)
  }

  /** Fails when the secret can't be kept safely. An empty one changes nothing. */
  set(serverId: string, kind: SecretKind, key: string, value: string): void {
    const [id, name] = [serverId.trim(), key.trim()]
    // An empty value doesn't delete what is stored; that takes `remove`.
    if (!id || !name || !value) return
    if (!this.#cipher.isEncryptionAvailable()) {
      const reason = "the system keyring's secure storage is not available."
      throw new Error(`Desktop MCP secret encryption unavailable: ${reason}`)
    }
    this.#write({ server_id: id, secret_kind: kind, secret_key: name }, value)
  }

  /**
   * Null means either that there is no such row or that it can't be opened; a caller can't tell
   * the two apart.
   */
  get(serverId: string, kind: SecretKind, key: string): string | null {
    const row = this.#database
      .prepare('SELECT * FROM mcp_server_secrets WHERE server_id = ? AND secret_kind = ? AND secret_key = ?')
      .get(serverId.trim(), kind, key.trim())
    return row ? this.#open(row as unknown as SecretRow) : null
  }

  /** By name. */
  all(serverId: string, kind: SecretKind): Record<string, string> {
    // Secrets that can't be opened are left out, so this may hold fewer names than `keys`: with A
    // and B stored and B unreadable, `keys` gives both and this gives A.
    const secrets = this.keys(serverId, kind).map((key) => [key, this.get(serverId, kind, key)] as const)
    return Object.fromEntries(secrets.filter((secret): secret is readonly [string, string] => secret[1] !== null))
  }

  /**
   * Decrypts nothing, so names are listed even while the keyring is unavailable.
   */
  keys(serverId: string, kind: SecretKind): string[] {
    return this.#database
      .prepare('SELECT secret_key FROM mcp_server_secrets WHERE server_id = ? AND secret_kind = ? ORDER BY secret_key')
      .all(serverId.trim(), kind)
      .map(({ secret_key }) => String(secret_key))
  }

  remove(serverId: string, kind: SecretKind, key: string): void {
    this.#database
      .prepare('DELETE FROM mcp_server_secrets WHERE server_id = ? AND secret_kind = ? AND secret_key = ?')
      .run(serverId.trim(), kind, key.trim())
  }

  /**
   * Covers every kind at once. The tables declare no foreign key, so deleting a server's row
   * doesn't take its secrets along.
   */
  removeAll(serverId: string): void {
    this.#database.prepare('DELETE FROM mcp_server_secrets WHERE server_id = ?').run(serverId)
  }

  /** Seals with the keyring what older versions sealed with a key file, and then removes that. Gives how many it were. */
  async migrateLegacy(): Promise<number> {
    // Without the keyring nothing could be sealed anew, so the old rows and their key file stay as
    // they are.
    if (!this.#cipher.isEncryptionAvailable()) return 0
    const rows = this.#database.prepare("SELECT * FROM mcp_server_secrets WHERE enc_mode = 'aes_256_gcm'").all()
    let migrated = 0
    for (const row of rows as unknown as SecretRow[]) {
      try {
        // The old value is opened and sealed again before the row is replaced, so a failure in
        // either step leaves the old row intact. With 3 rows and one failure, 2 are migrated, the
        // key file stays, and the next run selects just the one left.
        this.#write(row, this.#vault.open(row))
        migrated++
      } catch (error) {
        logNonFatalError('desktopMcpStore', error, 'migrate-secret')
      }
    }
    // As long as one is left, its key is too.
    if (migrated === rows.length) await this.#vault.wipe()
    return migrated
  }

  /**
   * Replaces the whole row under its key. Clearing `iv_b64` and `auth_tag_b64` matters for
   * migrated rows, whose old values belong to the former ciphertext.
   */
  #write({ server_id, secret_kind, secret_key }: Omit<SecretRow, 'enc_mode' | keyof VaultSecret>, value: string): void {
    upsertRow(this.#database, 'mcp_server_secrets', ['server_id', 'secret_kind', 'secret_key'], {
      server_id,
      secret_kind,
      secret_key,
      enc_mode: 'os_keyring',
      ciphertext_b64: Buffer.from(this.#cipher.encryptString(value)).toString('base64'),
      iv_b64: null,
      auth_tag_b64: null,
      updated_at_ms: Date.now(),
    })
  }

  #open(row: SecretRow): string | null {
    try {
      // Comes before the keyring check, because rows of the vault can be read without the keyring.
      if (row.enc_mode === 'aes_256_gcm') return this.#vault.open(row)
      if (!row.ciphertext_b64 || row.enc_mode !== 'os_keyring' || !this.#cipher.isEncryptionAvailable()) return null
      return this.#cipher.decryptString(Buffer.from(row.ciphertext_b64, 'base64'))
    } catch {
      return null
    }
  }
}
