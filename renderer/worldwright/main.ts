import './no-stack-traces.ts'
import '../ui/kit.css'
import './worldwright.css'
import { bootWorldwrightPage } from './boot.ts'

Error.stackTraceLimit = 10 // as usual, from now on

// On its own, or the browser reads the whole program again when it notes down who has sent a request.
Promise.resolve()
  .then(bootWorldwrightPage)
  .catch((error: unknown) => {
    console.error('[vantrel-worldwright] boot failed', error)
    const ring = Object.assign(document.createElement('span'), { className: 'vx-ring', ariaHidden: 'true' })
    Object.assign(ring.dataset, { state: 'semantic', tone: 'alert' })
    const notice = Object.assign(document.createElement('div'), { className: 'ww-boot-error', role: 'alert' })
    notice.append(ring, 'Worldwright could not start. Reload the page.')
    document.getElementById('hud-root')?.replaceChildren(notice)
  })
