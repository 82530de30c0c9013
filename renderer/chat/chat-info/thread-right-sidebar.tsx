/*
 * Keeps the sidebar's state and reads from the cloud what the transcript doesn't tell. When
 * loadKey no longer matches the stored loadedKey, the subscription sends AutoLoad, which stores
 * the new key and starts the read; SettledTelemetry then puts the result into the model. Choosing
 * a file and switching the preview's mode both pass through showPreview, which reads the file if
 * need be. Clicks that lead out of the sidebar become events for the parent, and the view merges
 * model and props into what ChatInfoSidebar draws.
 */
import { command, component, once, set, tagged } from '#platform/page/index.ts'
import type { ChatInfoPreviewState } from '../../app/model/chat-info.ts'
import {
  type ChosenFile,
  choosePreview,
  fillPreview,
  type LoadedFile,
  switchPreview,
} from '../../app/model/chat-info-preview.ts'
import type { RsiLoopOverride } from '../../rsi/loop-overrides.ts'
import type { RsiLoop } from '../../rsi/records.ts'
import { LoopSection } from '../../rsi/view/loop-section.tsx'
import { readThreadFile, readThreadTelemetry, type ThreadTelemetry } from '../commands/thread-telemetry.ts'
import { ChatInfoSidebar } from './chat-info-sidebar.tsx'
import { type ChatInfoOutputItem, uniqueByName } from './output-item.ts'
import type { ChatInfoScope } from './scope-section.tsx'

interface ThreadRightSidebarShape {
  props: {
    /** A session of the cloud. */
    sessionId: string
    signedIn: boolean
    isEmptyChat: boolean
    /** A turn runs. */
    running: boolean
    /** `starting` while the session's machine does. */
    workerStatus?: string
    executionTarget: 'cloud' | 'desktop'
    /**
     * In the cloud, blank and "Default" both count as the ordinary place, which scopeOf may leave
     * unnamed.
     */
    environmentName: string
    repoSlug: string | null
    /**
     * Used while the model's gitBranch is null.
     */
    branchName: string | null
    contextPct: number
    outputTokens: number | null
    /** With every new message, what the cloud knows is read again. */
    messageCount: number
    /**
     * Part of the load key. Without it, the project's row gets no click handler.
     */
    projectId: string | null
    projectName: string | null
    modeLabel?: string | null
    /**
     * Only then is a close handler passed on.
     */
    isMobile?: boolean
    /** The files that the transcript names. */
    messageOutputs: readonly ChatInfoOutputItem[]
    /** Takes the place of the one that the session's messages tell of. */
    rsiLoop?: RsiLoop | null
  }
  /**
   * Contains the telemetry's own fields, so a settled result can be set in one go.
   */
  model: ThreadTelemetry & {
    /**
     * The key of the last load that was begun, whether or not it has settled.
     */
    loadedKey: string
    connectorsOpen: boolean
    outputsExpanded: boolean
    preview: ChatInfoPreviewState | null
  }
  messages: {
    AutoLoad: { key: string }
    SettledTelemetry: { result: ThreadTelemetry }
    ToggledConnectors: {}
    ToggledOutputsExpanded: {}
    ClickedOpenEnvironments: {}
    ClickedOpenSettings: {}
    ClickedOpenProject: { projectId: string }
    ClickedOpenPrUrl: { url: string }
    ClickedClose: {}
    SelectedOutputItem: ChosenFile
    SwitchedPreviewMode: { mode: ChatInfoPreviewState['mode'] }
    ClosedPreview: {}
    SettledFilePreview: LoadedFile
    ChangedRsiLoop: { override: RsiLoopOverride }
  }
  /**
   * What the parent has to carry out. The updates that emit these leave the model as it is.
   */
  events: {
    RequestedOpenEnvironments: {}
    RequestedOpenSettings: {}
    RequestedOpenProject: { projectId: string }
    RequestedOpenExternalUrl: { url: string }
    RequestedClose: {}
    RsiLoopMutated: { override: RsiLoopOverride }
  }
}
type Props = ThreadRightSidebarShape['props']
type Model = ThreadRightSidebarShape['model']
const Msg = tagged<ThreadRightSidebarShape['messages']>()
const Event = tagged<ThreadRightSidebarShape['events']>()

const ThreadRightSidebarLoad = command('vantrel/ThreadRightSidebarLoad', readThreadTelemetry, { mode: 'switch' })
const ThreadRightSidebarFilePreview = command('vantrel/ThreadRightSidebarFilePreview', readThreadFile, {
  mode: 'switch',
})

/** What belongs to a conversation that runs in the cloud. It reads by itself what the transcript doesn't tell. */
export const ThreadRightSidebar = component<ThreadRightSidebarShape>('ThreadRightSidebar', {
  // Filled with empty telemetry so that the view can draw before the first answer. The empty
  // loadedKey equals no real key, since those contain colons, and so the first load starts by
  // itself.
  init: () => ({
    loadedKey: '',
    connectorsOpen: true,
    outputsExpanded: false,
    preview: null,
    connectors: [],
    diffFiles: [],
    additions: 0,
    deletions: 0,
    changedFileCount: 0,
    gitBranch: null,
    prUrl: null,
    prNumber: null,
    rsiLoop: null,
  }),
  // Asks for a load only while the keys differ. A second message turns "s:1:0:1:p/1" into
  // "s:1:0:2:p/1"; once AutoLoad has stored that, the entry is false again.
  subscriptions: ({ loadedKey }, props) => {
    const key = loadKey(props)
    return [key !== loadedKey && once(`vantrel/ThreadRightSidebarAutoLoad/${key}`, Msg.AutoLoad({ key }))]
  },
  update: {
    // The key is stored before the answer comes, so that a slow load isn't asked for again with
    // the same key. messageCount isn't handed to the command: it only causes the reading.
    AutoLoad: (model, { key }, { sessionId, signedIn, isEmptyChat, projectId }) => [
      set(model, { loadedKey: key }),
      ThreadRightSidebarLoad({ sessionId, signedIn, isEmptyChat, projectId }).as((result) =>
        Msg.SettledTelemetry({ result }),
      ),
    ],
    // Replaces the telemetry's fields and leaves the open sections and the preview as they were.
    SettledTelemetry: (model, { result }) => set(model, result),
    ToggledConnectors: (model) => set(model, { connectorsOpen: !model.connectorsOpen }),
    ToggledOutputsExpanded: (model) => set(model, { outputsExpanded: !model.outputsExpanded }),

    ClickedOpenEnvironments: (model) => [model, Event.RequestedOpenEnvironments()],
    ClickedOpenSettings: (model) => [model, Event.RequestedOpenSettings()],
    ClickedOpenProject: (model, project) => [model, Event.RequestedOpenProject(project)],
    ClickedOpenPrUrl: (model, page) => [model, Event.RequestedOpenExternalUrl(page)],
    ClickedClose: (model) => [model, Event.RequestedClose()],

    // The changed file is looked up by its exact path. One that only the transcript names finds
    // none, and choosePreview gets undefined.
    SelectedOutputItem: (model, file, props) => {
      const changed = model.diffFiles.find(({ path }) => path === file.path)
      return showPreview(model, choosePreview(model.preview, file, changed), props)
    },
    // Does nothing once the preview is closed.
    SwitchedPreviewMode: (model, { mode }, props) =>
      model.preview ? showPreview(model, switchPreview(model.preview, mode), props) : model,
    ClosedPreview: (model) => set(model, { preview: null }),
    // The preview may have been closed since the reading began, so fillPreview is given the
    // present one along with the file.
    SettledFilePreview: (model, file) => set(model, { preview: fillPreview(model.preview, file) }),
    ChangedRsiLoop: (model, changed) => [model, Event.RsiLoopMutated(changed)],
  },
  view: ({ model, props, send }) => {
    // diffFiles go before messageOutputs into uniqueByName, which keeps the first of a name. If
    // src/a.ts has changed and an answer also names a.ts, the one row is the changed file, with
    // its counts.
    const { contextPct, outputTokens, modeLabel, messageOutputs, projectId } = props
    const { additions, deletions, changedFileCount, diffFiles, preview, prUrl, prNumber } = model
    // Shared by the connectors and the button to connect tools.
    const openSettings = () => send(Msg.ClickedOpenSettings())
    // A null prop also falls back to the loop that was loaded.
    const loop = props.rsiLoop ?? model.rsiLoop
    return (
      <ChatInfoSidebar
        testId="thread-right-sidebar"
        scope={{
          ...scopeOf(model, props),
          onOpenProject: projectId ? () => send(Msg.ClickedOpenProject({ projectId })) : undefined,
          // The scope's settings lead to the environments, not to the settings that openSettings
          // asks for.
          onOpenEnvironmentSettings: () => send(Msg.ClickedOpenEnvironments()),
        }}
        context={{ contextPct, outputTokens, modeLabel }}
        files={uniqueByName([...diffFiles, ...messageOutputs]).map((file) => ({
          ...file,
          onSelect() {
            const { path, name, source } = file
            send(Msg.SelectedOutputItem({ path, name, source }))
          },
        }))}
        filesExpanded={model.outputsExpanded}
        changes={
          changedFileCount > 0
            ? {
                additions,
                deletions,
                changedFileCount,
                prUrl,
                prNumber,
                onOpenPrUrl: () => prUrl && send(Msg.ClickedOpenPrUrl({ url: prUrl })),
              }
            : undefined
        }
        preview={
          preview
            ? {
                ...preview,
                onClose: () => send(Msg.ClosedPreview()),
                onSwitchMode: preview.patch ? (mode) => send(Msg.SwitchedPreviewMode({ mode })) : undefined,
              }
            : undefined
        }
        connectors={model.connectors.map((connector) => ({ ...connector, onSelect: openSettings }))}
        connectorsOpen={model.connectorsOpen}
        extraSections={
          loop && (
            <LoopSection
              key={loop.loopId}
              loop={loop}
              conversationId={props.signedIn ? props.sessionId : ''}
              onRsiLoopMutated={(changed) => send(Msg.ChangedRsiLoop(changed))}
            />
          )
        }
        onToggleFilesExpanded={() => send(Msg.ToggledOutputsExpanded())}
        onToggleConnectors={() => send(Msg.ToggledConnectors())}
        onConnectTools={openSettings}
        onClose={props.isMobile ? () => send(Msg.ClickedClose()) : undefined}
      />
    )
  },
})

/**
 * Everything whose change calls for a new reading. Session "s", signed in, not empty, one message
 * and project "p/1" give "s:1:0:1:p/1"; a null project leaves the end blank. The running flag and
 * workerStatus are absent, so a change in them alone reads nothing.
 */
const loadKey = ({ sessionId, signedIn, isEmptyChat, messageCount, projectId }: Props) =>
  [sessionId, signedIn ? 1 : 0, isEmptyChat ? 1 : 0, messageCount, projectId ?? ''].join(':')

/**
 * Stores the preview and reads its file only if it is marked as loading; otherwise the second
 * entry is falsy and no command runs. The `as const` keeps the pair a tuple for the type checker.
 */
const showPreview = (model: Model, preview: ChatInfoPreviewState | null, { sessionId }: Props) =>
  [
    set(model, { preview }),
    preview?.loading && ThreadRightSidebarFilePreview({ sessionId, path: preview.path }).as(Msg.SettledFilePreview),
  ] as const

/**
 * Works out the place and its status for ScopeSection. The branch that git reports goes before the
 * one from the props.
 */
function scopeOf({ gitBranch }: Model, props: Props): ChatInfoScope {
  const { executionTarget, projectName, repoSlug, running, workerStatus } = props
  const branchName = gitBranch ?? props.branchName
  const environmentName = props.environmentName.trim()
  const isStarting = workerStatus === 'starting'
  const place = { projectName, repoSlug, branchName }
  // Such a place is worth a row only when something else is known. Idle, with no project,
  // repository or branch, it returns just the empty fields and no host; with the branch "main" it
  // goes on to "Default" and "Ready".
  const isOrdinary = executionTarget === 'cloud' && (!environmentName || environmentName === 'Default')
  // By itself, the ordinary place says nothing.
  if (isOrdinary && !isStarting && !running && !projectName && !repoSlug && !branchName) return place
  const idle = executionTarget === 'desktop' ? 'Local' : 'Ready'
  // A running turn outranks a starting machine: if both hold, the label is "Working".
  const statusLabel = running ? 'Working' : isStarting ? 'Connecting' : idle
  // The environment's name goes out as hostLabel. If it's blank, ScopeSection has no host to show,
  // and so no status either.
  return { ...place, hostLabel: environmentName, executionTarget, statusLabel }
}
