import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import { getAppVersionLabel, getBuildInfo } from '../base/env/build-info.ts'
import { isSmokeExit } from '../base/env/smoke-env.ts'
import { desktopShell } from '../base/shell.ts'
import { summarizeHost } from '../exec/routing/hosts.ts'
import type { Feature } from '../host/feature.ts'
import { bringForward } from '../host/windows/bring-forward.ts'
import { removeDesktopControlManifest, writeDesktopControlManifest } from '../tavik/control/manifest.ts'
import type { AgentTavikUiBridge } from '../tavik/control/ui-bridge.ts'
import type { ConnectedServers } from '../tools/mcp/connected-servers.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { listModels } from './invokes/provider-invokes.ts'

/** The person's window, as programs outside use it. */
export const tavikUi = (current: () => DesktopRuntime): AgentTavikUiBridge => ({
  getSelectedModel: () => current().prefs.selectedModel,
  setSelectedModel(model) {
    const { prefs, selectModel, windowBus } = current()
    if (prefs.selectedModel !== model) selectModel(model)
    windowBus.pushEventToWeb({ kind: 'programmatic_ui_sync', selectedModel: model })
  },
  getActiveCwd: () => current().activeCwd,
  setActiveCwd: (folder) => current().applyWorkingDirectory(folder),
  selectConversationInUi: (conversationId) =>
    current().windowBus.pushEventToWeb({ kind: 'programmatic_ui_sync', conversationId }),
  startNewChatInUi: () => current().windowBus.sendToFocusedRenderer(DesktopIpcChannels.SHORTCUT, 'new-chat'),
  focusWindow() {
    const window = current().windowBus.primaryWindow()
    if (window) bringForward(window)
  },
  notifyProgrammaticPromptToUi: (prompt) =>
    current().windowBus.pushEventToWeb({ kind: 'programmatic_prompt', ...prompt }),
  runCommand: (text, conversationId) => current().typedCommands.run(text, conversationId),
  interruptCommand: (conversationId) => current().typedCommands.interrupt(conversationId),
  listModels: () => listModels(current()),
  getRoutingSnapshot: (conversationId) => current().splitRouting.describe(conversationId),
  hosts: {
    async list(options) {
      const hosts = await current().splitRouting.router.refreshHosts(options)
      return hosts.map((host) => ({ ...summarizeHost(host) }))
    },
    qualify: async (host) => ({ ok: true, ...(await current().splitRouting.qualify(host)) }),
    setInferenceTarget: (target, conversationId) => current().splitRouting.setInferenceTarget(target, conversationId),
    setExecutionTarget: (target, cwd, conversationId) =>
      current().splitRouting.setExecutionTarget(target, cwd, conversationId),
  },
  getExtraStatus() {
    const { authVerified, localOnlyMode, localServers, prefs } = current()
    const { egressPolicy, runtimeTrack, vantrelMode: mode } = prefs
    return {
      appVersion: getAppVersionLabel(),
      mode,
      localOnlyMode,
      runtimeTrack,
      egressPolicy,
      authVerified,
      qwen4Server: localServers.qwen4.getServerSnapshot(),
    }
  },
  wantsToBeAsked: () => current().prefs.interactiveApprovals === true,
})

/** Tells programs on this computer where they find this one, as long as it runs. */
export function controlManifest(servers: Pick<ConnectedServers, 'open'>, current: () => DesktopRuntime): Feature {
  let written: readonly string[] = []
  return {
    async start() {
      const { host } = await servers.open()
      const { baseUrl } = await host.start()
      const { activeCwd, localServers, prefs } = current()
      written = writeDesktopControlManifest(
        {
          version: 1,
          pid: process.pid,
          baseUrl,
          mcpUrl: `${baseUrl}/mcp/vantrel`,
          openAiBaseUrl: `${baseUrl}/v1`,
          bearerToken: host.bearerSecret,
          startedAtMs: Date.now(),
          activeCwd,
          selectedModel: prefs.selectedModel,
          appVersion: getBuildInfo().version,
        },
        {
          userDataDir: desktopShell.app.userDataPath,
          homeDir: localServers.places.homeDir,
          includeHomeDefault: !isSmokeExit(),
        },
      )
    },
    close: () => removeDesktopControlManifest(written),
  }
}
