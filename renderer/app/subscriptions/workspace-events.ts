/*
 * Asks the host once for its whole state and listens to its events meanwhile, turning both into
 * messages for the page. An event goes through `recordOf` to the reader of its kind, and
 * `stateMessages` leads the fields of the state through the same readers, so that both are decoded
 * by the same rules. The two paths share `heard` and `hasModels`: what an event has told before
 * the state arrives isn't overwritten by the older state. Values from the host are taken as
 * unknown, and a reader that can't make sense of one gives null, which `tell` drops.
 */
import { subscription } from '#platform/page/index.ts'
import { decodeChatStates } from '#shared/contracts/chat-state.ts'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { readPageSettings } from '#shared/contracts/prefs.ts'
import { decodeQuestionForm, decodeQuestionFormList, type PendingPermission } from '#shared/contracts/questions.ts'
import {
  decodeClaudeDelegateStatus,
  decodeErgoStatus,
  decodeFireworksStatus,
  decodeSubqStatus,
} from '#shared/contracts/status.ts'
import { decodeTBenchTaskOptions } from '#shared/contracts/tbench.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { list, maybeFlag, maybeText, recordReader, text, trimmed } from '#shared/json/readers.ts'
import { decodeModelList } from '#shared/models/picker-models.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'
import type { SidebarMessages } from '../model/messages/sidebar.ts'
import { AppMsg } from '../model/messages.ts'
import { decodeClaudeDelegateSettings } from '../model/providers.ts'

/** What the host tells of settings, models and requests: first how all of it stands, then each change. */
export const workspaceEvents = subscription<AppMsg>('vantrel/AppLocalModelEvents', (emit) => {
  const bridge = getIdeBridge()
  /** Kinds of events that came before the state, which takes a while to read: they are newer. */
  const heard = new Set<string>()
  /** The list of models came with one of them, so that of the state is older, too. */
  let hasModels = false
  const tell = (message: AppMsg | null | undefined) => message && emit(message)
  bridge?.invokeIde('ideGetState').then(
    (state) => {
      // The emptied list reaches all readers of the state: the preferences are still told, with
      // `models: []`, and the status messages leave the field out.
      const newest = hasModels ? { ...state, models: [] } : state
      for (const [kind, message] of stateMessages(newest)) if (!heard.has(kind)) tell(message)
    },
    () => {}, // Each change is still told.
  )
  // The state was asked for above, but its promise can't be handled before the running code is
  // through, so this listener is in place by then. Without a bridge there is nothing to listen to
  // or to stop.
  return bridge?.onIdeEvent?.((told) => {
    const event = recordOf(told)
    const kind = textOf(event?.kind) ?? ''
    heard.add(kind)
    // An empty or unreadable list doesn't count, so the state may still supply the models. Once
    // true, it stays so.
    hasModels ||= decodeModelList(event?.models).length > 0
    // `hasOwn` keeps a kind such as 'constructor' from finding what each object inherits.
    if (event && Object.hasOwn(readers, kind)) tell(readers[kind as keyof typeof readers]?.(event))
  })
})

/** The messages of events. What can't be read makes none. */
const readers: { readonly [Kind in IdeEvent['kind']]?: (event: JsonRecord) => AppMsg | null } = {
  prefs: readPreferences,
  local_model: (event) => {
    const snapshot = decodeLocalModelSnapshot(event.snapshot)
    return snapshot && AppMsg.LocalModelSnapshotReceived({ snapshot })
  },
  ergo_status: (event) => {
    const status = decodeErgoStatus(event.ergoStatus)
    return status && AppMsg.ErgoStatusReceived({ status, ...modelsOf(event) })
  },
  subq_status: (event) => {
    const status = decodeSubqStatus(event.subqStatus)
    return status && AppMsg.SubqStatusReceived({ status, ...modelsOf(event) })
  },
  fireworks_status: (event) => {
    const status = decodeFireworksStatus(event.fireworksStatus)
    return status && AppMsg.FireworksStatusReceived({ status, ...modelsOf(event) })
  },
  claude_delegate_status: ({ claudeDelegateStatus, prefs }) => {
    const status = decodeClaudeDelegateStatus(claudeDelegateStatus)
    return status && AppMsg.ClaudeDelegateStatusReceived({ status, prefs: decodeClaudeDelegateSettings(prefs) })
  },
  qwen4_inference_toggle: () => AppMsg.ToggledViz({ pane: 'qwen4_inference' }),
  // Only the way out makes a message; `poppedOut: false` is passed over.
  qwen4_inference_popout: ({ poppedOut }) =>
    poppedOut === true ? AppMsg.PoppedOutViz({ pane: 'qwen4_inference' }) : null,
  surgery_studio_popout: ({ poppedOut }) =>
    poppedOut === true ? AppMsg.PoppedOutViz({ pane: 'surgery_studio' }) : null,
  mcp_state: ({ mcpState }) => AppMsg.McpConnectorsReceived({ connectors: decodeMcpServers(mcpState) }),
  tbench_catalog: ({ tbenchTasks }) => {
    const tasks = decodeTBenchTaskOptions(tbenchTasks)
    // An empty catalog makes no message, so it can't replace one that was told before.
    return tasks.length > 0 ? AppMsg.TBenchCatalogReceived({ tasks }) : null
  },
  question_asked: (event) => {
    // The form may lie under `request` or be the event itself.
    const question = decodeQuestionForm(event.request ?? event)
    return question && AppMsg.QuestionAskedReceived({ question })
  },
  question_resolved: ({ id: told, status }) => {
    const id = trimmedTextOf(told)
    // Only the exact word 'cancelled' counts as such. Anything else, 'CANCELLED' or a missing
    // status too, becomes 'replied'.
    const answer = status === 'cancelled' ? status : 'replied'
    return id ? AppMsg.QuestionResolvedReceived({ id, status: answer }) : null
  },
  // Makes a message even when the field is missing, as does `mcp_state`. That is why
  // `stateMessages` first looks whether the state has the field: an old host's silence would
  // otherwise be told as news.
  chat_states: ({ chatStates }) => AppMsg.ChatStatesReceived({ chatStates: decodeChatStates(chatStates) }),
  conversation_changed(told) {
    const change = readConversationChange(told)
    // Without an id there is no telling which conversation has changed.
    return change.id ? AppMsg.ConversationChanged(change) : null
  },
  permission_asked: ({ request }) => {
    const permission = decodePermission(request)
    return permission && AppMsg.PermissionAskedReceived({ permission })
  },
  permission_replied: ({ id: told }) => {
    const id = trimmedTextOf(told)
    return id ? AppMsg.PermissionResolvedReceived({ id }) : null
  },
}

const readConversationChange = recordReader<SidebarMessages['ConversationChanged']>({
  id: trimmed(),
  title: maybeText,
  pinned: maybeFlag,
  archived: maybeFlag,
})

/** The whole state has the same fields as the events that tell its changes; their kinds stand beside the messages. */
function stateMessages(state: JsonRecord): readonly (readonly [kind: string, message: AppMsg | null])[] {
  // Their kinds below, 'questions' and 'permissions', differ from those of the events
  // `question_asked` and `permission_asked`. So a request that comes before the state doesn't keep
  // the pending ones from being told.
  const questions = decodeQuestionFormList(state.pendingQuestions)
  const permissions = listOf(state.pendingPermissions, decodePermission)
  return [
    ['prefs', readPreferences(state)],
    ['local_model', readers.local_model!({ snapshot: state.localModel })],
    ['ergo_status', readers.ergo_status!(state)],
    ['subq_status', readers.subq_status!(state)],
    ['fireworks_status', readers.fireworks_status!(state)],
    ['claude_delegate_status', readers.claude_delegate_status!(state)],
    ['mcp_state', 'mcpState' in state ? readers.mcp_state!(state) : null],
    ['tbench_catalog', readers.tbench_catalog!(state)],
    ['chat_states', 'chatStates' in state ? readers.chat_states!(state) : null],
    // These add to what has been asked since.
    ['questions', questions.length > 0 ? AppMsg.PendingQuestionsHydrated({ questions }) : null],
    ['permissions', permissions.length > 0 ? AppMsg.PendingPermissionsHydrated({ permissions }) : null],
  ]
}

/** Which model is chosen decides the host, also when a person signs in or out. */
function readPreferences({ prefs, models: told }: JsonRecord): AppMsg | null {
  const selectedModel = trimmedTextOf(recordOf(prefs)?.selectedModel) ?? ''
  const models = decodeModelList(told)
  // One of the two is enough: a list of models without a choice is told with an empty
  // `selectedModel`.
  if (!selectedModel && models.length === 0) return null
  const { antigravityDelegateEnabled, claudeDelegateEnabled } = recordOf(prefs) ?? {}
  // `colorTheme` is taken out so that it doesn't travel on in `settings`, and
  // `interactiveApprovals` gets a field of its own, where a missing value becomes false.
  const { colorTheme: _, interactiveApprovals, ...settings } = readPageSettings(prefs)
  return AppMsg.IdePreferencesSynced({
    selectedModel,
    models,
    interactiveApprovals: interactiveApprovals === true,
    settings,
    delegates: [
      ...(claudeDelegateEnabled === true ? ['claude' as const] : []),
      ...(antigravityDelegateEnabled === true ? ['antigravity' as const] : []),
    ],
  })
}

function modelsOf(event: JsonRecord) {
  const models = decodeModelList(event.models)
  // The field is left out, not sent empty, so a status without models doesn't look like news of an
  // empty list.
  return models.length > 0 ? { models } : {}
}

const decodeMcpServers = (mcpState: unknown) =>
  listOf(recordOf(mcpState)?.servers, (server) => {
    const told = recordOf(server)
    const id = trimmedTextOf(told?.id)
    // `{ id: ' a ' }` becomes id 'a', name 'a', enabled true: the name falls back on the id, and
    // only an explicit false turns a server off. One without an id is dropped, even if it has a
    // name.
    return id ? { id, name: trimmedTextOf(told?.name) ?? id, enabled: told?.enabled !== false } : null
  })

const readPermission = recordReader<PendingPermission>({
  id: trimmed(),
  sessionId: text(),
  conversationId: trimmedTextOf,
  action: text(),
  resources: list(textOf),
  message: text(),
  reasons: list(textOf),
  always: list(textOf),
  input: recordOf,
  command: trimmedTextOf,
  diff: textOf,
  defaultToNo: maybeFlag,
  suppressAlwaysAllowRule: maybeFlag,
})

function decodePermission(value: unknown): PendingPermission | null {
  // The reader gives a record for unreadable input too, so the id decides: without one, a reply
  // couldn't be matched to its request.
  const permission = readPermission(value)
  return permission.id ? permission : null
}
