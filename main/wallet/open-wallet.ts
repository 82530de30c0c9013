/*
 * Chooses between a made-up and a real payment driver from the environment, and puts the wallet's
 * layers together without building them. The first question starts one runtime that later
 * questions share, and a failed start is forgotten so that the next question begins afresh.
 */
import path from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import type { WalletNetwork } from '#shared/contracts/wallet.ts'
import { makeFakeSparkDriver } from './drivers/fake-driver.ts'
import { makeSdkDriver } from './drivers/sdk-driver.ts'
import { SeedCustody } from './drivers/seed-custody.ts'
import { getSeedEnv } from './drivers/seed-env.ts'
import { SparkDriver } from './drivers/spark-driver.ts'
import { WalletPolicy } from './policy/wallet-policy.ts'
import { type WalletHost, walletInvokes } from './wallet-invokes.ts'
import { WalletLedger } from './wallet-ledger.ts'
import { WalletService } from './wallet-service.ts'

export interface WalletOptions {
  readonly homeDir: string
  /** The module with the rules. */
  readonly policyFile: () => string
  readonly warn: (message: string) => void
}

/** The wallet that the environment asks for. Its parts are made with the first question that needs them. */
export function openWallet({ homeDir, policyFile, warn }: WalletOptions, env = process.env) {
  const folder = path.join(homeDir, '.vantrel', 'wallet')
  const network = networkOf(env.VX_DEV_WALLET_NETWORK)
  // Without a seed the wallet is a fake one, whatever the flag says. The seed is the one taken at
  // module load, since process.env no longer holds it.
  const isFake = env.VX_DEV_WALLET_FAKE === '1' || !getSeedEnv()
  const storageDir = path.join(homeDir, '.vantrel', 'spark', network)
  const driver = isFake
    ? Layer.sync(SparkDriver, () => makeFakeSparkDriver({ network, initialBalanceSats: fakeBalanceOf(env) }).driver)
    : Layer.provide(Layer.effect(SparkDriver, makeSdkDriver({ network, storageDir })), SeedCustody.layer)
  // The policy path is asked for right away, although the layers are built later.
  const below = Layer.mergeAll(driver, WalletPolicy.layer(policyFile()), WalletLedger.layer({ folder, warn }))
  // Merging keeps the driver, policy and ledger within reach of questions, beside the service.
  const layer = Layer.provideMerge(WalletService.layer(), below)

  let opened: ReturnType<typeof open> | undefined
  /** What can't be opened is tried anew with the next question: the network may be back by then. */
  async function open() {
    const runtime = ManagedRuntime.make(layer)
    try {
      await runtime.context()
      return runtime
    } catch (error) {
      // Cleared before the disposal, so a new question needn't wait for the old runtime to close.
      opened = undefined
      await runtime.dispose()
      throw error
    }
  }
  const ask: WalletHost['ask'] = async (question) => {
    // The promise is kept rather than the runtime, so questions that arrive during the start share
    // it.
    opened ??= open()
    // A typed failure is returned as a value, so the promise rejects only for defects,
    // interruption or a failed start.
    const answered = Effect.match(question, {
      onSuccess: (value) => ({ value }),
      onFailure: (failure) => ({ failure }),
    })
    return (await opened).runPromise(answered)
  }
  // Made-up money has an export of its own.
  const exitFile = path.join(folder, `exit-state.${isFake ? 'fake' : 'spark'}-${network}`)
  return {
    invokes: walletInvokes(() => ({ ask, exitFile })),
    close: async () => (await opened)?.dispose(),
  }
}

/**
 * Only bitcoin and mainnet lead to the main network; a typo or nothing gives regtest.
 */
function networkOf(said = ''): WalletNetwork {
  const name = said.trim().toLowerCase()
  if (name === 'bitcoin' || name === 'mainnet') return 'bitcoin'
  return name === 'signet' || name === 'testnet' ? name : 'regtest'
}

function fakeBalanceOf({ VX_DEV_WALLET_FAKE_BALANCE_SATS: said }: NodeJS.ProcessEnv): number {
  // Blank text would become 0 as a number, so it is turned into NaN, which fails both comparisons
  // below and gives 25,000. So does -1, while 12.7 becomes 12.
  const sats = said?.trim() ? Number(said) : Number.NaN
  return sats >= 0 && sats < Number.MAX_SAFE_INTEGER ? Math.trunc(sats) : 25_000
}
