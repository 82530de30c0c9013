import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { bytesToHex } from '#shared/text/bytes.ts'
import { DEFAULT_SUITE, lookupVx3eSuite } from '../envelope/common.ts'
import { type DeviceKeyPair, generateDeviceKeyPair } from '../keys/device-keys.ts'
import { oneByOne } from '../keys/one-by-one.ts'
import type { Vx3eCryptoProvider } from '../primitives/provider.ts'
import { ensureDefaultVx3eCryptoProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { describeThisDevice } from './describe-device.ts'
import { E2eeDeviceManager } from './device-manager.ts'
import { type E2eeDeviceIdentity, readDeviceMeta, writeDeviceMeta } from './device-meta.ts'
import type { E2eeRegistry, E2eeTransportChoice } from './registry.ts'

/** Whose keys an operation is about. */
export interface AccountInput {
  readonly accountId: string | null
  readonly signedIn: boolean
  readonly isDesktop: boolean
}

/** One account as this page knows it. */
export interface E2eeAccountState {
  readonly manager: E2eeDeviceManager
  readonly transportMode: E2eeTransportChoice['transportMode']
  /** Writes of one account don't cross: the second would undo what the first has just told the person. */
  readonly inTurn: ReturnType<typeof oneByOne>
  /** As it is stored. */
  identity: E2eeDeviceIdentity
  /** While another device has yet to let this one in. */
  pending: { readonly sasCode: string; readonly qrString: string } | null
}

export class AccountStates {
  readonly #registry: E2eeRegistry
  readonly #accounts = new Map<string, { mode: string; state: Promise<E2eeAccountState> }>()

  constructor(registry: E2eeRegistry) {
    this.#registry = registry
  }

  /**
   * The account's state, made on first use. Rejects when its registry can't be reached. `revokedId` is this device if the
   * account has shut it out; it then goes on as a new one.
   */
  async of({ accountId, signedIn, isDesktop }: AccountInput, revokedId?: string): Promise<E2eeAccountState> {
    const choice = await this.#registry.choose(accountId, signedIn)
    const known = this.#accounts.get(choice.accountId)
    if (known?.mode === choice.transportMode && revokedId === undefined) return known.state
    if (known) wipe(known.state)
    const made = { mode: choice.transportMode, state: openAccount(choice, isDesktop, revokedId) }
    this.#accounts.set(choice.accountId, made)
    made.state.catch(() => {
      if (this.#accounts.get(choice.accountId) === made) this.#accounts.delete(choice.accountId)
    })
    return made.state
  }

  async isAnyUnlocked(): Promise<boolean> {
    const states = await Promise.allSettled([...this.#accounts.values()].map(({ state }) => state))
    return states.some((found) => found.status === 'fulfilled' && found.value.manager.isUnlocked())
  }

  /** Somebody signs out: no secret stays. */
  forget(): void {
    for (const { state } of this.#accounts.values()) wipe(state)
    this.#accounts.clear()
  }
}

function wipe(state: Promise<E2eeAccountState>) {
  state.then(
    ({ manager }) => manager.zeroizeSecrets(),
    () => {}, // it never stood
  )
}

async function openAccount(
  choice: E2eeTransportChoice,
  isDesktop: boolean,
  revokedId?: string,
): Promise<E2eeAccountState> {
  const { accountId, rpc, transportMode } = choice
  const provider = ensureDefaultVx3eCryptoProvider()
  const identity = await deviceIdentity(accountId, isDesktop, provider, revokedId)
  const { deviceName, platform } = identity
  const deviceKeyPair = keyPairOf(identity)
  const manager = new E2eeDeviceManager({ accountId, deviceKeyPair, deviceName, platform, rpc, provider })
  return { manager, transportMode, inTurn: oneByOne(), identity, pending: null }
}

/** This browser's place among the account's devices. Two windows at once would each make one. */
const deviceIdentity = (accountId: string, isDesktop: boolean, provider: Vx3eCryptoProvider, revokedId?: string) =>
  navigator.locks.request(`vantrel/e2ee-device:${accountId}`, async (): Promise<E2eeDeviceIdentity> => {
    const label = describeThisDevice(isDesktop)
    const known = await readDeviceMeta(accountId)
    if (known && known.deviceId !== revokedId) {
      return { ...known, deviceName: known.deviceName || label.name, platform: known.platform || label.platform }
    }
    const { deviceId, kem, sig } = generateDeviceKeyPair(`dev_${bytesToHex(randomBytes(8))}`, DEFAULT_SUITE, provider)
    const identity: E2eeDeviceIdentity = {
      deviceId,
      deviceName: label.name,
      platform: label.platform,
      kemPubB64: base64Encode(kem.publicKey),
      kemSecB64: base64Encode(kem.secretKey),
      sigPubB64: base64Encode(sig.publicKey),
      sigSecB64: base64Encode(sig.secretKey),
      passkeyCredentialId: null,
      e2eeEnabled: false,
    }
    await writeDeviceMeta(accountId, identity)
    return identity
  })

function keyPairOf(identity: E2eeDeviceIdentity): DeviceKeyPair {
  const { kem, sig } = lookupVx3eSuite(DEFAULT_SUITE)
  const pairOf = <Algorithm>(algorithm: Algorithm, publicKey: string, secretKey: string) => ({
    algorithm,
    publicKey: base64Decode(publicKey),
    secretKey: base64Decode(secretKey),
  })
  return {
    deviceId: identity.deviceId,
    suiteId: DEFAULT_SUITE,
    kem: pairOf(kem, identity.kemPubB64, identity.kemSecB64),
    sig: pairOf(sig, identity.sigPubB64, identity.sigSecB64),
  }
}

/** Remembers that this device belongs to the account. */
export async function recordEnablement(account: E2eeAccountState, passkeyCredentialId?: string): Promise<void> {
  const { identity, manager } = account
  const credential = passkeyCredentialId === undefined ? {} : { passkeyCredentialId }
  account.identity = { ...identity, ...credential, e2eeEnabled: true }
  account.pending = null
  await writeDeviceMeta(manager.accountId, account.identity)
}
