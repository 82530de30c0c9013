/*
 * Gathers from the app's model what the panel beside a chat shows, and turns clicks there into app
 * messages. The component keeps only what the app doesn't: files from messages that aren't loaded,
 * the state of the tool servers, and which chat has been searched in full. Its subscriptions fill
 * these, its view reduces the messages to a few derived values, and Panel hands them to
 * ChatInfoSidebar through small functions, one for each part.
 */
import { component, derive, every, memo, once, set, tagged } from '#platform/page/index.ts'
import type { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { chosenContextLimit } from '../../app/model/model-rows.ts'
import type { RsiLoop } from '../../rsi/records.ts'
import { findLatestRsiLoop } from '../../rsi/reply-reports.ts'
import { LoopSection } from '../../rsi/view/loop-section.tsx'
import { activeAdapterServer, SurgicalLoraChatInfoSection } from '../../rsi/view/surgical-lora.tsx'
import { lacksAnyModel, needsLocalModel } from '../cards/local-model-setup.ts'
import { type EarlierOutputs, earlierOutputs } from '../commands/earlier-outputs.ts'
import { LoadToolServers, type ToolsState, toolServersChanged } from '../commands/tools-commands.ts'
import { describeServer } from '../settings/describe-server.ts'
import type { AppPartProps } from '../shell/app-part.ts'
import { listedFiles, sumOfChanges } from './changed-files.ts'
import type { ChatInfoPreviewProps } from './chat-info-preview.tsx'
import { ChatInfoSidebar, type ChatInfoSidebarProps } from './chat-info-sidebar.tsx'
import type { ChatInfoContext } from './context-section.tsx'
import { collectMessageOutputs } from './message-outputs.ts'
import { type ChatInfoOutputItem, uniqueByName } from './output-item.ts'
import type { ChatInfoScope } from './scope-section.tsx'
import { workItems } from './work-items.tsx'

interface SidebarShape {
  props: AppPartProps
  model: {
    readonly earlier: EarlierOutputs
    readonly tools: ToolsState
    /** The chat of which all messages are searched for files. */
    readonly searchedId: string | null
  }
  messages: {
    /**
     * Names the chat whose full search is due, so that the view can compare it with the one shown.
     */
    HadTime: { conversationId: string }
    ReadEarlier: { earlier: EarlierOutputs }
    /** Tool servers may stand otherwise than before. */
    ToolsChanged: {}
    /**
     * Replaces the whole tools state, the servers and their connections together.
     */
    LoadedTools: { tools: ToolsState }
  }
  events: {}
}
const Msg = tagged<SidebarShape['messages']>()

/** How often one looks whether a server that is being connected has answered. */
const connectingMs = 2000

/** So many messages are searched for files at once; the others when the chat is in view. */
const NEWEST = 200
/**
 * In milliseconds. A chat of 500 messages first lists the files of its last 200, and those of all
 * 500 after this pause.
 */
const othersAfterMs = 300

/** What belongs to the shown conversation. While a reply grows, it has nothing to draw. */
export const AppChatInfoSidebar = component<SidebarShape>('AppChatInfoSidebar', {
  init: () => ({
    earlier: { conversationId: '', outputs: [] },
    tools: { state: null, connections: [] },
    searchedId: null,
  }),
  // Names what should run for the present state; an entry that is false doesn't run. The timer for
  // the full search ends itself, since HadTime makes searchedId equal to conversationId. Tool
  // servers are asked only while a connector is enabled, and again when streaming or cwd changes,
  // as both are part of the key. The two-second look goes on only while some connector's ring is
  // working.
  subscriptions({ searchedId, tools }, { model }) {
    // This earlier is the app's mark of where the loaded messages begin, empty when nothing lies
    // before them; the one in the component's model holds the files found there.
    const { conversationId, cwd, earlier, mcpConnectors, messages, streaming } = model
    const usesTools = mcpConnectors.some(({ enabled }) => enabled)
    const changed = Msg.ToolsChanged()
    return [
      messages.length > 0 &&
        searchedId !== conversationId &&
        every(`chat/SearchAll:${conversationId}`, othersAfterMs, () => Msg.HadTime({ conversationId })),
      earlier !== '' &&
        earlierOutputs({ conversationId, before: earlier }).as((earlier) => Msg.ReadEarlier({ earlier })),
      usesTools && once(`chat/Tools:${streaming}:${cwd}`, changed),
      usesTools && toolServersChanged().as(() => changed),
      mcpConnectors.some(({ id }) => standingOf(id, tools)?.ring.state === 'working') &&
        every('chat/Connecting', connectingMs, () => changed),
    ]
  },
  update: {
    // Only one chat is remembered, so coming back to a former one begins again with its newest
    // messages.
    HadTime: (model, { conversationId }) => set(model, { searchedId: conversationId }),
    ReadEarlier: (model, { earlier }) => set(model, { earlier }),
    // The model stays as it is until LoadedTools arrives, so the old standings remain in view
    // while the servers are asked.
    ToolsChanged: (model, _, { model: { cwd } }) => [
      model,
      LoadToolServers({ folder: cwd }).as((tools) => Msg.LoadedTools({ tools })),
    ],
    LoadedTools: (model, { tools }) => set(model, { tools }),
  },
  // Both searchedId and earlier are checked against the shown chat, because they may still belong
  // to the one before; without the check, its files would be listed here. Messages themselves
  // don't go to Panel, only what is found in them: the stats, the outputs and the loop.
  view: ({ model: { earlier, searchedId, tools }, props: { model, desktop, onMessage } }) => (
    <Panel
      {...pick(model, shownFields)}
      local={desktop || model.authState === 'local_only'}
      running={model.streaming || model.submitting}
      waiting={model.chatStates[model.conversationId] === 'waiting'}
      lacksModel={desktop && (needsLocalModel(model) || lacksAnyModel(model))}
      stats={model.messages.findLast(({ stats }) => stats)?.stats}
      contextLimit={chosenContextLimit(model)}
      outputs={allOutputs(
        searchedId === model.conversationId ? outputsOf(model.messages) : newestOutputsOf(model.messages),
        earlier.conversationId === model.conversationId ? earlier.outputs : none,
      )}
      tools={tools}
      loop={findLatestRsiLoop(model.messages)}
      adapterPath={activeAdapterServer(model)?.activeLoraPath}
      scorecard={activeAdapterServer(model)?.activeSurgicalScorecard}
      accountConversation={model.authState === 'signed_in' ? model.conversationId : ''}
      onMessage={onMessage}
    />
  ),
})

/**
 * One list for all draws: a fresh [] each time would be a new argument for allOutputs although
 * nothing had changed.
 */
const none: readonly never[] = []
const outputsOf = derive(collectMessageOutputs)
/**
 * A slice of the last 200; a shorter chat is searched whole.
 */
const newestOutputsOf = derive((messages: AppModel['messages']) => collectMessageOutputs(messages.slice(-NEWEST)))
/**
 * Files of loaded messages go before those of earlier ones.
 */
const allOutputs = derive((loaded: readonly ChatInfoOutputItem[], earlier: readonly ChatInfoOutputItem[]) =>
  uniqueByName([...loaded, ...earlier]),
)

/**
 * The one list of app fields that Panel gets. PanelProps takes its type from it, so a name added
 * here is both passed and typed; as const keeps the names literal, which that needs.
 */
const shownFields = [
  ...(['activeJobId', 'activeSubagentId', 'jobLoadingId', 'jobStoppingId', 'jobs', 'subagents'] as const),
  ...(['subagentClockMs', 'subagentDraft', 'subagentStoppingId', 'subagentSubmitting'] as const),
  ...(['chatInfoConnectorsOpen', 'chatInfoDiffFiles', 'chatInfoFilesExpanded', 'chatInfoGitBranch'] as const),
  ...(['chatInfoPreview', 'cwd', 'env', 'mcpConnectors', 'tp'] as const),
]

interface PanelProps extends Pick<AppModel, (typeof shownFields)[number]> {
  /** Agents work on this machine. */
  readonly local: boolean
  readonly running: boolean
  /** The agent has asked something. */
  readonly waiting: boolean
  /** Nothing can answer yet. */
  readonly lacksModel: boolean
  /** How the newest reply went of which that is known. */
  readonly stats: TurnStats | undefined
  readonly contextLimit: number | undefined
  readonly outputs: readonly ChatInfoOutputItem[]
  readonly tools: ToolsState
  readonly loop: RsiLoop | null
  /** With it the local model answers. */
  readonly adapterPath: string | null | undefined
  readonly scorecard: AdapterScorecardSummary | null | undefined
  /** Empty without an account. */
  readonly accountConversation: string
  readonly onMessage: (message: AppMsg) => void
}

/**
 * Puts the parts together and holds no state. LoopSection is keyed by loopId, so another loop gets
 * a new section instead of taking over the state of the last one.
 */
const Panel = memo((props: PanelProps) => {
  const { chatInfoDiffFiles: changed, contextLimit, cwd, outputs, stats, onMessage: send } = props
  return (
    <ChatInfoSidebar
      className="vx-app-chat-info"
      testId="app-chat-info-sidebar"
      scope={scopeOf(props)}
      context={stats && contextOf(stats, contextLimit)}
      activeWork={workItems(props, send)}
      files={listedFiles(changed, outputs, cwd).map((file) => ({
        ...file,
        // Sends only what identifies the file; the preview comes back through chatInfoPreview in
        // the model.
        onSelect() {
          const { path, name, source } = file
          send(AppMsg.ChatInfoSelectedFile({ path, name, source }))
        },
      }))}
      filesExpanded={props.chatInfoFilesExpanded}
      changes={changed.length > 0 ? sumOfChanges(changed) : undefined}
      preview={previewOf(props)}
      {...connectorsOf(props)}
      extraSections={
        <>
          <SurgicalLoraChatInfoSection scorecard={props.scorecard} activeLoraPath={props.adapterPath} />
          {props.loop && (
            <LoopSection key={props.loop.loopId} loop={props.loop} conversationId={props.accountConversation} />
          )}
        </>
      }
      onToggleFilesExpanded={() => send(AppMsg.ChatInfoToggledFilesExpanded())}
      onClose={() => send(AppMsg.ClosedChatInfoSidebar())}
    />
  )
})

function scopeOf({
  tp,
  env,
  chatInfoGitBranch,
  cwd,
  lacksModel,
  local,
  running,
  waiting,
  onMessage: send,
}: PanelProps): ChatInfoScope {
  // Undefined when no project is active or its id is not in the list; then neither a name nor a
  // way to open it is passed.
  const project = tp.projects.find(({ id }) => id === tp.activeProjectId)
  // The label takes the first that holds: waiting goes before working, since a reply may still be
  // running while it asks, and a missing model is told only when neither is so.
  const place = {
    projectName: project?.name,
    onOpenProject: project && (() => send(AppMsg.TpOpenedProject({ projectId: project.id }))),
    folderPath: cwd,
    branchName: chatInfoGitBranch,
    statusLabel: waiting ? 'Waiting for you' : running ? 'Working' : lacksModel ? 'No model' : 'Ready',
  }
  if (local) {
    // An agent at work keeps its folder.
    const onOpenEnvironmentSettings = running ? undefined : () => send(AppMsg.RequestedPickCwd())
    return { ...place, hostLabel: 'Local files', executionTarget: 'desktop', onOpenEnvironmentSettings }
  }
  // An unknown environment leaves the name undefined; the settings can still be opened, even while
  // an agent runs.
  const environmentName = env.environments.find(({ id }) => id === env.activeEnvId)?.name
  const onOpenEnvironmentSettings = () => send(AppMsg.EnvOpenedEnvironments())
  return { ...place, environmentName, executionTarget: 'cloud', onOpenEnvironmentSettings }
}

/**
 * Used only when the limit of the chosen model is undefined.
 */
const usualContextLimit = 128_000

/**
 * 24,000 prompt tokens against a limit of 32,000 give 75. The result is neither rounded nor capped
 * here, so a prompt above the limit gives more than 100.
 */
const contextOf = (
  { promptTokens = 0, outputTokens }: TurnStats,
  contextLimit = usualContextLimit,
): ChatInfoContext => ({
  contextPct: (promptTokens / contextLimit) * 100,
  outputTokens,
})

/**
 * The picture is looked up among the outputs by path, so a file that is not among them has none.
 * The switch of modes is offered only with a patch.
 */
function previewOf({
  chatInfoPreview: preview,
  outputs,
  onMessage: send,
}: PanelProps): ChatInfoPreviewProps | undefined {
  if (!preview) return
  return {
    ...preview,
    image: outputs.find(({ path }) => path === preview.path)?.image,
    onClose: () => send(AppMsg.ChatInfoClosedPreview()),
    onReveal: () => send(AppMsg.ChatInfoRevealedFile({ path: preview.path })),
    onSwitchMode: preview.patch ? (mode) => send(AppMsg.ChatInfoSwitchedPreviewMode({ mode })) : undefined,
  }
}

/** Without any that is switched on, there is nothing to tell of connectors. */
function connectorsOf(props: PanelProps): Partial<ChatInfoSidebarProps> {
  const { chatInfoConnectorsOpen, mcpConnectors, tools, onMessage: send } = props
  const enabled = mcpConnectors.filter((connector) => connector.enabled)
  // An empty object adds nothing when it is spread, so the sidebar gets neither the list nor its
  // callbacks.
  if (enabled.length === 0) return {}
  const openSettings = () => send(AppMsg.RequestedOpenSettings())
  // Each connector leads to the same settings. Its name is the one from the app until the tool
  // servers have been loaded, then the display name if the server has one.
  return {
    connectors: enabled.map(({ id, name }) => ({
      id,
      name: tools.state?.servers.find((server) => server.id === id)?.displayName ?? name,
      provider: 'custom_mcp',
      standing: standingOf(id, tools),
      onSelect: openSettings,
    })),
    connectorsOpen: chatInfoConnectorsOpen,
    onToggleConnectors: () => send(AppMsg.ChatInfoToggledConnectors()),
    onConnectTools: openSettings,
  }
}

/** As the settings show it; undefined until it is known. */
function standingOf(serverId: string, { state, connections }: ToolsState) {
  // The state is searched by id, the connections by the name found there, so a connection can't be
  // matched before the state is known.
  const server = state?.servers.find(({ id }) => id === serverId)
  if (!state || !server) return
  // May find nothing; describeServer is then called with undefined for the connection.
  const connection = connections.find(({ name }) => name === server.name)
  return describeServer(server, state, connection)
}

/**
 * Object.fromEntries forgets which names it was given, hence the cast. Values are passed on as
 * they are, not copied.
 */
const pick = <Item extends object, Field extends keyof Item>(item: Item, fields: readonly Field[]) =>
  Object.fromEntries(fields.map((field) => [field, item[field]])) as Pick<Item, Field>
