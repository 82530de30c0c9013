/**
 * Writes one state of a thing at a time. What comes while one is being written replaces what waits, so that a key held
 * down doesn't fill a queue. The promise is fulfilled when this state, or a newer one, has been written.
 */
export function newestOnly<State>(keyOf: (state: State) => string, write: (state: State) => Promise<void>) {
  interface Writing {
    readonly state: State
    readonly done: Promise<void>
    next?: { state: State; done: Promise<void> }
  }
  const running = new Map<string, Writing>()

  const start = (key: string, state: State): Promise<void> => {
    const done = write(state).finally(() => {
      if (!running.get(key)?.next) running.delete(key)
    })
    running.set(key, { state, done })
    return done
  }

  return {
    save(state: State): Promise<void> {
      const key = keyOf(state)
      const current = running.get(key)
      if (!current) return start(key, state)
      if (current.next) {
        current.next.state = state
        return current.next.done
      }
      const next = { state, done: Promise.resolve() }
      next.done = current.done.catch(() => {}).then(() => start(key, next.state))
      current.next = next
      return next.done
    },
    /** What isn't written yet: who reads meanwhile would find an older state. */
    unwritten(key: string): State | undefined {
      const current = running.get(key)
      return current?.next?.state ?? current?.state
    },
    /** For a page that is about to close: what waits is written now. */
    hurry(): void {
      for (const { next } of running.values()) if (next) void write(next.state).catch(() => {})
    },
  }
}
