// @ts-nocheck AssemblyScript, which has a compiler of its own
import { isPayable } from './amounts'
import { SCRATCH } from './areas'

const MOONPAY: usize = memory.data<u8>([
  0x68, 0x74, 0x74, 0x70, 0x73, 0x3a, 0x2f, 0x2f, 0x62, 0x75, 0x79, 0x2e, 0x6d, 0x6f, 0x6f, 0x6e, 0x70, 0x61, 0x79,
  0x2e, 0x63, 0x6f, 0x6d, 0x2f,
]) // https://buy.moonpay.com/
const CASH_APP: usize = memory.data<u8>([
  0x68, 0x74, 0x74, 0x70, 0x73, 0x3a, 0x2f, 0x2f, 0x63, 0x61, 0x73, 0x68, 0x2e, 0x61, 0x70, 0x70, 0x2f,
]) // https://cash.app/

/** A page that sells bitcoin: it has to be the seller's, and name the address that the bitcoin go to. */
export function vx_wallet_moonpay_page(page: i32, pageLength: i32, address: i32, addressLength: i32): i32 {
  if (!startsWith(page, pageLength, MOONPAY, 24) || addressLength < 1) return 0
  for (let at = page; at + addressLength <= page + pageLength; at++) {
    if (memory.compare(SCRATCH + at, SCRATCH + address, addressLength) === 0) return 1
  }
  return 0
}

/** The same of another seller, for an amount and what has been bought today, in satoshis. */
export function vx_wallet_cashapp_page(page: i32, pageLength: i32, amount: i64, bought: i64): i32 {
  return i32(startsWith(page, pageLength, CASH_APP, 17) && isPayable(amount, bought))
}

function startsWith(offset: i32, length: i32, beginning: usize, size: i32): bool {
  return length >= size && memory.compare(SCRATCH + offset, beginning, size) === 0
}
