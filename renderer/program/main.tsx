/*
 * Starts the page: it dresses the document, installs the page-wide helpers, and mounts either the
 * whole application or, if the address asks for it, one pane alone. Both get the same commands and
 * cloud services, but a popout takes `CloudWriter.elsewhere` in place of the usual writer.
 */
import '../ui/kit.css'
import { Layer } from 'effect'
import { mount } from '#platform/page/index.ts'
import { appCommands } from '../app/commands/app-commands.ts'
import { CloudWriter } from '../app/commands/cloud-writer.ts'
import { UnsentStore } from '../app/commands/unsent.ts'
import { installWindowFocusTracker } from '../ui/headless/window-focus.ts'
import { cloudServices } from './cloud-services.ts'
import { dressDocument, findDesktopWindow, readPageFacts } from './desktop-window.ts'
import { clearForPopout, popoutOf, vantrelPopout } from './popout.tsx'
import { registerServiceWorker } from './register-service-worker.ts'
import { installScrollRestoration } from './scroll-restoration.ts'
import { VantrelApp } from './vantrel-app.tsx'

const desktop = findDesktopWindow()
// Runs before `mount`, so theme and sidebar width are set when the first view is drawn.
dressDocument(desktop)
installWindowFocusTracker()
installScrollRestoration()
registerServiceWorker()
const popout = popoutOf(new URLSearchParams(location.search))
// Empties the same `app` element that `mount` fills next, so it can't come later.
if (popout) clearForPopout(popout)
mount(
  popout ? vantrelPopout(popout) : VantrelApp,
  document.getElementById('app')!,
  { page: readPageFacts(desktop) },
  appCommands.pipe(
    Layer.provideMerge(UnsentStore.layer),
    Layer.provideMerge(Layer.merge(cloudServices, popout ? CloudWriter.elsewhere : CloudWriter.layer)),
  ),
)
