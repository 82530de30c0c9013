// @ts-nocheck AssemblyScript, which has a compiler of its own
import { isPayable } from './amounts'
import { BECH32M, groupAt, groupCount, lowerAt, readBech32 } from './bech32'

const ADMITTED: i32 = 0
const NEEDS_STEP_UP: i32 = 1
const LIMITED_SESSION: i32 = 2
const BAD_AMOUNT: i32 = 3
const LEAVES_DUST: i32 = 19
const OVER_FEE_CAP: i32 = 20
const BAD_ADDRESS: i32 = 21

/** A second factor counts for five minutes. */
const STEP_UP_HOLDS_MS: i64 = 300000
const WHOLE_BPS: i64 = 10000
/** Less than that nobody passes on. */
const DUST: i64 = 546

/** Whether all money may go to an address that quantum computers can't open, at such a fee. */
export function vx_wallet_wp_p2mr_sweep(
  balance: i64,
  fee: i64,
  maxFeeBps: i64,
  offset: i32,
  length: i32,
  stepUpAgeMs: i64,
  limited: i32,
): i32 {
  if (stepUpAgeMs < 0 || stepUpAgeMs > STEP_UP_HOLDS_MS) return NEEDS_STEP_UP
  if (limited) return LIMITED_SESSION
  if (!isPayable(balance, fee) || maxFeeBps < 0 || maxFeeBps > WHOLE_BPS) return BAD_AMOUNT
  if (!isSafeAddress(offset, length)) return BAD_ADDRESS
  if (fee * WHOLE_BPS > balance * maxFeeBps) return OVER_FEE_CAP
  return balance - fee < DUST ? LEAVES_DUST : ADMITTED
}

/** `bc1z…`: version 2 and 32 bytes (BIP 360). */
function isSafeAddress(offset: i32, length: i32): bool {
  if (readBech32(offset, length, BECH32M) !== 2) return false
  const isMainnet = lowerAt(offset) === 0x62 && lowerAt(offset + 1) === 0x63
  const hasNoRest = (groupAt(52) & 15) === 0
  return isMainnet && groupCount === 53 && groupAt(0) === 2 && hasNoRest
}

export function vx_wallet_wp_status(code: i64): i32 {
  if (code === ADMITTED) return 200
  if (code === NEEDS_STEP_UP) return 401
  return code === LIMITED_SESSION ? 403 : 400
}
