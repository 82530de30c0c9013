/*
 * Asks the wallet of the host and gives back typed answers. The methods of the client go through
 * ask(), which looks at the switch, then for a desktop, then for a phone, and fails with a coded
 * error when none of them can be asked. What comes back is untyped and passes through a reader of
 * wallet-answers.ts before a caller sees it. Nothing is sent until the returned effect is run.
 */
import { Context, Data, Effect } from 'effect'
import type { WalletTransport } from '#shared/contracts/wallet.ts'
import type { PaymentOrder, SweepQuestion, WalletCalls } from '#shared/ipc/calls/wallet.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { CallFields } from '../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../host-bridge/host-kind.ts'
import { getIdeBridge } from '../host-bridge/ide-bridge.ts'
import { callMobileBridge, hasMobileBridge, readMobileInit } from '../host-bridge/phone-bridge.ts'
import {
  readBackup,
  readExport,
  readHistory,
  readPayment,
  readPaymentRequest,
  readQuote,
  readStatus,
  readSweepCheck,
} from './wallet-answers.ts'
import { isWalletOn } from './wallet-switch.ts'

/** The wallet couldn't be asked at all. What it refuses or fails at is an answer. */
export class DevWalletClientError extends Data.TaggedError('DevWalletClientError')<{
  code: 'disabled' | 'desktop_ipc_failed' | 'mobile_bridge_error' | 'no_native_wallet_host'
  message: string
}> {}

/** The wallet of whichever host shows the page. Pages never hold money or keys themselves. */
const client = {
  // The transport is worked out when status() is called, not when the effect runs. It is only the
  // fallback for a host that doesn't name its own.
  status: () => ask('wallet:status', 'wallet.status').pipe(Effect.map(readStatus(detectWalletTransport()))),
  // `kind` has to be given here, because it also fills the answer when the host leaves it out.
  receive: (said: CallFields<'wallet:receive'> & Required<Pick<CallFields<'wallet:receive'>, 'kind'>>) =>
    ask('wallet:receive', 'wallet.receive', said).pipe(Effect.map(readPaymentRequest(said.kind))),
  quote: (said: CallFields<'wallet:quote'>) =>
    ask('wallet:quote', 'wallet.quote', said).pipe(Effect.map(readQuote(said.destination))),
  // The effect succeeds also when the payment didn't go through, so callers have to look at `ok`
  // and `status`.
  pay: (said: PaymentOrder) => ask('wallet:pay', 'wallet.pay', said).pipe(Effect.map(readPayment)),
  history: () =>
    ask('wallet:history', 'wallet.history').pipe(
      Effect.map(readHistory),
      Effect.map(({ receipts }) => receipts),
    ),
  backupStatus: () => ask('wallet:backup-status', 'wallet.backupStatus').pipe(Effect.map(readBackup)),
  exportExit: () => ask('wallet:export-exit', 'wallet.exportExit').pipe(Effect.map(readExport)),
  verifyP2mrSweep: (said: SweepQuestion) =>
    ask('wallet:verify-p2mr-sweep', 'wallet.verifyP2mrSweep', said).pipe(Effect.map(readSweepCheck)),
}

/** Tests put another one in its place. */
export const DevWalletClient = Context.Reference('@vantrelinc/web/DevWalletClient', { defaultValue: () => client })

/** What isn't given isn't sent either: a phone may take an empty field for a value. */
function ask(desktopMethod: keyof WalletCalls, mobileMethod: string, said: object = {}) {
  // `{ kind: 'bitcoin', amountSats: undefined }` goes out as `{ kind: 'bitcoin' }`. Null, 0 and
  // false are values and stay.
  const params: JsonRecord = Object.fromEntries(Object.entries(said).filter(([, value]) => value !== undefined))
  // Suspended, so that the switch and the bridges are looked at anew on each run. An effect that
  // is run again notices when the wallet has been switched on meanwhile.
  return Effect.suspend((): Effect.Effect<unknown, DevWalletClientError> => {
    if (!isWalletOn()) return failed('disabled', 'Dev wallet feature flag is disabled.')
    const desktop = hasDesktopBridge() && getIdeBridge()
    if (desktop) {
      // A call that throws and a promise that rejects end in the same error.
      return Effect.tryPromise({
        try: () => desktop.invokeIde(desktopMethod, params),
        catch: (error) => failed('desktop_ipc_failed', messageOf(error)),
      })
    }
    if (!hasMobileBridge()) {
      return failed('no_native_wallet_host', 'Wallet host available on Desktop, iOS, or Android dev builds.')
    }
    return Effect.mapError(callMobileBridge(mobileMethod, params), ({ message }) =>
      failed('mobile_bridge_error', message),
    )
  })
}

/**
 * The error serves in two ways: returned from the suspended function it is an effect that fails
 * with itself, and in the error handlers it is the plain value.
 */
const failed = (code: DevWalletClientError['code'], message: string) => new DevWalletClientError({ code, message })

/** Which host it is, for one that doesn't say so. */
function detectWalletTransport(): WalletTransport {
  // The same order as in ask(), so the name fits the host that is asked. Without a desktop,
  // 'android' gives 'android-bridge', and no system at all gives 'web-dev'.
  if (hasDesktopBridge()) return 'desktop-ipc'
  const system = readMobileInit()?.os
  return system ? `${system}-bridge` : 'web-dev'
}
