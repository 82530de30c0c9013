import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** Who is at the computer leaves when they log out, lose their login, or another account takes their place. */

const endings = new Set<() => void>()
let leaving = new AbortController()

/**
 * State that belongs to the person at the computer, made anew for each. What works or remembers words outside a turn lives
 * in it. `end` stops what works there:
 *
 *     readonly #jobs = personal(() => new Map<string, Job>(), () => this.stopAll())
 *     this.#jobs().set(job.id, job)
 *
 * While `end` runs, the state is still the old one; whatever runs later finds the new one. So keep it in a constant across an
 * `await`.
 */
export function personal<State extends object>(initial: () => State, end?: (state: State) => void): () => State {
  let state: State | undefined
  endings.add(() => {
    const left = state
    try {
      if (left) end?.(left)
    } finally {
      state = undefined
    }
  })
  return () => (state ??= initial())
}

/**
 * Comes when the person leaves for whom something begins now. Ask for it before the first `await`, and look at it again
 * afterwards: otherwise what was just beginning begins for the next person.
 */
export const untilLeft = (): AbortSignal => leaving.signal

/** For the auth coordinator alone. */
export function personLeaves(): void {
  leaving.abort(new Error('The person has left.'))
  for (const end of endings) {
    try {
      end()
    } catch (error) {
      logNonFatalError('person', error, 'leave')
    }
  }
  leaving = new AbortController()
}
