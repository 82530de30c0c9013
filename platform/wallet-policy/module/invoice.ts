// @ts-nocheck AssemblyScript, which has a compiler of its own
import { MOST_SATS } from './amounts'
import { BYTES, putNumber, SCRATCH } from './areas'
import { BECH32, copyBytes, groupAt, groupCount, lowerAt, numberAt, readBech32 } from './bech32'

const VALID: i32 = 0
const BAD_TEXT: i32 = 1
const BAD_PREFIX: i32 = 2
const BAD_AMOUNT: i32 = 3
const TOO_SHORT: i32 = 4
const BAD_FIELD: i32 = 5
const NO_PAYMENT_HASH: i32 = 6

const BITCOIN: i32 = 1
const TESTNET: i32 = 2
const SIGNET: i32 = 3
const REGTEST: i32 = 4

const TIME_GROUPS: i32 = 7
const SIGNATURE_GROUPS: i32 = 104
const HASH_GROUPS: i32 = 52
/** Unless the invoice says otherwise. */
const EXPIRY: i64 = 3600

const PAYMENT_HASH: i32 = 1 // p
const EXPIRES_AFTER: i32 = 6 // x

/**
 * Reads a Lightning invoice (BOLT 11): its network, whether it names an amount, that amount in thousandths of a satoshi,
 * when it was made, after how many seconds it ends, and the payment's hash. Its signature is left to whoever pays.
 */
export function vx_wallet_bolt11_verify(offset: i32, length: i32): i32 {
  const prefix = readBech32(offset, length, BECH32)
  if (!prefix) return BAD_TEXT
  const network = networkOf(offset, prefix)
  if (!network) return BAD_PREFIX
  const amount = amountOf(offset + 2 + lettersOf(network), offset + prefix)
  if (amount < 0) return BAD_AMOUNT
  const end = groupCount - SIGNATURE_GROUPS
  if (end < TIME_GROUPS) return TOO_SHORT

  let hasHash = false
  let expiry = EXPIRY
  let at = TIME_GROUPS
  while (at < end) {
    if (at + 3 > end) return BAD_FIELD
    const field = groupAt(at)
    const size = <i32>numberAt(at + 1, 2)
    at += 3
    if (at + size > end) return BAD_FIELD
    if (field === PAYMENT_HASH && size === HASH_GROUPS && !hasHash) {
      copyBytes(at, size, BYTES)
      hasHash = true
    }
    if (field === EXPIRES_AFTER) {
      if (size > 10) return BAD_FIELD // thousands of years
      expiry = numberAt(at, size)
    }
    at += size
  }
  if (!hasHash) return NO_PAYMENT_HASH

  putNumber(0, network)
  putNumber(1, i64(amount > 0))
  putNumber(2, amount)
  putNumber(3, numberAt(0, TIME_GROUPS))
  putNumber(4, expiry)
  return VALID
}

function lettersOf(network: i32): i32 {
  if (network === REGTEST) return 4
  return network === SIGNET ? 3 : 2
}

/** `lnbc`, `lntb`, `lntbs` or `lnbcrt`, each with an amount behind it or none. */
function networkOf(offset: i32, prefix: i32): i32 {
  if (prefix < 4 || lowerAt(offset) !== 0x6c || lowerAt(offset + 1) !== 0x6e) return 0
  const first = lowerAt(offset + 2)
  const second = lowerAt(offset + 3)
  const third = prefix > 4 ? lowerAt(offset + 4) : 0
  if (first === 0x74 && second === 0x62) return third === 0x73 ? SIGNET : TESTNET
  if (first !== 0x62 || second !== 0x63) return 0
  return third === 0x72 && prefix > 5 && lowerAt(offset + 5) === 0x74 ? REGTEST : BITCOIN
}

/** Thousandths of a satoshi; 0 without an amount, below it when there is something else. */
function amountOf(start: i32, end: i32): i64 {
  if (start === end) return 0
  let value: i64 = 0
  let at = start
  for (; at < end; at++) {
    const digit = load<u8>(SCRATCH + at) - 0x30
    if (digit > 9) break
    value = value * 10 + digit
    if (value > MOST_SATS * 1000) return -1
  }
  if (at === start || value === 0) return -1
  const unit = at === end ? 0 : lowerAt(at)
  if (at + i32(unit !== 0) !== end) return -1
  // A pico-bitcoin is a tenth of the smallest amount.
  if (unit === 0x70) return value % 10 === 0 ? value / 10 : -1
  const worth = worthOf(unit)
  return worth > 0 && value <= (MOST_SATS * 1000) / worth ? value * worth : -1
}

/** Of one bitcoin, or of a thousandth, millionth or billionth of one. */
function worthOf(unit: i32): i64 {
  if (unit === 0) return 100000000000
  if (unit === 0x6d) return 100000000
  if (unit === 0x75) return 100000
  return unit === 0x6e ? 100 : 0
}
