// @ts-nocheck AssemblyScript, which has a compiler of its own

const NOTHING: i32 = 0
const LOG_IN: i32 = 1
const BACK_UP: i32 = 2
const BACK_UP_ANEW: i32 = 3

/** What a person is reminded of. A backup counts when it is whole, and is theirs when the account has made it. */
export function vx_wallet_backup_card(
  balance: i64,
  loggedIn: i32,
  backup: i32,
  counts: i32,
  mine: i32,
  later: i32,
): i32 {
  if (balance <= 0 || later) return NOTHING
  if (!loggedIn) return LOG_IN
  if (!backup) return BACK_UP
  return counts && mine ? NOTHING : BACK_UP_ANEW
}

export function vx_wallet_backup_newer(one: i64, other: i64): i32 {
  return i32(one > other)
}
