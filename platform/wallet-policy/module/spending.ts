// @ts-nocheck AssemblyScript, which has a compiler of its own
import { isPayable } from './amounts'

const ALLOW: i32 = 0
const NOT_READY: i32 = 1
const NEEDS_APPROVAL: i32 = 2
const BAD_AMOUNT: i32 = 3
const OVER_FEE_CAP: i32 = 4
const OVER_DAILY_LIMIT: i32 = 5
const EXPIRED: i32 = 6

/** Whether somebody who asks from outside may spend. */
export function vx_wallet_rpc_spend_admit(
  ready: i32,
  approved: i32,
  amount: i64,
  fee: i64,
  feeCap: i64,
  leftToday: i64,
  now: i64,
  expiresAt: i64,
): i32 {
  if (!ready) return NOT_READY
  if (!approved) return NEEDS_APPROVAL
  if (!isPayable(amount, fee)) return BAD_AMOUNT
  if (fee > feeCap) return OVER_FEE_CAP
  if (amount + fee > leftToday) return OVER_DAILY_LIMIT
  return now >= expiresAt ? EXPIRED : ALLOW
}

export function vx_wallet_rpc_http_status(code: i32): i32 {
  switch (code) {
    case ALLOW:
      return 200
    case NOT_READY:
      return 503
    case BAD_AMOUNT:
      return 400
    case EXPIRED:
      return 409
    default:
      return 403
  }
}

/** Before the wallet is ready nothing has been decided that could be written down. */
export function vx_wallet_rpc_writes_receipt(code: i32): i32 {
  return i32(code !== ALLOW && code !== NOT_READY)
}

const OK: i32 = 1
const UNAVAILABLE: i32 = 5

/** What a balance that somebody reports is worth: its status, … */
export function vx_wallet_wb_status(status: i64, sats: i64): i32 {
  return status >= OK && status <= UNAVAILABLE && sats >= 0 ? i32(status) : UNAVAILABLE
}

/** … and its satoshis, which count only while all is well. */
export function vx_wallet_wb_value(status: i64, sats: i64): i64 {
  return vx_wallet_wb_status(status, sats) === OK ? sats : 0
}

/** 0 within the limit of this computer, which holds only for who is signed out; 1 above it, 2 for an amount that can't be. */
export function vx_wallet_limit_local(amount: i64, spent: i64, limit: i64, loggedIn: i32): i32 {
  if (!isPayable(amount, spent)) return 2
  return i32(!loggedIn && amount + spent > limit)
}
