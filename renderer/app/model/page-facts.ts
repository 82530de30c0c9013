/** What the page knows of the place it runs in. */
export interface PageFacts {
  /** It runs in a window of the desktop program. */
  readonly desktop: boolean
  /** At the moment there is room for one column only. */
  narrow(): boolean
}
