/*
 * Wraps the calls to the wallet client as commands whose failures become data, so the tab gets an
 * `Asked` result to show instead of an error to catch. `settled` does this for answers that
 * matter, `orElse` for those the tab can do without. `Pay` adds approval and a key taken from
 * `openPayment`, and calls `closePayment` only once the wallet has answered with ok and 'sent';
 * any other outcome leaves that call out.
 */
import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { WalletRail } from '#shared/contracts/wallet.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { closePayment, openPayment, type Payable } from '../../wallet/open-payments.ts'
import type { WalletAnswer } from '../../wallet/wallet-answers.ts'
import { DevWalletClient, type DevWalletClientError } from '../../wallet/wallet-client.ts'
import { refusalText } from './wallet-texts.ts'

/** What the wallet has said, and what is to be shown when that was no good news. */
export interface Asked<Told> {
  /**
   * Null only when the call itself failed. A refusal is still an answer and is kept here, with
   * `error` set beside it.
   */
  readonly told: Told | null
  readonly error: string | null
}
/**
 * Taken from the client's own methods, so a change to what one of them returns shows up as a type
 * error where it is used.
 */
type AnswerOf<Call extends keyof typeof DevWalletClient.Service> = Effect.Success<
  ReturnType<(typeof DevWalletClient.Service)[Call]>
>

const FAILED = 'The wallet did not answer.'

/**
 * Three outcomes: an answer with ok has no error; a refusal keeps its answer and gets a readable
 * text; a failed call has no answer, only its message. The result can't fail any more, which the
 * type states.
 */
const settled = <Told extends WalletAnswer<object>, Failure extends { readonly message: string }>(
  question: Effect.Effect<Told, Failure>,
): Effect.Effect<Asked<Told>> =>
  Effect.match(question, {
    onSuccess(told) {
      if (told.ok) return { told, error: null }
      const error = refusalText(told.error ?? FAILED)
      // The readable text also replaces the one inside the answer, so both places say the same.
      return { told: { ...told, error }, error }
    },
    onFailure: ({ message }) => ({ told: null, error: message }),
  })

export interface WalletNews extends Asked<AnswerOf<'status'>> {
  readonly receipts: AnswerOf<'history'>
  readonly backup: AnswerOf<'backupStatus'> | null
}

/**
 * The three questions run at the same time, and none can fail the whole: a lost history becomes an
 * empty list, a lost backup status null. The status is then spread out, so its `told` and `error`
 * stand beside `receipts` and `backup`.
 */
export const RefreshWallet = command<{}, WalletNews>('mesh/WalletRefresh', () =>
  DevWalletClient.use((wallet) =>
    Effect.all(
      {
        status: settled(wallet.status()),
        receipts: orElse(wallet.history(), []),
        backup: orElse(wallet.backupStatus(), null),
      },
      { concurrency: 'unbounded' },
    ).pipe(Effect.map(({ status, ...others }) => ({ ...status, ...others }))),
  ),
)

/** The tab is of use without it. */
const orElse = <Value, Other>(question: Effect.Effect<Value, DevWalletClientError>, other: Other) =>
  Effect.catch(question, (error) => {
    // The log is the only trace of this failure, since the tab just sees the replacement value.
    logNonFatalError('wallet', error)
    return Effect.succeed(other)
  })

export const AskForPayment = command<{ kind: WalletRail; amountSats?: number }, Asked<AnswerOf<'receive'>>>(
  'mesh/WalletReceive',
  (request) => DevWalletClient.use((wallet) => settled(wallet.receive(request))),
)

export const QuotePayment = command<Payable, Asked<AnswerOf<'quote'>>>('mesh/WalletQuote', (payable) =>
  DevWalletClient.use((wallet) => settled(wallet.quote(payable))),
)

/** Only for what a person has seen and agreed to. */
export const Pay = command<Payable, Asked<AnswerOf<'pay'>>>('mesh/WalletPay', (payable) =>
  DevWalletClient.use((wallet) =>
    settled(wallet.pay({ ...payable, approved: true, idempotencyKey: openPayment(payable) })),
  ).pipe(Effect.tap(({ told }) => Effect.sync(() => told?.ok && told.status === 'sent' && closePayment(payable)))),
)

export const ExportExit = command<{}, Asked<AnswerOf<'exportExit'>>>('mesh/WalletExportExit', () =>
  DevWalletClient.use((wallet) => settled(wallet.exportExit())),
)

const SWEEP_FEE_SATS = 250
const LEAST_SWEPT_SATS = 1000

export const CheckSweep = command<{ destAddress: string; balanceSat: number }, Asked<AnswerOf<'verifyP2mrSweep'>>>(
  'mesh/WalletVerifyP2mr',
  ({ balanceSat, destAddress }) => {
    // Smaller balances are raised to the least amount: 400 is asked about as 1000, while 5000
    // stays 5000. The check therefore also works with an empty wallet, but its answer is not about
    // the exact balance then.
    const question = { destAddress, balanceSat: Math.max(balanceSat, LEAST_SWEPT_SATS), feeSat: SWEEP_FEE_SATS }
    return DevWalletClient.use((wallet) => settled(wallet.verifyP2mrSweep(question)))
  },
)
