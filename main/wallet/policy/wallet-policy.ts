/*
 * Puts typed questions about payments, invoices, sweeps and payouts to the WebAssembly policy
 * module and turns its numeric codes back into names. A question lays its texts into the module's
 * memory, passes numbers in the order the export expects, and reads the return code; longer
 * answers are then fetched from the output buffers. Those buffers are shared by all calls, so an
 * answer has to be read before the module is called again. Refusals come back as typed failures
 * with a verdict and an HTTP status, while simple checks return plain values. The service at the
 * end loads the module and wraps it once for its users.
 */
import { Context, Effect, Layer } from 'effect'
import type { WalletNetwork } from '#shared/contracts/wallet.ts'
import { type CustodyStatus, custodyStatuses, WalletPolicyRefusedError } from '../wallet-records.ts'
import { i64, loadPolicyModule, type PolicyModule } from './policy-module.ts'

// The place of a name in its list is its code.
export const payFlowStates = ['idle', 'quoted', 'sending', 'succeeded', 'not_sent', 'unknown'] as const
export type PayFlowState = (typeof payFlowStates)[number]
/**
 * Counted from 0 like the states, so a new event may only be added in step with the module.
 */
const flowEvents = ['quote', 'confirm', 'cancel', 'expire', 'sent', 'failed', 'timed_out', 'done'] as const
export type PayFlowEvent = (typeof flowEvents)[number]
/**
 * Code 0 means go ahead and is handled before the lookup, so the first name never turns up as a
 * refusal.
 */
const sendVerdicts = ['send', 'over_cap', 'over_limit', 'expired', 'bad_amount', 'busy'] as const
/**
 * Two tuples joined into one list: needs_approval is 2 and over_fee_cap is 4.
 */
const spendVerdicts = [
  ...(['allow', 'not_ready', 'needs_approval', 'bad_amount'] as const),
  ...(['over_fee_cap', 'over_daily_limit', 'expired'] as const),
]
/**
 * Code 0 stands for no known network. The empty first place keeps bitcoin at 1.
 */
const invoiceNetworks: readonly (WalletNetwork | undefined)[] = [undefined, 'bitcoin', 'testnet', 'signet', 'regtest']
/**
 * The module counts these and the verdicts below from 1, so callers add one to the index. A name
 * that isn't in the list would become 0.
 */
const payoutLegs = ['worker', 'validator', 'author'] as const
const legVerdicts = ['exact_replay', 'training_accepted', 'failed', 'unverified'] as const
const legDecisions = ['release', 'hold_owner', 'withhold_failed', 'refuse_duplicate', 'refuse_bad_input'] as const
export type LegDecision = (typeof legDecisions)[number]

/**
 * Messages for codes that a person can do something about. Other codes get a general message with
 * the number in it.
 */
const sweepRefusals: Readonly<Record<number, string>> = {
  1: 'Fresh L2 step-up required.',
  2: 'Limited email-only session cannot perform wallet sweeps.',
  3: 'Invalid sweep amount, fee, or fee cap.',
  19: 'After fees, that sweep leaves less than the 546-sat dust floor.',
  20: 'That sweep fee exceeds the allowed emergency exit cap.',
  21: 'An emergency post-quantum sweep requires a mainnet BIP-360 bc1z address.',
}

/** Where a payment stands. Only the rules know what the counters mean. */
export interface PayFlow {
  readonly state: PayFlowState
  readonly quote: number
  readonly sends: number
}

/**
 * Sums and times lose their fractions on the way into the module. How much is left for the day has
 * to be worked out by the caller beforehand.
 */
export interface Spending {
  readonly amountSats: number
  readonly feeSats: number
  readonly feeCapSats: number
  readonly dailyRemainingSats: number
  readonly nowSec: number
  readonly expiresAtSec: number
}

export interface Bolt11Details {
  readonly network: WalletNetwork
  /**
   * Tells an invoice that leaves the amount open from one that names it; amountMsat alone is 0 in
   * the first case.
   */
  readonly hasAmount: boolean
  readonly amountMsat: number
  readonly timestampSec: number
  readonly expirySec: number
  readonly expiresAtSec: number
  readonly paymentHashHex: string
}

export interface P2mrSweep {
  readonly balanceSat: number
  readonly feeSat: number
  /**
   * In hundredths of a percent: 500 on a balance of 5000 sats allows a fee of 250.
   */
  readonly maxFeeBps: number
  readonly destAddress: string
  /** How long ago the person has shown a second factor. */
  readonly l2AgeMs: number
  readonly limited: boolean
}

export interface ExecutorLeg {
  readonly ownerArmed: boolean
  readonly perPayoutCapSat: number
  readonly perPubkeyDailyCapSat: number
  readonly globalDailyCapSat: number
  /**
   * The day to which the spent sums belong. When reqUtcDay is later they no longer count against
   * the daily caps, and when it is earlier the request is refused as bad input.
   */
  readonly stateUtcDay: number
  readonly globalSpentSat: number
  readonly pubkeySpentSat: number
  readonly leg: (typeof payoutLegs)[number]
  readonly verdict: (typeof legVerdicts)[number]
  readonly amountSat: number
  readonly reqUtcDay: number
  readonly alreadyPaidLeg: boolean
}

/**
 * Success carries no value; a refusal travels in the failure channel, so a caller can't mistake it
 * for an answer.
 */
type Admission = Effect.Effect<void, WalletPolicyRefusedError>

/** Asks the module with the rules. Everything that moves money is decided there. */
export class PolicyRules {
  readonly #module: PolicyModule

  constructor(module: PolicyModule) {
    this.#module = module
  }

  abiVersion = () => this.#module.call('vx_wallet_core_version')
  /**
   * Fractions are cut off here and in the helpers below, and NaN or an infinite number throws.
   * Answers come back as ordinary numbers, exact up to 2^53 - 1.
   */
  satToMsat = (sats: number) => this.#module.call('vx_wallet_sat_to_msat', i64(sats))
  msatUp = (msat: number) => this.#module.call('vx_wallet_msat_up', i64(msat))
  msatDown = (msat: number) => this.#module.call('vx_wallet_msat_down', i64(msat))
  isFeeHigh = (amount: number, fee: number) => this.#says('vx_wallet_fee_high', i64(amount), i64(fee))
  isExpiring = (now: number, expiresAt: number) => this.#says('vx_wallet_expiring', i64(now), i64(expiresAt))
  claimFeeMax = (amount: number) => this.#module.call('vx_wallet_claim_fee_max', i64(amount))

  maySend = (state: PayFlowState, spending: Spending): Admission =>
    Effect.suspend(() => {
      // The state goes in as a plain number and the sums as BigInt. WebAssembly takes BigInt for
      // 64-bit parameters and throws on a mix-up, so the conversions belong to the signature of
      // the export.
      const code = this.#module.call('vx_wallet_may_send', payFlowStates.indexOf(state), ...valuesOf(spending))
      if (code === 0) return Effect.void
      // A code beyond the list is still a refusal, under a name that shows the number.
      const verdict = sendVerdicts[code] ?? `unknown(${code})`
      const httpStatus = verdict === 'expired' ? 409 : verdict === 'bad_amount' ? 400 : 403
      return refusal(verdict, httpStatus, `Vesk wallet.vesk may_send refused payment (${verdict})`)
    })

  /**
   * Gives the next state and leaves the old one untouched. The caller has to keep the result,
   * since the counters in it are the input of the next step.
   */
  stepFlow = (flow: PayFlow, event: PayFlowEvent): Effect.Effect<PayFlow, WalletPolicyRefusedError> =>
    Effect.suspend(() => {
      const codes = [payFlowStates.indexOf(flow.state), flow.quote, flow.sends, flowEvents.indexOf(event)]
      const next = this.#module.call('vx_wallet_flow_step', ...codes.map(i64))
      // A refused step answers outside the range of states. The output buffer is read only after
      // this check, as it holds no new flow otherwise.
      if (next < 0 || next >= payFlowStates.length) {
        const message = `Invalid flow transition from ${flow.state} on ${event}`
        // This refusal asks for no receipt, unlike those built by the refusal helper below.
        return new WalletPolicyRefusedError({
          verdict: 'bad_flow_transition',
          httpStatus: 400,
          writesReceipt: false,
          message,
        })
      }
      // Read straight after the call, before another one can overwrite it. After two quotes and a
      // confirm it holds 2, 2, 1: sending, second quote, one send.
      const [state = -1, quote = 0, sends = 0] = this.#module.readNumbers(3)
      return Effect.succeed({ state: payFlowStates[state] ?? 'unknown', quote, sends })
    })

  /**
   * Two texts become four arguments, a place and a length for each. Texts that don't fit throw an
   * ordinary error instead of giving false.
   */
  checkMoonpayPage = (page: string, address: string) =>
    this.#says('vx_wallet_moonpay_page', ...this.#module.writeOrThrow(page, address))
  checkCashappPage = (page: string, amount: number, bought: number) =>
    this.#says('vx_wallet_cashapp_page', ...this.#module.writeOrThrow(page), i64(amount), i64(bought))

  admitRpcSpend = (ready: boolean, approved: boolean, spending: Spending): Admission =>
    Effect.suspend(() => {
      const code = this.#module.call('vx_wallet_rpc_spend_admit', +ready, +approved, ...valuesOf(spending))
      if (code === 0) return Effect.void
      const verdict = spendVerdicts[code] ?? `unknown(${code})`
      // For this question the module also decides the HTTP status and whether a receipt is due,
      // both from the code it has just given.
      return new WalletPolicyRefusedError({
        verdict,
        httpStatus: this.#module.call('vx_wallet_rpc_http_status', code),
        writesReceipt: this.#says('vx_wallet_rpc_writes_receipt', code),
        message: `Vesk wallet-rpc.vesk refused spend (${verdict})`,
      })
    })

  admitBalanceObservation(status: CustodyStatus, balanceSats: number): { status: CustodyStatus; sats: number } {
    // Statuses count from 1 here. The balance is raised to 0 before the module sees it, so -5 is
    // reported as 0.
    const reported = [i64(custodyStatuses.indexOf(status) + 1), i64(Math.max(0, balanceSats))]
    // Both answers come from the same pair of inputs, so status and sum belong together. A code of
    // 0 or one beyond the list becomes unavailable.
    return {
      status: custodyStatuses[this.#module.call('vx_wallet_wb_status', ...reported) - 1] ?? 'unavailable',
      sats: this.#module.call('vx_wallet_wb_value', ...reported),
    }
  }

  verifyBolt11 = (invoice: string): Effect.Effect<Bolt11Details, WalletPolicyRefusedError> =>
    Effect.suspend(() => {
      const place = this.#module.write(invoice.trim())
      // Undefined means too long. An empty invoice does get a place, of length 0, and is refused
      // by the module.
      if (!place) return refusal('bolt11_too_long', 400, 'BOLT11 invoice exceeds Vesk verifier buffer')
      const code = this.#module.call('vx_wallet_bolt11_verify', ...place)
      if (code !== 0) {
        return refusal(`bolt11_invalid_${code}`, 400, `Vesk invoice.vesk rejected BOLT11 invoice (code ${code})`)
      }
      // The order is fixed by the module. These numbers and the hash below lie in separate
      // buffers, and both are read before any further call.
      const [networkCode = 0, hasAmount, amountMsat = 0, timestampSec = 0, expirySec = 0] = this.#module.readNumbers(5)
      const network = invoiceNetworks[networkCode]
      if (!network) return refusal('bolt11_unknown_network', 400, `Unsupported BOLT11 network code: ${networkCode}`)
      return Effect.succeed({
        network,
        hasAmount: hasAmount === 1,
        amountMsat,
        timestampSec,
        expirySec,
        expiresAtSec: timestampSec + expirySec,
        paymentHashHex: this.#module.readBytes(32).toString('hex'),
      })
    })

  verifyP2mrSweep = ({ balanceSat, destAddress, feeSat, l2AgeMs, limited, maxFeeBps }: P2mrSweep): Admission =>
    Effect.suspend(() => {
      // An address too long for the buffer throws inside the effect, which makes it a defect and
      // not a refusal with a verdict.
      const place = this.#module.writeOrThrow(destAddress.trim())
      const sums = [balanceSat, feeSat, maxFeeBps].map(i64)
      const code = this.#module.call('vx_wallet_wp_p2mr_sweep', ...sums, ...place, i64(l2AgeMs), +limited)
      if (code === 0) return Effect.void
      const message = sweepRefusals[code] ?? `Vesk wp_p2mr_sweep refused sweep (code ${code})`
      return refusal(`wp_${code}`, this.#module.call('vx_wallet_wp_status', i64(code)), message)
    })

  admitExecutorLeg(said: ExecutorLeg): LegDecision {
    const caps = [said.perPayoutCapSat, said.perPubkeyDailyCapSat, said.globalDailyCapSat]
    const spent = [said.stateUtcDay, said.globalSpentSat, said.pubkeySpentSat]
    const codes = [payoutLegs.indexOf(said.leg) + 1, legVerdicts.indexOf(said.verdict) + 1]
    // The order is that of the export: caps, spent sums, leg and verdict, then amount and day. The
    // two flags stay outside, as they go in as plain numbers around the 64-bit values.
    const values = [...caps, ...spent, ...codes, said.amountSat, said.reqUtcDay].map(i64)
    return this.#decides('vx_wallet_es_admit_payout', +said.ownerArmed, ...values, +said.alreadyPaidLeg)
  }

  admitThreeLegSplit = (whole: number, worker: number, validator: number, author: number) =>
    this.#decides('vx_wallet_es_admit_three_leg_split', ...[whole, worker, validator, author].map(i64))
  isReceiptTruthful = (paid: boolean, amount: number, hasPayment: boolean) =>
    this.#says('vx_wallet_es_receipt_truthful', +paid, i64(amount), +hasPayment)

  backupCard(balance: number, known: Readonly<Record<'loggedIn' | 'backup' | 'counts' | 'mine' | 'later', boolean>>) {
    const { backup, counts, later, loggedIn, mine } = known
    // The order of the flags here is what counts, not that of the names taken out above. Swapping
    // two of them would give a wrong card without any error.
    return this.#module.call('vx_wallet_backup_card', i64(balance), +loggedIn, +backup, +counts, +mine, +later)
  }
  backupNewer = (one: number, other: number) => this.#says('vx_wallet_backup_newer', i64(one), i64(other))
  limitLocal = (amount: number, spent: number, limit: number, loggedIn: boolean) =>
    this.#module.call('vx_wallet_limit_local', i64(amount), i64(spent), i64(limit), +loggedIn)

  /**
   * The argument type is borrowed from the module's call method, since its own name isn't
   * exported.
   */
  #says(name: string, ...args: Parameters<PolicyModule['call']>[1][]): boolean {
    return this.#module.call(name, ...args) !== 0
  }

  #decides(name: string, ...args: Parameters<PolicyModule['call']>[1][]): LegDecision {
    // An unknown code is read as a refusal, so it can never release money.
    return legDecisions[this.#module.call(name, ...args)] ?? 'refuse_bad_input'
  }
}

/**
 * Both spending questions share this order, which has to match the parameters of their exports.
 */
const valuesOf = (said: Spending) =>
  [said.amountSats, said.feeSats, said.feeCapSats, said.dailyRemainingSats, said.nowSec, said.expiresAtSec].map(i64)

const refusal = (verdict: string, httpStatus: number, message: string) =>
  new WalletPolicyRefusedError({ verdict, httpStatus, writesReceipt: true, message })

export class WalletPolicy extends Context.Service<WalletPolicy, PolicyRules>()('@vantrelinc/wallet/WalletPolicy') {
  /**
   * The module is loaded when the layer is built. A file that can't be read or has the wrong ABI
   * version fails there, before any question can be asked.
   */
  static readonly layer = (file: string) =>
    Layer.effect(
      this,
      Effect.map(loadPolicyModule(file), (module) => new PolicyRules(module)),
    )
}
