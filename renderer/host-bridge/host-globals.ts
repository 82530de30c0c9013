import type { AgentAck, AgentRpcReply, PageMessage } from '#shared/ipc/events.ts'
import type { DesktopInitialState } from '#shared/ipc/initial-state.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import type { DesktopInitMeta } from './desktop-init-meta.ts'
import type { MobileInit } from './phone-bridge.ts'

/** Gives the function that ends the listening. */
export type Listen<Heard> = (listener: (heard: Heard) => void) => () => void

/** Answers questions about the workspace, the settings and the models. */
export interface IdeBridge {
  /** `web`, `ios`, `android`, or anything else for the desktop. */
  readonly platform: string
  invokeIde(method: string, params?: Readonly<Record<string, unknown>>): Promise<IdeInvokeResult>
  readonly onIdeEvent?: Listen<unknown>
}

/** What pages use of the bridge that the windows of the desktop program have. */
export interface DesktopBridge {
  readonly initialState: DesktopInitialState
  readonly capabilities: Readonly<Record<'localAgent' | 'localIde' | 'localQuorlix' | 'autoUpdater', boolean>>
  readonly agent: {
    postMessage(message: PageMessage): void
    readonly onEvent: Listen<unknown>
    readonly onAck: Listen<AgentAck>
    readonly onRpc: Listen<AgentRpcReply>
  }
  readonly ide: { readonly invoke: IdeBridge['invokeIde']; readonly onEvent: Listen<unknown> }
  readonly window: {
    titlebarDoubleClick(): void
    readonly onFocus: Listen<void>
    readonly onFullScreenChange: Listen<boolean>
  }
  readonly navigation: { readonly onShortcut: Listen<string>; readonly onDeepLink: Listen<string> }
}

interface MessageHandler {
  postMessage(message: unknown): void
}

/** What the different hosts of the page define on its window, and what the page defines there for them. */
export interface HostGlobals {
  VantrelDesktop?: DesktopBridge
  __vxIdeBridge?: IdeBridge
  /** Of the desktop program, as the first one. */
  readonly __VANTREL_WORLDWRIGHT_HOST__?: { openWindow(): Promise<unknown> }

  /** Of other desktop programs that show the page. */
  readonly __VX_DESKTOP_INIT__?: DesktopInitMeta

  /** Of native programs that show the page in a web view. */
  webkit?: { readonly messageHandlers?: { readonly vxDesktop?: MessageHandler; readonly vxMobile?: MessageHandler } }
  __vxDesktopPostMessage?: (message: PageMessage) => void
  __vxAppInitialCwd?: unknown
  __vxAppInitialAppVersion?: unknown
  __vxAppInitialColorTheme?: unknown

  /** Of the phone apps. */
  __VX_MOBILE_INIT__?: MobileInit
  __vxAndroidBridge?: { postMessage(json: string): void }

  /** For them to call. */
  __vxAppEvent?: (event: unknown) => void
  __vxAppAck?: (id: string, accepted: boolean) => void
  __vxAppRpc?: (id: string, result: unknown) => void
  __vxAppFocus?: () => void
  __vxMobileRecv?: (message: unknown) => void
}

export const hostGlobals: HostGlobals = globalThis as HostGlobals
