// @ts-nocheck AssemblyScript, which has a compiler of its own
import { isPayable } from './amounts'
import { putNumber } from './areas'

// The way of a payment.
const IDLE: i32 = 0
const QUOTED: i32 = 1
const SENDING: i32 = 2
const SUCCEEDED: i32 = 3
const NOT_SENT: i32 = 4
const UNKNOWN: i32 = 5

const QUOTE: i32 = 0
const CONFIRM: i32 = 1
const CANCEL: i32 = 2
const EXPIRE: i32 = 3
const SENT: i32 = 4
const FAILED: i32 = 5
const TIMED_OUT: i32 = 6
const DONE: i32 = 7

const SEND: i32 = 0
const OVER_CAP: i32 = 1
const OVER_LIMIT: i32 = 2
const EXPIRED: i32 = 3
const BAD_AMOUNT: i32 = 4
const BUSY: i32 = 5

/** Whether a quote may be paid now. */
export function vx_wallet_may_send(
  state: i32,
  amount: i64,
  fee: i64,
  feeCap: i64,
  leftToday: i64,
  now: i64,
  expiresAt: i64,
): i32 {
  if (state !== QUOTED) return BUSY
  if (!isPayable(amount, fee)) return BAD_AMOUNT
  if (now >= expiresAt) return EXPIRED
  if (fee > feeCap) return OVER_CAP
  return amount + fee > leftToday ? OVER_LIMIT : SEND
}

/** The state after an event, below 0 where the event doesn't belong. Also counts quotes and attempts to send. */
export function vx_wallet_flow_step(state: i64, quotes: i64, sends: i64, event: i64): i32 {
  const next = stateAfter(i32(state), i32(event))
  if (next < 0) return next
  putNumber(0, next)
  putNumber(1, quotes + i64(event === QUOTE))
  putNumber(2, sends + i64(event === CONFIRM))
  return next
}

function stateAfter(state: i32, event: i32): i32 {
  switch (state) {
    case IDLE:
      return event === QUOTE ? QUOTED : -1
    case QUOTED:
      if (event === QUOTE) return QUOTED
      if (event === CONFIRM) return SENDING
      return event === CANCEL || event === EXPIRE ? IDLE : -1
    case SENDING:
      if (event === TIMED_OUT) return UNKNOWN
      return settled(event)
    case UNKNOWN: // until somebody learns how it went
      return settled(event)
    case SUCCEEDED:
    case NOT_SENT:
      return event === DONE ? IDLE : -1
    default:
      return -1
  }
}

function settled(event: i32): i32 {
  if (event === SENT) return SUCCEEDED
  return event === FAILED ? NOT_SENT : -1
}
