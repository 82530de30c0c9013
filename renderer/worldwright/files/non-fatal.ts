import { messageOf } from '#shared/text/message-of.ts'

/** Reports a failure that the game carries on from. */
export function reportWorldwrightNonFatal(scope: string, failure: unknown, context?: string): void {
  console.warn(`[${context ? `${scope}:${context}` : scope}] ${messageOf(failure)}`)
}
