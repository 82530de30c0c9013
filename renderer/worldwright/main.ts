import '../ui/kit.css'
import './worldwright.css'
import { bootWorldwrightPage } from './boot.ts'

bootWorldwrightPage().catch((error: unknown) => {
  console.error('[vantrel-worldwright] boot failed', error)
  const ring = Object.assign(document.createElement('span'), { className: 'vx-ring', ariaHidden: 'true' })
  Object.assign(ring.dataset, { state: 'semantic', tone: 'alert' })
  const notice = Object.assign(document.createElement('div'), { className: 'ww-boot-error', role: 'alert' })
  notice.append(ring, 'Worldwright could not start. Reload the page.')
  document.getElementById('hud-root')?.replaceChildren(notice)
})
