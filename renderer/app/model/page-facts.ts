/** A window below this width has room for one column, in the style sheets too. */
export const NARROW_BELOW_PX = 768
/** Below this one, room for the conversation and one thing beside it. */
export const THREE_COLUMNS_FROM_PX = 960

/** What the page knows of the place it runs in. */
export interface PageFacts {
  /** It runs in a window of the desktop program. */
  readonly desktop: boolean
  /** At the moment there is room for one column only. */
  narrow(): boolean
}
