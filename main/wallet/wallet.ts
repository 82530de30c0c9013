import type { WalletCalls } from '#shared/ipc/calls/wallet.ts'
import { isDevWalletOn } from '../base/env/dev-wallet.ts'
import type { Feature } from '../host/feature.ts'
// It takes the seed out of the environment, also for those who have no wallet.
import './drivers/seed-env.ts'
import type { WalletOptions } from './open-wallet.ts'

const calls: Readonly<Record<keyof WalletCalls, true>> = {
  'wallet:status': true,
  'wallet:receive': true,
  'wallet:quote': true,
  'wallet:pay': true,
  'wallet:history': true,
  'wallet:backup-status': true,
  'wallet:export-exit': true,
  'wallet:verify-p2mr-sweep': true,
}

/** The developer's bitcoin wallet. Nothing of it is loaded before a page asks for it, and without its switch never. */
export function devWallet(options: WalletOptions): Feature {
  let opened: ReturnType<typeof open> | undefined
  const open = async () => {
    const { openWallet } = await import('./open-wallet.ts')
    return openWallet(options)
  }
  const disabled = { ok: false, status: 'disabled', error: 'Dev wallet feature flag is disabled' }
  const answer = (name: string) => async (said: Readonly<Record<string, unknown>>) => {
    if (!isDevWalletOn()) return disabled
    opened ??= open()
    return (await opened).invokes[name]!(said)
  }
  return {
    invokes: Object.fromEntries(Object.keys(calls).map((name) => [name, answer(name)])),
    close: async () => (await opened)?.close(),
  }
}
