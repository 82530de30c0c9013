import { Option, Schema } from 'effect'
import { E2eeDeviceRecord, KeyBundleRecord, KeyEpochRecord } from './registry.ts'

/** The devices, key epochs and wrapped keys of an account that has no registry in the cloud. Nothing in it is secret. */
const LocalKeyLedger = Schema.Struct({
  devices: Schema.Array(E2eeDeviceRecord),
  epochs: Schema.Array(KeyEpochRecord),
  bundles: Schema.Array(KeyBundleRecord),
})
export interface LocalKeyLedger extends Schema.Schema.Type<typeof LocalKeyLedger> {}

const STORE_KEY = 'vx.e2ee.local_ledger.v1:'
const decode = Schema.decodeUnknownOption(Schema.fromJsonString(LocalKeyLedger))

/** Serve where the browser stores nothing. */
const remembered = new Map<string, LocalKeyLedger>()

export const loadLocalKeyLedger = (accountId: string): LocalKeyLedger =>
  readLedger(accountId) ?? remembered.get(accountId) ?? { devices: [], epochs: [], bundles: [] }

export function saveLocalKeyLedger(accountId: string, ledger: LocalKeyLedger): void {
  remembered.set(accountId, ledger)
  try {
    localStorage.setItem(STORE_KEY + accountId, JSON.stringify(ledger))
  } catch {
    // It is remembered until the page is left.
  }
}

function readLedger(accountId: string): LocalKeyLedger | null {
  try {
    return Option.getOrNull(decode(localStorage.getItem(STORE_KEY + accountId)))
  } catch {
    return null // the page may not store anything
  }
}
