/** What the wallet uses of the Breez Spark SDK, as of its version 0.19. It isn't installed with the program. */
export interface SparkSdk {
  defaultConfig(network: SdkNetwork): SdkConfig
  defaultServerConfig?(network: SdkNetwork): SdkConfig
  connect(request: {
    readonly config: SdkConfig
    readonly seed: { readonly type: 'mnemonic'; readonly mnemonic: string }
    readonly storageDir: string
  }): Promise<SdkWallet>
}

export type SdkNetwork = 'mainnet' | 'regtest'

/** Has more settings, which stay as they are. */
export interface SdkConfig {
  apiKey?: string
  preferSparkOverLightning?: boolean
  lnurlDomain?: string
  crossChainConfig?: unknown
  stableBalanceConfig?: unknown
  realTimeSyncServerUrl?: unknown
}

export interface SdkWallet {
  disconnect(): Promise<void>
  getInfo(request: object): Promise<{ readonly balanceSats: SdkAmount }>
  receivePayment(request: { readonly paymentMethod: SdkReceiveMethod }): Promise<{
    readonly paymentRequest: string
    readonly feeSats?: SdkAmount
    readonly fee?: SdkAmount
  }>
  prepareSendPayment(request: {
    readonly paymentRequest: { readonly type: 'input'; readonly input: string }
    readonly amount?: bigint
  }): Promise<SdkPrepared>
  sendPayment(request: {
    readonly prepareResponse: SdkPrepared
    readonly idempotencyKey: string
  }): Promise<{ readonly payment: SdkPayment }>
  getPayment?(request: { readonly paymentId: string }): Promise<{ readonly payment?: SdkPayment }>
  listPayments(request: { readonly limit: number; readonly sortAscending: boolean }): Promise<{
    readonly payments: readonly SdkPayment[]
  }>
  syncWallet(request: object): Promise<unknown>
}

/** The SDK tells some amounts as numbers, some as big ones, and the fee of a Spark payment as text. */
export type SdkAmount = number | bigint | string | undefined

export type SdkReceiveMethod =
  | { readonly type: 'sparkAddress' | 'bitcoinAddress' }
  | { readonly type: 'bolt11Invoice'; readonly description: string; readonly amountSats?: number }

export interface SdkPrepared {
  readonly amount?: SdkAmount
  /** Only for payments in something else than bitcoin. */
  readonly tokenIdentifier?: string
  readonly paymentMethod?: {
    readonly type?: string
    readonly feeSats?: SdkAmount
    readonly fee?: SdkAmount
    readonly feeQuote?: {
      readonly speedFast?: { readonly userFeeSat?: SdkAmount; readonly l1BroadcastFeeSat?: SdkAmount }
    }
    readonly lightningFeeSats?: SdkAmount
    readonly sparkTransferFeeSats?: SdkAmount
  }
}

export interface SdkPayment {
  readonly id: string
  readonly amount?: SdkAmount
  readonly fees?: SdkAmount
  readonly timestamp?: SdkAmount
  readonly status?: string
  readonly details?: { readonly htlcDetails?: { readonly paymentHash?: string; readonly preimage?: string } }
}

export const SPARK_SDK = '@breeztech/breez-sdk-spark'

/** A name that isn't written in place: the build would look for the package. */
export const importSparkSdk = (name: string = SPARK_SDK): Promise<SparkSdk> => import(/* @vite-ignore */ name)

export function numberFrom(amount: SdkAmount, fallback = 0): number {
  const isFilled = amount !== undefined && amount !== ''
  const value = isFilled ? Number(amount) : Number.NaN
  return Number.isFinite(value) ? value : fallback
}

/** What a payment costs beside its amount. */
export function feeOf({ paymentMethod: method }: SdkPrepared): number {
  if (!method) return 0
  const told = method.feeSats ?? method.fee
  if (told !== undefined) return numberFrom(told)
  const fast = method.feeQuote?.speedFast
  if (fast) return numberFrom(fast.userFeeSat) + numberFrom(fast.l1BroadcastFeeSat)
  return numberFrom(method.lightningFeeSats) + numberFrom(method.sparkTransferFeeSats)
}
