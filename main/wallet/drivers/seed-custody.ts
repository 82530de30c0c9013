/*
 * Splits a seed into words once and judges it by their number alone. Loading checks that status
 * when the effect runs and gives either the words joined by single spaces or a typed error;
 * storing always fails.
 */
import { Context, Effect, Layer } from 'effect'
import { type CustodyStatus, custodyStatuses, WalletSeedCustodyError } from '../wallet-records.ts'
import { getSeedEnv } from './seed-env.ts'

/** A seed that somebody else looks after and hands to the program when it starts. It's never written, logged or shown. */
export class EnvSeedCustody {
  readonly #words: readonly string[]

  constructor(seed = getSeedEnv()) {
    // An empty seed splits into one empty word, which without the filter would count as unreadable
    // instead of missing.
    this.#words = seed.split(/\s+/).filter(Boolean)
  }

  checkStatus(): CustodyStatus {
    if (this.#words.length === 0) return 'missing'
    return [12, 24].includes(this.#words.length) ? 'ok' : 'unreadable'
  }

  loadMnemonic = (): Effect.Effect<string, WalletSeedCustodyError> =>
    Effect.suspend(() =>
      this.checkStatus() === 'ok'
        ? Effect.succeed(this.#words.join(' '))
        : failed('unreadable', 'VX_SPARK_MNEMONIC must contain 12 or 24 BIP-39 words.'),
    )

  storeMnemonicIfMissing = (): Effect.Effect<void, WalletSeedCustodyError> =>
    failed('unavailable', 'EnvSeedCustody is read-only; manage VX_SPARK_MNEMONIC via secret manager.')
}

/**
 * The code is the status's place in custodyStatuses counted from one, so reordering that list
 * changes it.
 */
const failed = (status: WalletSeedCustodyError['status'], message: string) =>
  new WalletSeedCustodyError({ status, statusCode: custodyStatuses.indexOf(status) + 1, message })

export class SeedCustody extends Context.Service<SeedCustody, EnvSeedCustody>()('@vantrelinc/wallet/SeedCustody') {
  static readonly layer = Layer.sync(this, () => new EnvSeedCustody())
}
