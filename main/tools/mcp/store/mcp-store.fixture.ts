/*
 * Gives tests the options of a store that needs neither a disk nor a system keyring; each call
 * starts with its own empty secrets.
 */
import type { McpStoreOptions } from './mcp-store.ts'

/** A store in memory, with a keyring of its own. */
export function testStoreOptions(): McpStoreOptions {
  const secrets = new Map<string, string>()
  return {
    file: ':memory:',
    cipher: {
      isEncryptionAvailable: () => true,
      // Applying the same XOR twice restores the text.
      encryptString: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
      decryptString: (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0x5a)).toString(),
    },
    secret: (name) => ({
      load: () => secrets.get(name) ?? null,
      save: (secret) => void secrets.set(name, secret),
      clear: () => void secrets.delete(name),
    }),
  }
}
