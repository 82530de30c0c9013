// @ts-nocheck AssemblyScript, which has a compiler of its own
import { isPayable } from './amounts'

const RELEASE: i32 = 0
const HOLD_OWNER: i32 = 1
const WITHHOLD_FAILED: i32 = 2
const REFUSE_DUPLICATE: i32 = 3
const REFUSE_BAD_INPUT: i32 = 4

/** Worker, validator and author. */
const LEGS: i64 = 3
const FAILED: i64 = 3
const UNVERIFIED: i64 = 4

/** Whether one of the three who took part in some work is paid for it. What is above a limit waits for the owner. */
export function vx_wallet_es_admit_payout(
  ownerArmed: i32,
  capEach: i64,
  capDailyEach: i64,
  capDailyAll: i64,
  countedDay: i64,
  spentAll: i64,
  spentEach: i64,
  leg: i64,
  verdict: i64,
  amount: i64,
  day: i64,
  alreadyPaid: i32,
): i32 {
  const isKnown = leg >= 1 && leg <= LEGS && verdict >= 1 && verdict <= UNVERIFIED && day >= countedDay
  if (!isKnown || !isPayable(amount, spentAll) || !isPayable(amount, spentEach)) return REFUSE_BAD_INPUT
  if (alreadyPaid) return REFUSE_DUPLICATE
  if (verdict === FAILED) return WITHHOLD_FAILED
  const isSameDay = day === countedDay
  const isWithin =
    amount <= capEach &&
    amount + (isSameDay ? spentEach : 0) <= capDailyEach &&
    amount + (isSameDay ? spentAll : 0) <= capDailyAll
  return ownerArmed && isWithin && verdict !== UNVERIFIED ? RELEASE : HOLD_OWNER
}

/** The three shares have to make up the whole. */
export function vx_wallet_es_admit_three_leg_split(whole: i64, worker: i64, validator: i64, author: i64): i32 {
  const isFair = isPayable(whole, worker) && isPayable(whole, validator) && isPayable(whole, author)
  return isFair && worker + validator + author === whole ? RELEASE : REFUSE_BAD_INPUT
}

/** A receipt that says "paid" names an amount and a payment; any other names no amount. */
export function vx_wallet_es_receipt_truthful(paid: i32, amount: i64, hasPayment: i32): i32 {
  return i32(paid ? amount > 0 && hasPayment !== 0 : amount === 0)
}
