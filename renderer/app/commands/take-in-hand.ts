/** A window that is closed or loaded again lets go of its records a moment later. */
const MOST_TRIES = 5
const PAUSE_MS = 50

/** Null when another window has the record in hand. Call the result to let go of it; a window that ends does so by itself. */
export async function takeInHand(id: string): Promise<(() => void) | null> {
  for (let tries = 1; ; tries++) {
    const letGo = await tryToTake(id)
    if (letGo || tries === MOST_TRIES) return letGo
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
  }
}

const tryToTake = (id: string) =>
  new Promise<(() => void) | null>((resolve, reject) => {
    const hold = (lock: Lock | null) => (lock ? new Promise<void>((letGo) => resolve(letGo)) : resolve(null))
    navigator.locks.request(`vantrel/unsent:${id}`, { ifAvailable: true }, hold).catch(reject)
  })
