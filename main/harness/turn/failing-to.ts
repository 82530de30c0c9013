import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** For what only helps: a failure costs the turn a section, not its answer. */
export async function failingTo<Value>(instead: Value, what: string, look: () => Promise<Value>): Promise<Value> {
  try {
    return await look()
  } catch (error) {
    logNonFatalError('promptAndContextHooks', error, what)
    return instead
  }
}
