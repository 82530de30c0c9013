/** Fails with `reason` when it takes longer. */
export async function within<Result>(limitMs: number, work: Promise<Result>, reason: string): Promise<Result> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error(reason)), limitMs)
  try {
    return await Promise.race([work, late.promise])
  } finally {
    clearTimeout(timer)
  }
}
