import { parseRecord, textOf } from '#shared/json/fields.ts'

const KEY = 'vx.wallet.open-payments'
const MOST = 100

export interface Payable {
  readonly destination: string
  readonly amountSats?: number
}

/**
 * The key of a payment: the same one each time until it has been seen to go out, also after the page is loaded again. So
 * who tries again after "pending" learns how the first attempt went, and doesn't pay twice.
 */
export function openPayment(payable: Payable): string {
  const open = readOpen()
  const name = nameOf(payable)
  const key = textOf(open.find(([other]) => other === name)?.[1]) ?? crypto.randomUUID()
  save([...open.filter(([other]) => other !== name), [name, key]])
  return key
}

/** It has gone out. The next one like it is another payment. */
export function closePayment(payable: Payable): void {
  save(readOpen().filter(([name]) => name !== nameOf(payable)))
}

const nameOf = ({ amountSats = 0, destination }: Payable) => `${amountSats} ${destination}`

type Entry = readonly [name: string, key: unknown]

/** For a browser that keeps nothing for this page. */
let unsaved: readonly Entry[] = []

function readOpen(): readonly Entry[] {
  try {
    return Object.entries(parseRecord(localStorage.getItem(KEY) ?? '') ?? {})
  } catch {
    return unsaved
  }
}

function save(open: readonly Entry[]): void {
  unsaved = open.slice(-MOST)
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(unsaved)))
  } catch {
    // It holds until the page is loaded again.
  }
}
