import { type JsonRecord, listOf, recordOf } from '#shared/json/fields.ts'

/** The devices, key epochs and wrapped keys of an account that has no registry in the cloud. Nothing in it is secret. */
export interface LocalKeyLedger {
  devices: JsonRecord[]
  epochs: JsonRecord[]
  bundles: JsonRecord[]
}

const STORE_KEY = 'vx.e2ee.local_ledger.v1:'

/** Serve where the browser stores nothing. */
const remembered = new Map<string, LocalKeyLedger>()

/** The caller may change it, and then saves it. */
export function loadLocalKeyLedger(accountId: string): LocalKeyLedger {
  const ledger = readLedger(accountId) ?? remembered.get(accountId) ?? { devices: [], epochs: [], bundles: [] }
  remembered.set(accountId, ledger)
  return ledger
}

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
    const stored = recordOf(JSON.parse(localStorage.getItem(STORE_KEY + accountId) ?? ''))
    const lists = [stored?.devices, stored?.epochs, stored?.bundles]
    if (!lists.every(Array.isArray)) return null
    const [devices, epochs, bundles] = lists.map((list) => listOf(list, recordOf))
    return { devices: devices!, epochs: epochs!, bundles: bundles! }
  } catch {
    return null
  }
}
