import type { IpcEvent, ShellPage } from '#platform/shell/types.ts'
import { type DesktopIpcChannel, DesktopIpcChannels } from '#shared/ipc/channels.ts'
import type { DesktopStateSummary } from '#shared/ipc/initial-state.ts'
import type { IdeInvokeRequest, IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { validateIdeInvokeRequest } from './invoke-request.ts'
import { isTrustedIpcSender } from './trusted-sender.ts'

const untrusted = 'Untrusted sender.'

export interface TrustedIpcOptions {
  getInitialState(): DesktopStateSummary
  handleIdeInvoke(request: IdeInvokeRequest): Promise<IdeInvokeResult>
  /** Gets the payload as it came. */
  handleMessage(payload: unknown, sender: ShellPage): void
  /** Told of every message that was refused, with the address of the frame that sent it. */
  onUntrustedSender?(channel: DesktopIpcChannel, url: string | undefined): void
}

/** Handlers of the channels that lead to the agent and the workspace. Only the program's own pages get through. */
export function createTrustedIpcHandlers(options: TrustedIpcOptions) {
  function isTrusted(event: IpcEvent, channel: DesktopIpcChannel): boolean {
    const trusted = isTrustedIpcSender(event)
    if (!trusted) options.onUntrustedSender?.(channel, event.frame?.url)
    return trusted
  }

  return {
    getInitialState(event: IpcEvent): DesktopStateSummary {
      if (!isTrusted(event, DesktopIpcChannels.GET_INITIAL_STATE)) throw new Error(untrusted)
      return options.getInitialState()
    },
    async ideInvoke(event: IpcEvent, payload: unknown): Promise<IdeInvokeResult> {
      if (!isTrusted(event, DesktopIpcChannels.IDE_INVOKE)) return { ok: false, error: untrusted }
      const request = validateIdeInvokeRequest(payload)
      return request.ok ? options.handleIdeInvoke(request.value) : request
    },
    message(event: IpcEvent, payload: unknown): void {
      if (isTrusted(event, DesktopIpcChannels.MESSAGE)) options.handleMessage(payload, event.sender)
    },
  }
}
