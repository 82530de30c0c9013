/** How the page opens a long conversation. */
export interface OpeningFigures {
  /** From the click until the newest message is painted. */
  readonly openMs: number
  /** From the click until all messages are there. */
  readonly wholeMs: number
  /** The longest time that the page didn't react meanwhile. */
  readonly longestTaskMs: number
}

/** How it copes with a reply that streams into it. */
export interface StreamingFigures {
  /** Updates, drawing, layout and painting of a frame that shows more of the reply, in the median. */
  readonly workMs: number
  /** The same for the slowest 5 in 100. */
  readonly slowWorkMs: number
  /** From a key in the composer until its letter is painted, in the median. */
  readonly keyMs: number
}

/** In milliseconds of processor time a second. */
export interface RestFigures {
  /** With the long conversation open. */
  restMs: number
  /** With an empty page. */
  emptyRestMs: number
}
