/** A script element that keeps the names of the bridge empty in a frame, before any other script can look there. */
export const lockScript = `<script>(${hideBridge})()</script>`

function hideBridge() {
  for (const name of ['VantrelDesktop', 'desktopCompatBridge']) {
    Object.defineProperty(globalThis, name, { value: undefined })
  }
}
