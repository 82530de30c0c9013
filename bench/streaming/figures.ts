/** How a page copes with a reply that streams into a long transcript. */
export interface StreamingFigures {
  readonly mountMs: number
  /** From one frame to the next, in the median. */
  readonly frameMs: number
  /** Updates, drawing, layout and painting of one frame, in the median. */
  readonly workMs: number
  /** The same for the slowest 5 in 100. */
  readonly slowWorkMs: number
}
