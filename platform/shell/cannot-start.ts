/** The program can't start. The message tells people what to do, and no stack buries it. */
export class CannotStart extends Error {
  constructor(message: string) {
    super(message)
    this.stack = undefined
  }
}

export function cannotKeepDataIn(place: string, error: unknown): CannotStart {
  const reason = error instanceof Error ? error.message : error
  return new CannotStart(
    `The program can't keep its data in ${place} (${reason}). See to it that the disk has room and that you may write there, then start it again.`,
  )
}
