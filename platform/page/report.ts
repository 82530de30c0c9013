/** Says on the console what failed; the page goes on without it. */
export function report(what: string, error: unknown): void {
  console.error(`${what} failed.`, error)
}

/** Runs code of a component's author, whose failure must not end what the page does around it. */
export function attempt(what: string, run: () => void): void {
  try {
    run()
  } catch (error) {
    report(what, error)
  }
}
