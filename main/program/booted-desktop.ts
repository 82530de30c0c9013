import type { ShellPage } from '#platform/shell/types.ts'
import type { IdeInvokeRequest, IdeInvokeResult } from '#shared/ipc/invoke.ts'

/** What answers the pages, follows links and comes forward when it's called, once the program has booted. */
export interface BootedDesktop {
  /** Never fails: a failure is an answer, too. */
  handleIdeInvoke(request: IdeInvokeRequest): Promise<IdeInvokeResult>
  handleMessage(payload: unknown, sender: ShellPage): void
  handleIncomingDeepLink(link: string): void
  /** Puts a window before the person; a new one when there is none. */
  show(): void
  /** Begins a new chat in a folder that a command line has named. */
  openFolder(folder: string): void
  /** The last window was closed. */
  leave(): void
}
