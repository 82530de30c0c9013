import { createCompatBridge } from './compat-bridge.ts'
import { createDesktopBridge } from './desktop-bridge.ts'
import { resolveBridgeState } from './resolve-state.ts'
import { createWorldwrightHost } from './worldwright-host.ts'

// Runs in every page before the page's own scripts. What the program's pages may ask of the main process is defined
// here, on `window`. Any other page gets nothing.
const state = resolveBridgeState(shellPort)
if (state) {
  const desktop = createDesktopBridge(shellPort, state)
  expose('VantrelDesktop', desktop)
  expose('desktopCompatBridge', createCompatBridge(shellPort.platform, desktop))
  expose('__VANTREL_WORLDWRIGHT_HOST__', createWorldwrightHost(shellPort))
}

/** For good: no script can replace it, nor anything in it. */
function expose(name: string, object: object) {
  Object.defineProperty(window, name, { value: freezeAll(object), enumerable: true })
}

function freezeAll(whole: object): object {
  for (const part of Object.values(whole)) {
    if (typeof part === 'object' && part !== null) freezeAll(part)
  }
  return Object.freeze(whole)
}
