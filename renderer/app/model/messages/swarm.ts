/** The way to the model files that people share. The screen's own messages belong to its component. */
export interface SwarmMessages {
  SwarmOpenedView: {}
  SwarmClosedView: {}
}
