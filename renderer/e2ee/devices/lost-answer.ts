/**
 * The answer of a call, or nothing when the call has failed and was carried out all the same: an answer can get lost, and a
 * registry that is asked again refuses. Whoever took that for a failure would lose the keys that are in force now. `unsure` is
 * told when nobody can say.
 */
export async function unlessDone<Answer>(
  call: Promise<Answer>,
  isDone: () => Promise<boolean>,
  unsure?: Error,
): Promise<Answer | undefined> {
  try {
    return await call
  } catch (error) {
    const isKnownDone = await isDone().catch(() => null)
    if (isKnownDone) return undefined
    throw (isKnownDone === null && unsure) || error
  }
}
