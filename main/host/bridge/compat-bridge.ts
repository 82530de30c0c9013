/*
 * Lays parts of the desktop bridge out as one flat object. It opens no channel of its own: the
 * functions are the very ones of the given bridge, so a change there shows here too. The start
 * state is reduced to a summary and handed out as a promise.
 */
import type { DesktopStateSummary } from '#shared/ipc/initial-state.ts'
import type { DesktopBridge } from './desktop-bridge.ts'

/** `desktopCompatBridge`: agent and workspace under the names that older code looks for. */
export function createCompatBridge(platform: string, desktop: DesktopBridge) {
  const { agent, ide, navigation, native, window, initialState } = desktop
  const { os, cwd, recentCwds, version, channel, commit, isDevBuild, appVersionLabel, theme } = initialState
  const summary: DesktopStateSummary = {
    os,
    cwd,
    recentCwds,
    version,
    channel,
    commit,
    isDevBuild,
    appVersionLabel,
    colorTheme: theme.id,
  }
  // The functions can be passed on without their objects because none of them uses `this`.
  return {
    platform,
    initialState: Promise.resolve(summary),
    postMessage: agent.postMessage,
    invokeIde: ide.invoke,
    onIdeEvent: ide.onEvent,
    onEvent: agent.onEvent,
    onAck: agent.onAck,
    onRpc: agent.onRpc,
    onFocus: window.onFocus,
    onShortcut: navigation.onShortcut,
    getPathForFile: native.getPathForFile,
  }
}
