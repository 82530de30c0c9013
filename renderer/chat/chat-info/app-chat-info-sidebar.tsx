import { derive } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { listedFiles, sumOfChanges } from './changed-files.ts'
import type { ChatInfoPreviewProps } from './chat-info-preview.tsx'
import { ChatInfoSidebar, type ChatInfoSidebarProps } from './chat-info-sidebar.tsx'
import type { ChatInfoContext } from './context-section.tsx'
import { collectMessageOutputs } from './message-outputs.ts'
import type { ChatInfoScope } from './scope-section.tsx'
import { workItems } from './work-items.tsx'

export interface AppChatInfoSidebarProps {
  readonly model: AppModel
  readonly desktop: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** What belongs to the shown conversation. */
export const AppChatInfoSidebar = ({ model, desktop, onMessage }: AppChatInfoSidebarProps) => {
  const { chatInfoDiffFiles: changed, chatInfoPreview: preview, cwd, messages } = model
  return (
    <ChatInfoSidebar
      className="vx-app-chat-info"
      testId="app-chat-info-sidebar"
      scope={scopeOf(model, desktop, onMessage)}
      context={contextOf(messages)}
      activeWork={workItems(model, onMessage)}
      files={filesOf(changed, outputsOf(messages), cwd).map((file) => ({
        ...file,
        onSelect() {
          const { path, name, source } = file
          onMessage(AppMsg.ChatInfoSelectedFile({ path, name, source }))
        },
      }))}
      filesExpanded={model.chatInfoFilesExpanded}
      changes={changed.length > 0 ? sumOfChanges(changed) : undefined}
      preview={previewOf(preview, onMessage)}
      {...connectorsOf(model, onMessage)}
      onToggleFilesExpanded={() => onMessage(AppMsg.ChatInfoToggledFilesExpanded())}
      onClose={() => onMessage(AppMsg.ClosedChatInfoSidebar())}
    />
  )
}

const outputsOf = derive(collectMessageOutputs)
const filesOf = derive(listedFiles)

type Send = AppChatInfoSidebarProps['onMessage']

function scopeOf(model: AppModel, desktop: boolean, send: Send): ChatInfoScope {
  const { tp, env, chatInfoGitBranch, cwd, streaming, submitting } = model
  const running = streaming || submitting
  const place = {
    projectName: tp.projects.find(({ id }) => id === tp.activeProjectId)?.name,
    folderPath: cwd,
    branchName: chatInfoGitBranch,
    statusLabel: running ? 'Working' : 'Ready',
  }
  if (desktop || model.authState === 'local_only') {
    // An agent at work keeps its folder.
    const onOpenEnvironmentSettings = running ? undefined : () => send(AppMsg.RequestedPickCwd())
    return { ...place, hostLabel: 'Local', executionTarget: 'desktop', onOpenEnvironmentSettings }
  }
  const environmentName = env.environments.find(({ id }) => id === env.activeEnvId)?.name
  return { ...place, environmentName, executionTarget: 'cloud' }
}

/** The tokens that a model can keep in mind. */
const CONTEXT_TOKENS = 128_000

/** How the newest reply went of which that is known. */
function contextOf(messages: readonly AppMessage[]): ChatInfoContext | undefined {
  const stats = messages.findLast((message) => message.stats)?.stats
  return stats && { contextPct: ((stats.promptTokens ?? 0) / CONTEXT_TOKENS) * 100, outputTokens: stats.outputTokens }
}

function previewOf(preview: AppModel['chatInfoPreview'], send: Send): ChatInfoPreviewProps | undefined {
  if (!preview) return
  return {
    ...preview,
    onClose: () => send(AppMsg.ChatInfoClosedPreview()),
    onSwitchMode: preview.patch ? (mode) => send(AppMsg.ChatInfoSwitchedPreviewMode({ mode })) : undefined,
  }
}

/** Without any that is switched on, there is nothing to tell of connectors. */
function connectorsOf(model: AppModel, send: Send): Partial<ChatInfoSidebarProps> {
  const enabled = model.mcpConnectors.filter((connector) => connector.enabled)
  if (enabled.length === 0) return {}
  const openSettings = () => send(AppMsg.RequestedOpenSettings())
  return {
    connectors: enabled.map(({ id, name }) => ({
      ...{ id, name },
      provider: 'custom_mcp',
      connected: true,
      onSelect: openSettings,
    })),
    connectorsOpen: model.chatInfoConnectorsOpen,
    onToggleConnectors: () => send(AppMsg.ChatInfoToggledConnectors()),
    onConnectTools: openSettings,
  }
}
