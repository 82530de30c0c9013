/** Every channel between the main process and its pages. Nothing else names a channel by its text. */
export const DesktopIpcChannels = {
  MESSAGE: 'vx:desktop:message',
  EVENT: 'vx:desktop:event',
  ACK: 'vx:desktop:ack',
  RPC: 'vx:desktop:rpc',
  FOCUS: 'vx:desktop:focus',
  SHORTCUT: 'vx:desktop:shortcut',
  GET_INITIAL_STATE: 'vx:desktop:initial-state',
  IDE_INVOKE: 'vx:desktop:ide-invoke',
  IDE_EVENT: 'vx:desktop:ide-event',
  UPDATE_TRAFFIC_LIGHT_POSITION: 'vx:desktop:update-traffic-light-position',
  TITLEBAR_DOUBLE_CLICK: 'vx:desktop:titlebar-double-click',
  SET_FULL_SCREEN: 'vx:desktop:set-full-screen',
  FULL_SCREEN_CHANGE: 'vx:desktop:full-screen-change',
  OPEN_NEW_WINDOW: 'vx:desktop:open-new-window',
  OPEN_COMMAND_MENU: 'vx:desktop:open-command-menu',
  SET_DOCK_BADGE: 'vx:desktop:set-dock-badge',
  REPORT_THEME_CHANGE: 'vx:desktop:report-theme-change',
  NATIVE_THEME_CHANGE: 'vx:desktop:native-theme-change',
  NAV_GO_BACK: 'vx:desktop:nav-go-back',
  NAV_GO_FORWARD: 'vx:desktop:nav-go-forward',
  NAV_STATE_CHANGE: 'vx:desktop:nav-state-change',
  DEEP_LINK: 'vx:desktop:deep-link',
  REVEAL_IN_FILE_MANAGER: 'vx:desktop:reveal-in-file-manager',
  PERFORM_HAPTIC: 'vx:desktop:perform-haptic',
  SYSTEM_SUSPEND: 'vx:desktop:system-suspend',
  SYSTEM_RESUME: 'vx:desktop:system-resume',
  WORLDWRIGHT_OPEN: 'worldwright:open',
  WORLDWRIGHT_INFO: 'worldwright:info',
  WORLDWRIGHT_SHARE_INVITE: 'worldwright:share-invite',
  WORLDWRIGHT_EXPORT_ZIP: 'worldwright:export-zip',
  WORLDWRIGHT_IMPORT_ZIP: 'worldwright:import-zip',
  WORLDWRIGHT_STORAGE_READ: 'worldwright:storage-read',
  WORLDWRIGHT_STORAGE_WRITE: 'worldwright:storage-write',
  WORLDWRIGHT_STORAGE_LIST: 'worldwright:storage-list',
  WORLDWRIGHT_STORAGE_DELETE: 'worldwright:storage-delete',
  WORLDWRIGHT_STORAGE_READ_META: 'worldwright:storage-read-meta',
  WORLDWRIGHT_STORAGE_WRITE_META: 'worldwright:storage-write-meta',
} as const

/**
 * The union of the channel texts, not of their keys: 'vx:desktop:message' fits, 'MESSAGE' doesn't.
 * It is derived from the object, so a new entry there widens it without a change here. This
 * depends on the `as const` above: without it each value would have the type `string`, and any
 * text would pass as a channel. The type says nothing of direction. That comes from the three
 * lists below, where each channel stands in exactly one, so a new channel has to be entered there
 * by hand as well; the compiler doesn't ask for it.
 */
export type DesktopIpcChannel = (typeof DesktopIpcChannels)[keyof typeof DesktopIpcChannels]

/** Page to main, without an answer. */
const send = [
  DesktopIpcChannels.MESSAGE,
  DesktopIpcChannels.UPDATE_TRAFFIC_LIGHT_POSITION,
  DesktopIpcChannels.TITLEBAR_DOUBLE_CLICK,
  DesktopIpcChannels.SET_FULL_SCREEN,
  DesktopIpcChannels.OPEN_NEW_WINDOW,
  DesktopIpcChannels.OPEN_COMMAND_MENU,
  DesktopIpcChannels.SET_DOCK_BADGE,
  DesktopIpcChannels.REPORT_THEME_CHANGE,
  DesktopIpcChannels.NAV_GO_BACK,
  DesktopIpcChannels.NAV_GO_FORWARD,
  DesktopIpcChannels.PERFORM_HAPTIC,
]

/** Page to main, with one reply. */
const invoke = [
  DesktopIpcChannels.GET_INITIAL_STATE,
  DesktopIpcChannels.IDE_INVOKE,
  DesktopIpcChannels.REVEAL_IN_FILE_MANAGER,
  DesktopIpcChannels.WORLDWRIGHT_OPEN,
  DesktopIpcChannels.WORLDWRIGHT_INFO,
  DesktopIpcChannels.WORLDWRIGHT_SHARE_INVITE,
  DesktopIpcChannels.WORLDWRIGHT_EXPORT_ZIP,
  DesktopIpcChannels.WORLDWRIGHT_IMPORT_ZIP,
  DesktopIpcChannels.WORLDWRIGHT_STORAGE_READ,
  DesktopIpcChannels.WORLDWRIGHT_STORAGE_WRITE,
  DesktopIpcChannels.WORLDWRIGHT_STORAGE_LIST,
  DesktopIpcChannels.WORLDWRIGHT_STORAGE_DELETE,
  DesktopIpcChannels.WORLDWRIGHT_STORAGE_READ_META,
  DesktopIpcChannels.WORLDWRIGHT_STORAGE_WRITE_META,
]

/** Main to page. */
const push = [
  DesktopIpcChannels.EVENT,
  DesktopIpcChannels.ACK,
  DesktopIpcChannels.RPC,
  DesktopIpcChannels.FOCUS,
  DesktopIpcChannels.SHORTCUT,
  DesktopIpcChannels.IDE_EVENT,
  DesktopIpcChannels.FULL_SCREEN_CHANGE,
  DesktopIpcChannels.NATIVE_THEME_CHANGE,
  DesktopIpcChannels.NAV_STATE_CHANGE,
  DesktopIpcChannels.DEEP_LINK,
  DesktopIpcChannels.SYSTEM_SUSPEND,
  DesktopIpcChannels.SYSTEM_RESUME,
]

/** The table that a window's bridge is opened with: a channel works only in its own direction. */
export const desktopChannelTable = { send, invoke, push }
