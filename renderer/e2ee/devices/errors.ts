import { Data } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'

/** A key is missing or doesn't open what it should. */
export class E2eeKeyError extends Data.TaggedError('E2eeKeyError')<{
  operation: string
  reason: string
  message: string
}> {}

/** A device isn't what it would have to be. */
export class E2eeDeviceError extends Data.TaggedError('E2eeDeviceError')<{
  deviceId: string
  code: string
  reason: string
  message: string
}> {}

/** The account's key epochs don't fit. */
export class E2eeEpochError extends Data.TaggedError('E2eeEpochError')<{
  currentEpoch: number
  minWriteEpoch?: number
  reason: string
  message: string
}> {}

/** Anything else that went wrong. */
export class E2eeSecurityError extends Data.TaggedError('E2eeSecurityError')<{
  operation: string
  reason: string
  message: string
}> {}

export type E2eeError = E2eeKeyError | E2eeDeviceError | E2eeEpochError | E2eeSecurityError

const kinds = [E2eeKeyError, E2eeDeviceError, E2eeEpochError, E2eeSecurityError]

export function toE2eeError(operation: string, error: unknown): E2eeError {
  const isKnown = (failure: unknown): failure is E2eeError => kinds.some((kind) => failure instanceof kind)
  if (isKnown(error)) return error
  const message = messageOf(error)
  return new E2eeSecurityError({ operation, reason: message, message })
}
