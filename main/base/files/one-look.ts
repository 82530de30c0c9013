/** Stands for the look that is being taken just now. */
let look: object | null = null

/**
 * Composes an answer for which the disk is asked only once for each file, however many of its parts want to know. The
 * next answer asks anew, so that what people put there counts at once.
 */
export function inOneLook<Answer>(compose: () => Answer): Answer {
  if (look) return compose()
  look = {}
  try {
    return compose()
  } finally {
    look = null
  }
}

/** A question to the disk that isn't put again during a look. Outside of one it always is. */
export function askedOnce<Answer>(ask: (place: string) => Answer): (place: string) => Answer {
  let known = new Map<string, { readonly answer: Answer }>()
  let knownFor: object | null = null
  return (place) => {
    if (!look) return ask(place)
    if (knownFor !== look) {
      known = new Map()
      knownFor = look
    }
    const before = known.get(place)
    if (before) return before.answer
    const answer = ask(place)
    known.set(place, { answer })
    return answer
  }
}
