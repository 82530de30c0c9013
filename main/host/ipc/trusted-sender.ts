import type { IpcEvent } from '#platform/shell/types.ts'
import { isTrustedOriginUrl } from '#shared/ipc/trusted-origin.ts'
import { readRendererEnvConfig } from '../../base/env/env.ts'
import { resolveDevRendererOrigin } from '../../base/env/renderer-address.ts'
import { desktopShell } from '../../base/shell.ts'

/** Whether the page at this address is one of the program's own. */
export function isTrustedPageUrl(url: string | undefined): boolean {
  const { isPackaged } = desktopShell.app
  const { cloudOrigin } = readRendererEnvConfig()
  return isTrustedOriginUrl(url, {
    isPackaged,
    devOrigin: resolveDevRendererOrigin(),
    allowedOrigins: cloudOrigin && !isPackaged ? [cloudOrigin] : [],
  })
}

/** Whether a message comes from one of the program's own pages itself, and not from a frame within it. */
export function isTrustedIpcSender({ sender, frame }: IpcEvent): boolean {
  return frame !== null && frame === sender.mainFrame && isTrustedPageUrl(frame.url)
}
