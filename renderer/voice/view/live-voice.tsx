/*
 * Keeps a voice conversation going beside the rest of the page and passes its state to the
 * composer, which is rendered as its child. The settings decide whether there is a call: while
 * they are set, a subscription runs it and brings its events back as messages, from which the
 * update makes the next conversation and commands for the running call. A tool call takes a longer
 * way, through a tool run and sometimes a coding chat, before its answer goes back to the
 * assistant. Chats that were begun outlive the call, so a later one still knows them.
 */
import type { ComponentChildren } from 'preact'
import { component, type Fresh, once, set, tagged } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { voiceWanted } from '../../app/model/begin-voice.ts'
import { LoadAppConversation } from '../../app/model/commands/conversations.ts'
import type { StoredTranscript } from '../../app/model/messages/voice.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { conversationTitleFromText } from '../../session/conversation-title.ts'
import {
  type AwaitedChat,
  endNote,
  isAtHand,
  isAtWork,
  recordDispatchedConversation,
  WaitForChat,
} from '../live/coding-chats.ts'
import type { VoiceSessionEvent } from '../live/gemini-live-voice-session.ts'
import type { GeminiLiveVoiceConfig, VoiceToolCall } from '../live/protocol.ts'
import { tellLoadedChat } from '../live/read-chat.ts'
import { InCall, RunVoiceTool, voiceCall } from '../live/running-call.ts'
import { saveVoiceTurn } from '../live/save-turn.ts'
import { buildVoiceSystemInstruction } from '../live/system-instruction.ts'
import type { BegunChats, VoiceToolResult } from '../live/tool.ts'
import { readVoiceChoice } from '../live/voice-choice.ts'
import {
  endAction,
  hear,
  nameEnd,
  newConversation,
  noteSpeech,
  upsertTranscript,
  type VoiceSessionSnapshot,
} from '../live/voice-session-snapshot.ts'
import { VoicePanel } from './voice-panel.tsx'

/** What the composer shows of it. */
export interface LiveVoiceView {
  /**
   * Connecting has no state of its own here: it shows as 'thinking', with a note beside it.
   */
  readonly voiceState: 'off' | 'listening' | 'thinking' | 'speaking' | 'error'
  readonly voiceDuplexActive: boolean
  readonly voiceLevel: number
  readonly voiceNote?: string
  readonly voiceError: string | null
  readonly voiceNeedsKey: boolean
  readonly onToggledDictation: () => void
  readonly onStoppedVoice: () => void
  readonly onRequestedVoiceSettings: () => void
}

interface LiveVoiceShape {
  props: {
    model: AppModel
    children: (voice: LiveVoiceView) => ComponentChildren
  }
  model: {
    /** Of the call that goes on. */
    readonly settings: GeminiLiveVoiceConfig | null
    /** Under which the account keeps what is said in it. */
    readonly chatId: string
    readonly conversation: VoiceSessionSnapshot
    /**
     * Survives a change of voice but not the end of a call, since the values for no call reset it.
     */
    readonly muted: boolean
    readonly draft: string
    readonly error: string | null
    readonly needsKey: boolean
    /**
     * Chats that were asked for but aren't at work yet. Their tool calls are still unanswered.
     * Entries are compared by identity, so messages must carry the very object that is in this
     * list.
     */
    readonly awaited: readonly AwaitedChat[]
    /** In this call and those before it. */
    readonly begun: BegunChats
    /** Those of them that are at work: the assistant hears when one ends. */
    readonly working: readonly string[]
  }
  messages: {
    ToggledVoiceView: {}
    /** The person has chosen another voice. */
    VoicePresetSelected: {}
    /** Cuts an answer short, else it ends the call. After the call, its error was read. */
    Stopped: {}
    /**
     * The time comes with the message, so the update needs no clock of its own to date what was
     * heard.
     */
    Heard: { event: VoiceSessionEvent; now: number }
    ToolEnded: { call: VoiceToolCall; result: VoiceToolResult; now: number }
    /** Everything is there that a chat needs to begin, or to go on. */
    ChatReady: { awaited: AwaitedChat; before?: StoredTranscript }
    ChatBegan: { awaited: AwaitedChat }
    ChatRefused: { awaited: AwaitedChat }
    ChatEnded: { id: string }
    /** The person goes on with one. */
    ChatResumed: { id: string }
    /** The rest of the page has to hear of it. */
    CallChanged: {}
    VoiceToggledMute: {}
    VoicePromptDraftChanged: { value: string }
    VoicePromptSent: {}
    OpenedSettings: {}
  }
  events: { Messaged: { message: AppMsg } }
}
const Msg = tagged<LiveVoiceShape['messages']>()
const Event = tagged<LiveVoiceShape['events']>()

const noCall = {
  settings: null,
  chatId: '',
  muted: false,
  draft: '',
  error: null,
  needsKey: false,
  awaited: [],
} as const

/** A conversation with the assistant by voice, which goes on while the person works. The composer stands within it. */
export const LiveVoice = component<LiveVoiceShape>('LiveVoice', {
  init: () => ({ ...noCall, conversation: newConversation, begun: [], working: [] }),
  subscriptions(voice, { model }) {
    const { awaited, begun, error, settings, working } = voice
    return [
      voiceWanted().as((wish) => {
        if (wish === 'mute') return settings && Msg.VoiceToggledMute()
        if (wish === 'change') return settings && Msg.VoicePresetSelected()
        // Toggles only where that leads to what was wished. 'begin' during a call compares true
        // with false and gives nothing, else it would end the call; a wish to end without a call
        // is dropped the same way.
        return (wish === 'begin') === (settings === null) ? Msg.ToggledVoiceView() : null
      }),
      // Who works on has seen it.
      error !== null && model.submitting && once('voice/WorkedOn', Msg.Stopped()),
      callOf(voice) !== model.voiceCall && once(`voice/Changed:${callOf(voice)}`, Msg.CallChanged()),
      settings && voiceCall(settings).as((event) => Msg.Heard({ event, now: Date.now() })),
      ...awaited.map(
        (chat) => isAtWork(model, chat.id) && once(`voice/ChatBegan:${chat.call.id}`, Msg.ChatBegan({ awaited: chat })),
      ),
      ...begun.map(({ id }) => {
        // Compares what the page shows with what was last noted in working. Once the message has
        // changed that list both sides agree and the entry is gone, so one end is told once.
        const goesOn = isAtWork(model, id)
        if (goesOn === working.includes(id)) return false
        return goesOn
          ? once(`voice/ChatResumed:${id}`, Msg.ChatResumed({ id }))
          : once(`voice/ChatEnded:${id}`, Msg.ChatEnded({ id }))
      }),
    ]
  },
  update: {
    // One message both begins and ends a call. A new one gets a fresh chat id and an empty
    // conversation, while begun and working stay, as the values for no call don't name them.
    ToggledVoiceView: (model, _, props, fresh) => {
      if (model.settings) return endCall(model, props.model, fresh)
      const settings = settingsOf(props.model)
      return set(model, { ...noCall, settings, chatId: fresh.uuid(), conversation: newConversation })
    },
    // A new call, in which the conversation goes on.
    VoicePresetSelected: (model, _, props, { now }) => {
      const settings = settingsOf(props.model)
      const { thinkingLevel, voiceName } = settings
      // Returning the same model keeps the settings object, and with it the running call. Only the
      // voice and the thinking level count: a system instruction that reads differently by now is
      // no reason to reconnect.
      if (voiceName === model.settings?.voiceName && thinkingLevel === model.settings.thinkingLevel) return model
      // Chats still awaited belong to tool calls of the old connection, so they are let go, and a
      // late ChatReady or ChatRefused for them finds no entry. The chat id and the mute stay.
      return set(model, { settings, awaited: [], conversation: hear(model.conversation, { kind: 'replaced' }, now) })
    },
    Stopped: (model, _, props, fresh) => {
      // Without a call this clears the error of the last one, which takes the state from 'error'
      // back to 'off'.
      if (!model.settings) return set(model, noCall)
      if (model.conversation.activity !== 'speaking') return endCall(model, props.model, fresh)
      const conversation = hear(model.conversation, { kind: 'interrupted' }, fresh.now)
      // Both sides have to know: the conversation is marked as interrupted, and the running call
      // is told to stop the answer.
      return [set(model, { conversation }), InCall({ act: (call) => call.interrupt() })]
    },
    Heard: (model, { event, now }, props, fresh) => {
      const next = set(model, { conversation: hear(model.conversation, event, now) })
      // The event has already been heard into next, so what is saved at the end includes it. The
      // error is set after the reset and stays readable once the call is gone.
      if (event.kind === 'ended') {
        const { error, needsKey } = event
        return endCall(next, props.model, fresh, { error, needsKey })
      }
      // A new connection doesn't know of a mute from before the voice was changed, so it is told
      // as soon as it is set up.
      if (event.kind === 'setup_complete' && model.muted) return [next, InCall({ act: (call) => call.setMuted(true) })]
      if (event.kind === 'turn_complete' || event.kind === 'interrupted') {
        // The conversation that comes back from saving must replace the one in the model. The rest
        // are the commands that store the turn.
        const [conversation, ...saves] = saveVoiceTurn(next.conversation, model.chatId, props.model, fresh)
        return [set(next, { conversation }), ...saves]
      }
      if (event.kind !== 'tool_call') return next
      // Calls that arrive together run side by side, and each finds its way back by its own call,
      // whatever the order in which they end.
      const runs = event.calls.map((call) =>
        RunVoiceTool({ call, model: props.model, begun: model.begun }).as((result) =>
          Msg.ToolEnded({ call, result, now: Date.now() }),
        ),
      )
      return [next, ...runs]
    },
    ToolEnded: (model, { call, now, result }, props, fresh) => {
      // A result counts only while there is a call and its action is still running. One that comes
      // after the call has ended, or for an action that is already closed, changes nothing and is
      // not answered.
      const action = model.conversation.actions.find(({ id }) => id === call.id)
      if (!model.settings || action?.status !== 'running') return model // it was withdrawn
      const { begun, chat, error, messages = [], reads, summary, title } = result
      const load = (conversationId: string) =>
        LoadAppConversation({ accountId: props.model.authAccountId, conversationId, gen: 0 })
      // The tool only named a chat to read. The model stays as it is, so the action is still
      // running when the loaded chat comes back as a second ToolEnded for the same call.
      if (reads) {
        const tell = load(reads.id).as((told) =>
          Msg.ToolEnded({ call, result: tellLoadedChat(reads, told.result), now: Date.now() }),
        )
        return [model, tell]
      }
      if (chat) {
        const { conversationId, openOnScreen, prompt } = chat
        const { conversations, cwd } = props.model
        const known = conversations.find(({ id }) => id === conversationId)
        // An empty id asks for a new chat and gets a fresh one. An unknown or empty title falls
        // back to one made from the prompt.
        const named = { id: conversationId || fresh.uuid(), title: known?.title || conversationTitleFromText(prompt) }
        const awaited = { ...named, call, cwd, openOnScreen, prompt }
        const next = set(model, { awaited: [...model.awaited, awaited] })
        // A new chat, or one already at hand, can begin now. Any other has to be loaded first so
        // that it goes on from its transcript; if loading fails it is refused. The assistant gets
        // no answer yet: that waits for ChatBegan or ChatRefused.
        if (!conversationId || isAtHand(props.model, conversationId)) return [next, ...beginChat(awaited)]
        const begin = ({ result: { ok, ...before } }: AppMsg<'ConversationLoaded'>) =>
          ok ? Msg.ChatReady({ awaited, before }) : Msg.ChatRefused({ awaited })
        return [next, load(conversationId).as(begin)]
      }
      const { targetConversationId = null, targetProjectId = null } = result
      const end = { title, summary, status: error ? 'error' : 'done', endedAtMs: now } as const
      const conversation = endAction(model.conversation, call.id, { ...end, targetConversationId, targetProjectId })
      const send = messages.map((message) => Event.Messaged({ message }))
      // The action is closed in the model, the tool's messages go to the page, and the assistant
      // gets its answer, even where the result is an error.
      return [
        set(model, { conversation, begun: begun ? recordDispatchedConversation(model.begun, begun) : model.begun }),
        ...send,
        answer(call, result),
      ]
    },
    // Loading takes time. If the call ended or the voice changed meanwhile, the entry is gone and
    // the chat must not begin.
    ChatReady: (model, { awaited, before }) =>
      model.awaited.includes(awaited) ? [model, ...beginChat(awaited, before)] : model,
    // Comes once the page shows the chat at work. Taking it off the awaited list also disarms the
    // wait that would otherwise end in a refusal.
    ChatBegan: (model, { awaited }) => {
      const { call, cwd, id, openOnScreen: openedOnScreen, title } = awaited
      const end = {
        title: `Coding task: ${title.slice(0, 48)}`,
        summary: `${openedOnScreen ? 'Running & opened' : 'Running'} in ${cwd || 'workspace'}`,
        status: 'done',
      } as const
      const result = { conversationId: id, title, cwd, status: 'running', openedOnScreen }
      return [
        set(model, {
          awaited: model.awaited.filter((other) => other !== awaited),
          begun: recordDispatchedConversation(model.begun, awaited),
          conversation: endAction(model.conversation, call.id, { ...end, targetConversationId: id }),
        }),
        answer(call, { ...end, result }),
      ]
    },
    ChatRefused: (model, { awaited }, props) => {
      // The wait for a chat ends in this message even when the chat did begin. By then its entry
      // is gone, so the answer already given isn't followed by a second one.
      if (!model.awaited.includes(awaited)) return model
      const error = props.model.attachmentError ?? 'Could not start coding task.'
      const conversation = endAction(model.conversation, awaited.call.id, { summary: error, status: 'error' })
      const refused = { title: '', summary: error, error }
      return [
        set(model, { conversation, awaited: model.awaited.filter((other) => other !== awaited) }),
        answer(awaited.call, refused),
      ]
    },
    // The note is taken from the page's model, where the outcome is, and sent as context for the
    // assistant, not as the result of a tool call: that was answered when the chat began.
    ChatEnded: (model, { id }, props) => {
      const note = endNote(props.model, id)
      const working = model.working.filter((other) => other !== id)
      const conversation = nameEnd(model.conversation, id)
      return [set(model, { working, conversation }), InCall({ act: (call) => call.sendContextUpdate(note) })]
    },
    ChatResumed: (model, { id }) => set(model, { working: [...model.working, id] }),
    CallChanged: (model) => [model, Event.Messaged({ message: AppMsg.VoiceCallChanged({ call: callOf(model) }) })],
    VoiceToggledMute: (model) => {
      const muted = !model.muted
      return [set(model, { muted }), InCall({ act: (call) => call.setMuted(muted) })]
    },
    VoicePromptDraftChanged: (model, { value }) => set(model, { draft: value }),
    VoicePromptSent: (model, _, __, { now }) => {
      const text = model.draft.trim()
      // The draft is kept, not lost, when it is sent too early. Blank text is ignored.
      if (!text || model.conversation.activity === 'connecting') return model
      // What is written joins the transcript as the person's own words, just as if it had been
      // spoken.
      const said = upsertTranscript(noteSpeech(model.conversation, now), 'user', text, now)
      const conversation = set(said, { activity: 'thinking' })
      return [set(model, { draft: '', conversation }), InCall({ act: (call) => call.sendText(text) })]
    },
    OpenedSettings: (model) => [
      set(model, { error: null, needsKey: false }),
      Event.Messaged({ message: AppMsg.RequestedOpenVoiceSettings() }),
    ],
  },
  view: ({ model, props, send }) => {
    const { conversation, draft, error, muted, needsKey, settings } = model
    const { actions, activity, level, micNotice, transcripts, ttfaMs } = conversation
    const isConnecting = activity === 'connecting'
    // With 'Muted' as its note, the composer shows that nothing is heard, whether by choice or for
    // want of a microphone. While the assistant speaks or thinks no such note appears.
    const isDeaf = activity === 'listening' && (muted || micNotice !== null)
    return (
      <>
        {settings && (
          <VoicePanel
            transcripts={transcripts}
            actions={actions}
            micNotice={micNotice}
            draft={draft}
            muted={muted}
            ttfaMs={ttfaMs}
            onMute={() => send(Msg.VoiceToggledMute())}
            onInput={(value) => send(Msg.VoicePromptDraftChanged({ value }))}
            onSubmit={() => send(Msg.VoicePromptSent())}
          />
        )}
        {props.children({
          voiceState: error ? 'error' : !settings ? 'off' : isConnecting ? 'thinking' : activity,
          voiceDuplexActive: settings !== null,
          voiceLevel: muted && activity === 'listening' ? 0 : level,
          voiceNote: !settings ? undefined : isConnecting ? 'Connecting voice…' : isDeaf ? 'Muted' : undefined,
          voiceError: error,
          voiceNeedsKey: needsKey,
          onToggledDictation: () => send(Msg.ToggledVoiceView()),
          onStoppedVoice: () => send(Msg.Stopped()),
          onRequestedVoiceSettings: () => send(Msg.OpenedSettings()),
        })}
      </>
    )
  },
})

/**
 * The page holds its own copy of this value. A difference between the two is what sends
 * CallChanged.
 */
const callOf = ({ muted, settings }: LiveVoiceShape['model']) => (settings ? (muted ? 'muted' : 'open') : 'none')

function settingsOf(model: AppModel): GeminiLiveVoiceConfig {
  // Read anew for each call, so a choice saved in the settings holds from the next call or the
  // next change of voice.
  const choice = readVoiceChoice()
  return { ...choice, systemInstruction: buildVoiceSystemInstruction(model, choice.voiceName) }
}

/** What was said last is kept like the rest. */
function endCall(
  voice: LiveVoiceShape['model'],
  model: AppModel,
  fresh: Fresh,
  end: Partial<Pick<LiveVoiceShape['model'], 'error' | 'needsKey'>> = {},
) {
  // Only the commands are needed here: the conversation is over, and the next call starts with an
  // empty one.
  const [, ...saves] = saveVoiceTurn(voice.conversation, voice.chatId, model, fresh, { isLast: true })
  return [set(voice, { ...noCall, ...end }), ...saves] as const
}

const beginChat = (awaited: AwaitedChat, before?: StoredTranscript) => {
  // The page is asked to begin the chat and a wait starts beside it. Whichever comes first, the
  // chat at work or the end of the wait, decides what the assistant is told.
  const { id: conversationId, openOnScreen, prompt } = awaited
  const message = AppMsg.VoiceBeganChat({ conversationId, prompt, openOnScreen, before })
  return [Event.Messaged({ message }), WaitForChat().as(() => Msg.ChatRefused({ awaited }))] as const
}

/** Tells the assistant what came of its call. */
const answer = (call: VoiceToolCall, { error, result }: VoiceToolResult) =>
  InCall({ act: (running) => running.sendToolResult(call, { ok: !error, ...(error && { error }), ...result }) })
