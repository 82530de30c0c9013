import { Option, Schema } from 'effect'
import { GoalVerificationReceipt } from '#shared/contracts/goal-verification.ts'
import { parseRecord, recordOf, textOf } from '#shared/json/fields.ts'

export const GOAL_RECEIPT = 'goal_verification_receipt'

/** The receipt that an event is or holds as its text; null when there is none. */
export function readGoalVerificationReceipt(value: unknown): GoalVerificationReceipt | null {
  const event = recordOf(value)
  if (!event) return null
  const mayHoldOne = event.stopReason === GOAL_RECEIPT || event.kind === GOAL_RECEIPT || event.kind === 'unknown'
  return read(event) ?? (mayHoldOne ? read(parseRecord(textOf(event.text) ?? '')) : null)
}

const decode = Schema.decodeUnknownOption(GoalVerificationReceipt)
const read = (value: unknown) => Option.getOrNull(decode(value))
