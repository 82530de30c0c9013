interface Polling<Value> {
  /** Null, or a failure, when it can't be had now. */
  readonly ask: () => Promise<Value | null>
  readonly isSame: (a: Value, b: Value) => boolean
  /** Doubles with each failure, up to four times as much. */
  readonly everyMs: number
}

/** Hears a value now and whenever it has changed. Call the result to end it. */
export function pollWithBackoff<Value>(
  { ask, isSame, everyMs }: Polling<Value>,
  hear: (value: Value) => void,
): () => void {
  let isStopped = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let last: { readonly value: Value } | undefined
  let delay = everyMs
  const read = async () => {
    const value = await ask().catch(() => null)
    if (isStopped) return
    delay = value === null ? Math.min(delay * 2, everyMs * 4) : everyMs
    if (value !== null && !(last && isSame(last.value, value))) {
      last = { value }
      hear(value)
    }
    timer = setTimeout(read, delay)
  }
  void read()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}
