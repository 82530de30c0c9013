/** What tests use of Node's own `node:crypto`, which knows all these algorithms too. Pages have no types of Node. */
interface NodeCrypto {
  /**
   * The outputLength is for hashes of variable length such as shake256.
   */
  createHash(name: string, options?: { outputLength: number }): { update(data: Uint8Array): { digest(): Uint8Array } }
  createHmac(name: string, key: Uint8Array): { update(data: Uint8Array): { digest(): Uint8Array } }
  hkdfSync(name: string, key: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number): ArrayBuffer
  createCipheriv(name: string, key: Uint8Array, iv: Uint8Array, options: { authTagLength: number }): NodeCipher
  createPublicKey(key: JsonWebKeyInput): NodeKey
  createPrivateKey(key: JsonWebKeyInput): NodeKey
  generateKeyPairSync(name: string): { publicKey: NodeKey; privateKey: NodeKey }
  diffieHellman(keys: { privateKey: NodeKey; publicKey: NodeKey }): Uint8Array
  encapsulate(key: NodeKey): { ciphertext: Uint8Array; sharedKey: Uint8Array }
  decapsulate(key: NodeKey, ciphertext: Uint8Array): Uint8Array
  /**
   * The hash is null for algorithms that do their own hashing, such as Ed25519. A context goes in
   * by wrapping the key in an object.
   */
  sign(hash: null, message: Uint8Array, key: NodeKey | { key: NodeKey; context: Uint8Array }): Uint8Array
  verify(
    hash: null,
    message: Uint8Array,
    key: NodeKey | { key: NodeKey; context: Uint8Array },
    signature: Uint8Array,
  ): boolean
}

interface NodeCipher {
  setAAD(aad: Uint8Array, options: { plaintextLength: number }): void
  update(data: Uint8Array): Uint8Array
  final(): Uint8Array
  /**
   * Node has the tag ready after final, so it must be called in that order.
   */
  getAuthTag(): Uint8Array
}

interface JsonWebKeyInput {
  /**
   * An object goes with the format jwk, and bytes go with der, which also needs the type below.
   */
  key: object | Uint8Array
  format: 'jwk' | 'der'
  type?: 'spki' | 'pkcs8'
}

export interface NodeKey {
  export(options: { format: 'jwk' }): Record<string, string>
  export(options: { format: 'der'; type: 'spki' | 'pkcs8' }): Uint8Array
}

/**
 * Fetches the module at run time, without an import that a bundler for pages would have to
 * resolve. It needs a Node that has getBuiltinModule.
 */
const { process } = globalThis as unknown as { process: { getBuiltinModule(name: string): unknown } }
/**
 * The cast checks nothing: a signature above that differs from Node's shows up when a test runs,
 * not when types are checked.
 */
export const nodeCrypto = process.getBuiltinModule('node:crypto') as NodeCrypto
