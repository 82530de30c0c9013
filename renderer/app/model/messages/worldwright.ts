/** The way into the building game. */
export interface WorldwrightMessages {
  RequestedWorldwright: {}
}
