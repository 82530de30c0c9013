import type {
  CompositorInfo,
  CompositorWindows,
  readSessionToken,
  readSignerPubkey,
  readVmmOrder,
  readVmmRunEvents,
  readVmmRuns,
  readVmmStop,
  SignerDomain,
  VantrelOsStatus,
  VmmOrder,
} from '../../contracts/vantrel-os.ts'

interface OfRun {
  runId: string
  stateDir?: string
}

/** Services of Vantrel OS. On other systems all but the status say that they can't be reached. */
export interface VantrelOsCalls {
  'vantrel-os:status'(): { status: VantrelOsStatus }
  'vantrel-os:signer-pubkey'(): ReturnType<typeof readSignerPubkey>
  'vantrel-os:signer-mint-session'(said: {
    domain?: SignerDomain
    scope?: string
    /** At most an hour. */
    ttlSeconds?: number
    /** The present one when left out. */
    grantEpoch?: number
  }): ReturnType<typeof readSessionToken>
  'vantrel-os:compositor-info'(): { info: CompositorInfo }
  'vantrel-os:compositor-list'(): Pick<CompositorWindows, 'session' | 'windows'>
  'vantrel-os:vmm-list-runs'(said: { stateDir?: string }): ReturnType<typeof readVmmRuns>
  'vantrel-os:vmm-order-run'(said: Omit<VmmOrder, 'egressPort'>): ReturnType<typeof readVmmOrder>
  'vantrel-os:vmm-read-run-events'(said: OfRun): ReturnType<typeof readVmmRunEvents>
  'vantrel-os:vmm-stop-run'(said: OfRun): ReturnType<typeof readVmmStop>
}
