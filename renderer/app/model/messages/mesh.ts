/** The way to the network of computers that lend each other their power. The page's own messages belong to it. */
export interface MeshMessages {
  MeshOpenedView: {}
  MeshClosedView: {}
}
