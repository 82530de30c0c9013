import type { PayloadCheck } from '../../../host/ipc/payload-checks.ts'

/** The value of a payload, or a refusal in the check's words. */
export function checked<Value>(check: PayloadCheck<Value>): Value {
  if (check.ok) return check.value
  throw new Error(check.error)
}
