import { recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { errorCodes } from '../../../acp/errors.ts'

/** The agent wants its person to sign in first. */
export function isAuthRequiredError(error: unknown): boolean {
  const failure = recordOf(error)
  if (!failure) return false
  if (failure.code === errorCodes.authRequired.code || isAuthRequiredError(failure.cause)) return true
  return new RegExp(`${errorCodes.authRequired.code}\\b|authentication required`, 'i').test(messageOf(error))
}

/** The maker's service doesn't know the person, or doesn't let them in. */
export function isAntigravityAccessDenied(error: unknown): boolean {
  const { stderr, stdout } = recordOf(error) ?? {}
  const text = [messageOf(error), stderr, stdout].join('\n')
  return isAuthRequiredError(error) || denial.test(text)
}

const denial =
  /\b(?:PERMISSION_DENIED|UNAUTHENTICATED|AUTH_REQUIRED|not\s+(?:logged|signed)\s+in|authentication\s+required|sign\s+in\s+required|access\s+denied|http\s*40[13])\b/i
