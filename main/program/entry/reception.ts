import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import type { AgentAck } from '#shared/ipc/events.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { getDesktopLogger } from '../../base/logger.ts'
import { getDesktopStore } from '../../base/settings/desktop-store.ts'
import { desktopShell } from '../../base/shell.ts'
import { createTrustedIpcHandlers } from '../../host/ipc/trusted-handlers.ts'
import { bringForward } from '../../host/windows/bring-forward.ts'
import { readStateSummary } from '../../host/windows/initial-state.ts'
import type { BootedDesktop } from '../booted-desktop.ts'

/**
 * Takes what pages say and what the program is called for, from the first moment on. It's passed on, in the order in
 * which it came, as soon as somebody is there who can act on it.
 */
export class Reception {
  readonly #booted = Promise.withResolvers<BootedDesktop>()

  constructor() {
    const { ipc } = desktopShell
    const booted = this.#booted.promise
    const handlers = createTrustedIpcHandlers({
      getInitialState: () => ({ ...readStateSummary(), colorTheme: getDesktopStore().getPrefs().colorTheme }),
      handleIdeInvoke: (request) => booted.then((desktop) => desktop.handleIdeInvoke(request)),
      handleMessage: (payload, sender) => void booted.then((desktop) => desktop.handleMessage(payload, sender)),
      onUntrustedSender: (channel, url = '(none)') =>
        getDesktopLogger().warn('security', `Rejected IPC ${channel} from untrusted sender: ${url}`),
    })
    ipc.handle(DesktopIpcChannels.GET_INITIAL_STATE, handlers.getInitialState)
    ipc.handle(DesktopIpcChannels.IDE_INVOKE, handlers.ideInvoke)
    ipc.on(DesktopIpcChannels.MESSAGE, handlers.message)
  }

  openLink(link: string): void {
    void this.#booted.promise.then((desktop) => desktop.handleIncomingDeepLink(link))
  }

  /** Opens the link in a command line, if there is one. */
  openLinkIn(args: readonly string[]): void {
    const link = args.find((arg) => arg.startsWith('vantrel://'))
    if (link) this.openLink(link)
  }

  /** Somebody has started the program while it runs, perhaps for a folder. */
  show(folder = ''): void {
    void this.#booted.promise.then((desktop) => {
      desktop.show()
      if (folder) desktop.openFolder(folder)
    })
  }

  handTo(desktop: BootedDesktop): void {
    this.#booted.resolve(desktop)
  }

  /** Nobody will come: pages are told so and don't wait. */
  close(): void {
    this.#booted.resolve(closedDesktop)
  }
}

const closedDesktop: BootedDesktop = {
  handleIdeInvoke: async () => ({ ok: false, error: 'Desktop bootstrap did not complete.' }),
  handleMessage(payload, sender) {
    const id = textOf(recordOf(payload)?.id)
    if (id) sender.send(DesktopIpcChannels.ACK, { id, accepted: false } satisfies AgentAck)
  },
  handleIncomingDeepLink() {},
  openFolder() {},
  show() {
    const [window] = desktopShell.windows.all()
    if (window) bringForward(window)
  },
  leave: () => desktopShell.app.quit(),
}
