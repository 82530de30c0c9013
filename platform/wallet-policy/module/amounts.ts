// @ts-nocheck AssemblyScript, which has a compiler of its own

/** All bitcoin that there will ever be. Sums of two amounts below it can't overflow. */
export const MOST_SATS: i64 = 2100000000000000

/** A quote that is this close to its end is about to expire. */
const EXPIRES_SOON: i64 = 60

/** Whether a payment of this amount and fee can exist. */
export function isPayable(amount: i64, fee: i64): bool {
  return amount > 0 && amount <= MOST_SATS && fee >= 0 && fee <= MOST_SATS
}

export function vx_wallet_sat_to_msat(sats: i64): i64 {
  return sats * 1000
}

/** Thousandths of a satoshi in whole ones: what somebody owes is rounded up, … */
export function vx_wallet_msat_up(msat: i64): i64 {
  return msat / 1000 + i64(msat % 1000 > 0)
}

/** … and what they get is rounded down. */
export function vx_wallet_msat_down(msat: i64): i64 {
  return msat / 1000 - i64(msat % 1000 < 0)
}

export function vx_wallet_fee_high(amount: i64, fee: i64): i32 {
  return i32(amount > 0 && fee > vx_wallet_claim_fee_max(amount))
}

export function vx_wallet_expiring(now: i64, expiresAt: i64): i32 {
  return i32(expiresAt - now < EXPIRES_SOON)
}

/** The most that may be paid for getting hold of an amount: a twentieth of it. */
export function vx_wallet_claim_fee_max(amount: i64): i64 {
  return amount > 0 ? amount / 20 : 0
}
