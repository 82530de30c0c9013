import type { Session } from '../browser/pipe.ts'

export interface EvaluateOptions {
  /** Without it the script runs among the page's own. */
  contextId?: string
  userGesture?: boolean
}

/** Runs a script in a page, awaits its promise and gives its result as plain JSON data. */
export async function evaluate<T>(session: Session, script: string, options: EvaluateOptions = {}): Promise<T> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: script,
    uniqueContextId: options.contextId,
    userGesture: options.userGesture,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value as T
}
