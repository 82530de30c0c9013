/*
 * Keeps the state of a chat and decides for each message what the model becomes and what is asked
 * of the outside. Handlers return a model alone, or a list of the model and the requests that go
 * with it, whose answers come back as further messages. Answers about a thread carry its id, and
 * those for a thread that was left are dropped. While a turn runs, each loaded thread asks for the
 * next load, until the turn has ended and the sidebar is read once more.
 */
import { cancel, component, type Fresh, type Next, once, set, tagged } from '#platform/page/index.ts'
import { type ChatAppShellShape, Msg } from '../chat-shell-model.ts'
import { type ChatThreadSnapshot, type ChatTransportMessage, emptyExecutionContext } from '../chat-transport.ts'
import {
  CreateConversation,
  LoadConversation,
  LoadRightRail,
  LoadSidebar,
  SendMessage,
  StopTurn,
  UseVoice,
  voiceNews,
  WriteDictated,
} from '../commands.ts'
import { ChatAppShellView } from './chat-shell-view.tsx'

/** While an agent answers, its reply is read so often. */
const REFRESH_MS = 1000

type Model = ChatAppShellShape['model']
const Event = tagged<ChatAppShellShape['events']>()

/**
 * What must be forgotten when the thread changes. Spread it before the fields that differ, as the
 * later ones win.
 */
const newThread = { conversationId: '', title: 'New chat', messages: [], streaming: false, loadingConversation: false }

/**
 * A chat for pages that have nothing else of the program: threads, messages and what belongs to them. All it needs is a
 * `ChatTransport`.
 */
export const ChatAppShell = component<ChatAppShellShape>('ChatAppShell', {
  // A page that opens with a thread id starts as loading, so it shows the ring and not an empty
  // chat until `Started` has had the thread read.
  init: ({ initialConversationId = '' }) => ({
    ...newThread,
    platform: 'web',
    loadingSidebar: true,
    conversations: [],
    projects: [],
    expandedProjectIds: [],
    sidebarOpen: true,
    sidebarSearchOpen: false,
    sidebarSearchQuery: '',
    focusMode: false,
    recoveryModalOpen: false,
    conversationId: initialConversationId.trim(),
    loadingConversation: initialConversationId.trim() !== '',
    chatInfoOpen: true,
    chatInfoConnectorsOpen: true,
    chatInfoFilesExpanded: false,
    rightRail: emptyExecutionContext('web'),
    voice: null,
  }),
  subscriptions: () => [
    once('vantrel/ChatAppShellBoot', Msg.Started()),
    voiceNews().as((news) => Msg.HeardVoice({ news })),
  ],
  update: {
    Started: (model) => [model, loadSidebar, ...loadThread(model.conversationId)],
    // An answer without a snapshot leaves the lists as they were, so threads already shown don't
    // vanish.
    SidebarLoaded: (model, { platform, snapshot }) => {
      const { conversations, projects } = snapshot ?? model
      return set(model, { platform, loadingSidebar: false, conversations, projects })
    },

    SelectedConversation: (model, { conversationId }) => [
      set(model, { ...newThread, conversationId, loadingConversation: true }),
      ...loadThread(conversationId),
    ],
    // Dropping an answer for another thread also ends the refreshing of that thread, since
    // `followTurn` isn't reached. Without a snapshot the messages and `streaming` stay, so a
    // running turn is simply asked for again.
    ConversationLoaded: (model, { conversationId, snapshot }) => {
      if (conversationId !== model.conversationId) return model
      const next = set(model, { loadingConversation: false, ...(snapshot && shown(snapshot)) })
      return [next, ...followTurn(model, next)]
    },
    RightRailLoaded: (model, { rightRail }) => set(model, { rightRail }),
    StartedNewConversation: (model, { projectId }) => [
      set(model, newThread),
      CreateConversation({ projectId }).as((conversationId) => Msg.ConversationCreated({ conversationId, projectId })),
    ],
    ConversationCreated: (model, { conversationId: id, projectId }, _, { now }) => {
      // Meanwhile the person has opened another one.
      if (!id || model.conversationId) return model
      // Puts the thread into the sidebar without reading the list again. Filtering by id keeps it
      // from appearing twice if the list already has it.
      const summary = { id, title: 'New chat', projectId, updatedMs: now, pinned: false, running: false }
      const others = model.conversations.filter((conversation) => conversation.id !== id)
      return [set(model, { conversationId: id, conversations: [summary, ...others] }), loadRightRail(id)]
    },

    SubmittedPrompt: (model, { prompt }, _, fresh) => submit(model, prompt.trim(), fresh),
    // `to` is compared with the open thread, while `conversationId` is the id to go on with, which
    // may be another one. Without a snapshot `streaming` is still true from `submit`, so the
    // refreshing starts here.
    MessageSent: (model, { accepted, conversationId, snapshot, to }) => {
      if (to !== model.conversationId) return model
      if (!accepted) {
        // The newest message of the person carries the error. With user, assistant, user that is
        // index 2; with none the index is -1 and nothing is marked.
        const refused = model.messages.findLastIndex(({ role }) => role === 'user')
        const messages = model.messages.map((message, index) =>
          index === refused ? { ...message, errorText: 'This message was not sent.' } : message,
        )
        return [set(model, { streaming: false, messages }), readOut(to, messages, true)]
      }
      const next = set(model, { conversationId, ...(snapshot && shown(snapshot)) })
      return [next, ...followTurn(model, next)]
    },
    // The page stops showing work at once and doesn't wait for the cloud. The empty but whole
    // answer tells the voice that nothing more will come.
    RequestedStopTurn: (model) => [
      set(model, { streaming: false }),
      StopTurn({ conversationId: model.conversationId }),
      readOut(model.conversationId, [], true),
    ],

    // Words said in a conversation are submitted like a typed prompt, whereas dictated ones are
    // only written into the composer. A changed view just replaces what the composer shows of the
    // voice.
    HeardVoice: (model, { news }, _, fresh) => {
      if (news.kind === 'changed') return set(model, { voice: news.view })
      return news.kind === 'said' ? submit(model, news.text, fresh) : [model, WriteDictated({ text: news.text })]
    },
    ToggledVoice: (model, { what }) => [model, UseVoice({ act: (voice) => voice.toggle(what) })],
    StoppedVoice: (model) => [model, UseVoice({ act: (voice) => voice.stop() })],

    ToggledSidebar: (model) => set(model, { sidebarOpen: !model.sidebarOpen }),
    ClosedSidebar: (model) => set(model, { sidebarOpen: false }),
    ToggledSidebarSearch: (model) =>
      set(model, { sidebarSearchOpen: !model.sidebarSearchOpen, sidebarSearchQuery: '' }),
    UpdatedSidebarSearch: (model, { query }) => set(model, { sidebarSearchQuery: query }),
    ToggledProjectFolder: (model, { projectId }) => {
      const { expandedProjectIds: ids } = model
      const expandedProjectIds = ids.includes(projectId) ? ids.filter((id) => id !== projectId) : [...ids, projectId]
      return set(model, { expandedProjectIds })
    },
    ToggledChatInfo: (model) => set(model, { chatInfoOpen: !model.chatInfoOpen }),
    ToggledChatInfoConnectors: (model) => set(model, { chatInfoConnectorsOpen: !model.chatInfoConnectorsOpen }),
    ToggledChatInfoFiles: (model) => set(model, { chatInfoFilesExpanded: !model.chatInfoFilesExpanded }),
    ToggledFocusMode: (model) => set(model, { focusMode: !model.focusMode }),
    // The recovery key has its dialog here. Other picks leave the model alone and go out as an
    // event.
    PickedAccountItem: (model, picked) =>
      picked.action === 'privacy'
        ? set(model, { recoveryModalOpen: true })
        : [model, Event.PickedAccountAction(picked)],
    ClosedRecoveryModal: (model) => set(model, { recoveryModalOpen: false }),
  },
  view: ChatAppShellView,
})

/**
 * Shows the message at once and marks the thread as streaming before anything is answered. The
 * added message stays until a snapshot replaces the whole list. A chat without an id gets one
 * here, which is why `ConversationCreated` does nothing when the model already has an id.
 */
function submit(model: Model, prompt: string, { now, uuid }: Fresh): Next<ChatAppShellShape> {
  if (!prompt) return model
  const message = { id: uuid(), text: prompt, streaming: false, errorText: '', createdMs: now, role: 'user' as const }
  // What is said next, before the answer comes, belongs to the same one.
  const conversationId = model.conversationId || uuid()
  return [
    set(model, { conversationId, messages: [...model.messages, message], streaming: true }),
    // What is being read doesn't have the new message.
    cancel(LoadConversation),
    SendMessage({ conversationId, prompt }).as(Msg.MessageSent),
  ]
}

const loadSidebar = LoadSidebar().as(Msg.SidebarLoaded)
const loadRightRail = (conversationId: string) =>
  LoadRightRail({ conversationId }).as((rightRail) => Msg.RightRailLoaded({ rightRail }))
const loadMessages = (conversationId: string, afterMs = 0) =>
  LoadConversation({ conversationId, afterMs }).as(Msg.ConversationLoaded)

/** Reads the reply as it grows. A turn that has ended may have named its thread. */
function followTurn(before: Model, { conversationId, messages, streaming }: Model) {
  // Compares the turn before and after. Idle to idle asks for nothing; still running asks for the
  // thread again after 1000 ms; running to ended reads the sidebar once and gives the voice the
  // whole answer.
  if (!streaming && !before.streaming) return []
  return [
    streaming ? loadMessages(conversationId, REFRESH_MS) : loadSidebar,
    readOut(conversationId, messages, !streaming),
  ]
}

/** Lets people who talk with the agent hear the answer. An answer may be missing, for which nobody waits then. */
function readOut(conversationId: string, messages: readonly ChatTransportMessage[], isWhole: boolean) {
  // While the last message is still the person's own, the text is empty. The id, such as `b/m-1`,
  // stays the same while one reply grows, and changes with the next message.
  const last = messages.at(-1)
  const text = last?.role === 'assistant' ? last.text : ''
  return UseVoice({ act: (voice) => voice.followAnswer({ id: `${conversationId}/${last?.id}`, text, isWhole }) })
}

/**
 * A chat without an id has no messages to read, so that entry is `false`. The right rail is asked
 * for in both cases.
 */
const loadThread = (conversationId: string) => [
  conversationId !== '' && loadMessages(conversationId),
  loadRightRail(conversationId),
]

const shown = ({ title, messages, running }: ChatThreadSnapshot) => ({ title, messages, streaming: running })
