/*
 * Turns the shell's port into named functions, grouped by what they concern, so that pages needn't
 * know channel names. Calls go out in two ways: `send` expects no reply, while `invoke` gives a
 * promise of one. Events come in through `on`, whose remover is handed straight back to the page.
 * Nothing is kept here but the port and the start state, which is a snapshot and doesn't follow
 * later events.
 */
import { DesktopIpcChannels as channels } from '#shared/ipc/channels.ts'
import type { AgentAck, AgentRpcReply, AgentWorkerEvent, IdeEvent, PageMessage } from '#shared/ipc/events.ts'
import type {
  DesktopInitialState,
  NativeThemeState,
  NavigationState,
  TrafficLightPosition,
} from '#shared/ipc/initial-state.ts'
import type { IdeInvokeRequest, IdeInvokeResult } from '#shared/ipc/invoke.ts'
import type { ThemeSnapshot } from '#shared/theme/darklit.ts'
import type { ShellPort } from './shell-port.ts'

/** `VantrelDesktop`, through which the program's pages reach the main process. */
export type DesktopBridge = ReturnType<typeof createDesktopBridge>

/** What begins with `on` takes a listener and gives the function that removes it again. */
export function createDesktopBridge(port: ShellPort, initialState: DesktopInitialState) {
  // Of the capabilities, `haptics` alone depends on the system: true for `macos`, false for
  // `windows` and `linux`.
  return {
    bridgeVersion: 1,
    initialState,
    capabilities: {
      localAgent: true,
      localIde: true,
      localQuorlix: true,
      haptics: initialState.os === 'macos',
      autoUpdater: true,
    },
    window: {
      updateTrafficLightPosition: (position: TrafficLightPosition) =>
        port.send(channels.UPDATE_TRAFFIC_LIGHT_POSITION, position),
      titlebarDoubleClick: () => port.send(channels.TITLEBAR_DOUBLE_CLICK),
      setFullScreen: (on: boolean) => port.send(channels.SET_FULL_SCREEN, on),
      openNewWindow: () => port.send(channels.OPEN_NEW_WINDOW),
      openCommandMenu: () => port.send(channels.OPEN_COMMAND_MENU),
      setDockBadge: (text: string) => port.send(channels.SET_DOCK_BADGE, text),
      // The wrapper drops whatever payload comes with the event, so the page's listener is called
      // with no arguments.
      onFocus: (listener: () => void) => port.on(channels.FOCUS, () => listener()),
      onFullScreenChange: (listener: (on: boolean) => void) => port.on(channels.FULL_SCREEN_CHANGE, listener),
    },
    theme: {
      reportThemeChange: (theme: ThemeSnapshot) => port.send(channels.REPORT_THEME_CHANGE, theme),
      onNativeThemeChange: (listener: (theme: NativeThemeState) => void) =>
        port.on(channels.NATIVE_THEME_CHANGE, listener),
    },
    navigation: {
      goBack: () => port.send(channels.NAV_GO_BACK),
      goForward: () => port.send(channels.NAV_GO_FORWARD),
      // Later changes arrive here; `initialState.navigation` keeps the values from the start.
      onNavigationStateChange: (listener: (state: NavigationState) => void) =>
        port.on(channels.NAV_STATE_CHANGE, listener),
      onShortcut: (listener: (name: string) => void) => port.on(channels.SHORTCUT, listener),
      onDeepLink: (listener: (url: string) => void) => port.on(channels.DEEP_LINK, listener),
    },
    native: {
      // Waits for the main process to answer with a boolean, unlike `performHaptic`, which gets no
      // word of how it went.
      revealInFileManager: (path: string) => port.invoke<boolean>(channels.REVEAL_IN_FILE_MANAGER, path),
      /** The file has to come from the person: dropped, pasted or chosen in this page. */
      getPathForFile: (file: File) => port.pathForFile(file),
      performHaptic: (pattern: string) => port.send(channels.PERFORM_HAPTIC, pattern),
      onSystemSuspend: (listener: () => void) => port.on(channels.SYSTEM_SUSPEND, () => listener()),
      onSystemResume: (listener: () => void) => port.on(channels.SYSTEM_RESUME, () => listener()),
    },
    agent: {
      postMessage: (message: PageMessage) => port.send(channels.MESSAGE, message),
      onEvent: (listener: (event: AgentWorkerEvent) => void) => port.on(channels.EVENT, listener),
      onAck: (listener: (ack: AgentAck) => void) => port.on(channels.ACK, listener),
      onRpc: (listener: (reply: AgentRpcReply) => void) => port.on(channels.RPC, listener),
    },
    ide: {
      // The port carries a single payload, so method and parameters travel together in one object.
      // The reply type is a promise by the main process and isn't checked here.
      invoke: (method: string, params?: IdeInvokeRequest['params']) =>
        port.invoke<IdeInvokeResult>(channels.IDE_INVOKE, { method, params }),
      onEvent: (listener: (event: IdeEvent) => void) => port.on(channels.IDE_EVENT, listener),
    },
  }
}
