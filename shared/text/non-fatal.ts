import { messageOf } from './message-of.ts'
import { redactSecrets } from './redact.ts'

/** Reports a failure that the caller carries on from. A line appears only while error debugging is on. */
export function logNonFatalError(scope: string, error: unknown, context?: string): void {
  if (isErrorDebugEnabled()) console.debug(nonFatalLine(scope, error, context))
}

/** What is written of such a failure, without secrets. */
export const nonFatalLine = (scope: string, error: unknown, context?: string): string =>
  `[${scope}] non-fatal error${context ? ` (${context})` : ''}: ${redactSecrets(messageOf(error))}`

/** `VX_DEBUG_ERRORS`, or `DEBUG` when that isn't set; a page has a flag on its window instead. */
export function isErrorDebugEnabled(): boolean {
  const { process, __VX_DEBUG_ERRORS__ } = globalThis as {
    process?: { env?: Record<string, string | undefined> }
    __VX_DEBUG_ERRORS__?: unknown
  }
  if (!process?.env) return Boolean(__VX_DEBUG_ERRORS__)
  const value = process.env.VX_DEBUG_ERRORS ?? process.env.DEBUG ?? ''
  return value === '1' || value === 'true' || value.includes('vantrel')
}
