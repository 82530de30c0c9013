/*
 * Lets programs outside drive the person's window, and publishes the address at which they reach
 * this one. The bridge calls `current()` when a request comes in, so it doesn't hold on to a
 * runtime from the time it was made. Pages hear of model and chat changes by events on the window
 * bus. Cloud inference has its own control, which first turns a session into a conversation and
 * then works on the routing of that one. The manifest feature opens the servers before it writes
 * where they are, and on closing takes back what it wrote.
 */
import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { getAppVersionLabel, getBuildInfo } from '../base/env/build-info.ts'
import { isSmokeExit } from '../base/env/smoke-env.ts'
import { desktopShell } from '../base/shell.ts'
import { summarizeHost } from '../exec/routing/hosts.ts'
import { canSandbox } from '../exec/sandbox/host-shell-sandbox.ts'
import { resolveHarnessConfig } from '../harness/core/harness-config.ts'
import type { Feature } from '../host/feature.ts'
import { bringForward } from '../host/windows/bring-forward.ts'
import { removeDesktopControlManifest, writeDesktopControlManifest } from '../tavik/control/manifest.ts'
import type { AgentTavikUiBridge, InferControl } from '../tavik/control/ui-bridge.ts'
import type { ConnectedServers } from '../tools/mcp/connected-servers.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { listModels } from './invokes/provider-invokes.ts'

/** The person's window, as programs outside use it. */
export const tavikUi = (
  servers: Pick<ConnectedServers, 'port'>,
  current: () => DesktopRuntime,
): AgentTavikUiBridge => ({
  getSelectedModel: () => current().prefs.selectedModel,
  setSelectedModel(model) {
    const { prefs, selectModel, windowBus } = current()
    // `selectModel` runs for a real change alone, but the event goes out each time, so a page that
    // shows another model is corrected even when the preference already matches.
    if (prefs.selectedModel !== model) selectModel(model)
    windowBus.pushEventToWeb({ kind: 'programmatic_ui_sync', selectedModel: model })
  },
  getActiveCwd: () => current().activeCwd,
  setActiveCwd: (folder) => current().applyWorkingDirectory(folder),
  selectConversationInUi: (conversationId) =>
    current().windowBus.pushEventToWeb({ kind: 'programmatic_ui_sync', conversationId }),
  // Goes to the primary window alone, unlike the sync events, which reach all windows and popouts;
  // otherwise each of them would begin a new chat.
  startNewChatInUi: () => current().windowBus.sendToFocusedRenderer(DesktopIpcChannels.SHORTCUT, 'new-chat'),
  focusWindow() {
    const window = current().windowBus.primaryWindow()
    if (window) bringForward(window)
  },
  hasFocus: () => current().windowBus.primaryWindow()?.isFocused() === true,
  notifyProgrammaticPromptToUi: (prompt) =>
    current().windowBus.pushEventToWeb({ kind: 'programmatic_prompt', ...prompt }),
  runCommand: (text, conversationId) => current().typedCommands.run(text, conversationId, { isBehind: true }),
  interruptCommand: (conversationId) => current().typedCommands.interrupt(conversationId),
  listModels: () => listModels(current()),
  getRoutingSnapshot: (conversationId) => current().splitRouting.describeSplitRoutingTargets(conversationId),
  hosts: {
    async list(options) {
      const hosts = await current().splitRouting.router.refreshHosts(options)
      return hosts.map((host) => ({ ...summarizeHost(host) }))
    },
    // A qualification that throws rejects the call, so `ok: true` stands for one that came back.
    qualify: async (host) => ({ ok: true, ...(await current().splitRouting.qualifyInferenceHost(host)) }),
    setInferenceTarget: (target, conversationId) => current().splitRouting.applyInferenceTarget(target, conversationId),
    setExecutionTarget: (target, cwd, conversationId) =>
      current().splitRouting.applyExecutionTarget(target, cwd, conversationId),
  },
  inferControl: inferControl(current),
  getExtraStatus() {
    const { authVerified, localOnlyMode, localServers, practice, prefs, splitRouting } = current()
    const { egressPolicy, runtimeTrack, vantrelMode: mode } = prefs
    return {
      appVersion: getAppVersionLabel(),
      mode,
      localOnlyMode,
      runtimeTrack,
      egressPolicy,
      authVerified,
      qwen4Server: localServers.qwen4.getServerSnapshot(),
      cloudGpu: splitRouting.router.getActiveCloudSummary(splitRouting.conversationOf()),
      mcpPort: servers.port,
      activeTBenchContainers: practice.listSessions().length,
    }
  },
  hasCommandSandbox,
})

/**
 * Both must hold: the setting is on and this computer is able to. `canSandbox` isn't asked when
 * the setting is off.
 */
const hasCommandSandbox = async () => resolveHarnessConfig().hostShellSandbox && canSandbox()

/** The same as a person does by `/infer`. */
function inferControl(current: () => DesktopRuntime): InferControl {
  // Two lookups in a row: `tavikControl` finds the conversation for a session id, which may be
  // absent, and `splitRouting` turns that into the one whose routes are meant.
  const conversationOf = (id?: string) =>
    current().splitRouting.conversationOf(current().tavikControl.conversationOf(id))
  return {
    status({ sessionId }) {
      const { splitRouting } = current()
      const conversation = conversationOf(sessionId)
      const { executionTarget, inferenceTarget } = splitRouting.describeSplitRoutingTargets(conversation)
      return {
        inferenceTarget,
        executionTarget,
        remoteActive: splitRouting.router.isRemoteInferenceActive(conversation),
        cloud: splitRouting.router.getActiveCloudSummary(conversation),
      }
    },
    async connectInvite({ invite, sessionId }) {
      const { splitRouting } = current()
      // Resolved before a dialog may open, so the invite is applied to the conversation meant at
      // the time of asking, whatever the person does while the dialog waits.
      const conversation = conversationOf(sessionId)
      // Without the sandbox any command of an agent gets here.
      if (!(await hasCommandSandbox()) && !(await confirmCloudGpu(current()))) {
        // Thrown before the router gets the invite, so a refusal leaves the routing as it was.
        throw new Error('The person at this computer has not allowed it.')
      }
      try {
        // `chooseAgent` and `tell` follow the connection, so neither runs when the invite fails.
        const cloud = await splitRouting.router.connectCloudTunnelInvite(invite, conversation)
        splitRouting.chooseAgent()
        splitRouting.tell(conversation)
        return { cloud, trustTier: 'external_cloud', secretScrubbing: true }
      } catch (error) {
        // The router's message may quote the invite, so it is redacted before it becomes the
        // message that the caller gets.
        throw new Error(redactCloudTunnelInvites(messageOf(error)), { cause: error })
      }
    },
    async disconnect({ sessionId }) {
      const { splitRouting } = current()
      const conversation = conversationOf(sessionId)
      // Must be read before the switch to local, after which there is no cloud connection left to
      // see. Without one the answer is `disconnected: false`, though the target is still set to
      // local.
      const disconnected = splitRouting.router.getActiveCloudSummary(conversation) !== null
      await splitRouting.applyInferenceTarget('local', conversation)
      return { disconnected, mode: 'local' }
    },
  }
}

async function confirmCloudGpu({ windowBus }: DesktopRuntime): Promise<boolean> {
  const chosen = await desktopShell.dialogs.message(windowBus.primaryWindow(), {
    kind: 'warning',
    title: 'Connect Cloud GPU',
    message: 'Connect this chat to a cloud GPU?',
    detail:
      'A program on this computer asks for it. The GPU reads what is said in the chat. Allow only if you expect it.',
    buttons: ['Cancel', 'Connect'],
    defaultId: 0,
    cancelId: 0,
  })
  // The number is the button's place in the list: 1 is "Connect". Default and cancel are both 0,
  // so pressing Enter or dismissing the dialog refuses.
  return chosen === 1
}

/** Tells programs on this computer where they find this one, as long as it runs. */
export function controlManifest(servers: Pick<ConnectedServers, 'open'>, current: () => DesktopRuntime): Feature {
  // What the last start wrote, kept for `close`. If `start` fails before the write, this stays
  // empty and `close` passes an empty list.
  let written: readonly string[] = []
  return {
    async start() {
      const { host } = await servers.open()
      const { baseUrl } = await host.start()
      // Read after both waits, so the folder and model are those at the time of writing. The
      // manifest is a snapshot: this feature doesn't write it again when they change.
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
