/*
 * Holds the state of one spoken conversation and hands its children what they need to show of it.
 * While `settings` is set, the subscriptions keep the call running and turn what it tells into
 * `Heard`; clearing `settings` takes that subscription away, and this is how a call ends. Tools
 * that the assistant calls run as effects and come back as `ToolEnded`, which answers the call. A
 * tool that starts a chat takes a longer way: it waits in `awaited` until the page's model shows
 * the chat, and the chat's id then stays in `working` until its work is over.
 */
import type { ComponentChildren } from 'preact'
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { voiceWanted } from './begin-voice.ts'
import type { CallEvent } from './call.ts'
import {
  type AwaitedChat,
  awaitChat,
  beginChat,
  endNote,
  findBegunChat,
  isAtWork,
  WaitForChat,
} from './coding-chats.ts'
import { type Conversation, endAction, hear, nameEnd, newConversation, say } from './conversation.ts'
import { voiceInstruction } from './instruction.ts'
import type { CallSettings, ToolCall } from './protocol.ts'
import { InCall, RunVoiceTool, voiceCall } from './running-call.ts'
import { saveTurn } from './save-turn.ts'
import type { ToolResult } from './tool.ts'
import { readVoiceChoice } from './voice-choice.ts'
import { VoicePanel } from './voice-panel.tsx'

/** What the composer shows of it. */
export interface LiveVoiceView {
  /**
   * Connecting is shown as `thinking`, and an error hides the other states.
   */
  readonly voiceState: 'off' | 'listening' | 'thinking' | 'speaking' | 'error'
  readonly voiceDuplexActive: boolean
  readonly voiceLevel: number
  readonly voiceNote?: string
  readonly voiceError: string | null
  readonly onToggledDictation: () => void
  readonly onStoppedVoice: () => void
}

interface LiveVoiceShape {
  props: {
    model: AppModel
    /** Gets null where no conversation can be begun. */
    children: (voice: LiveVoiceView | null) => ComponentChildren
  }
  model: {
    /** Of the call that goes on. */
    readonly settings: CallSettings | null
    /** Under which the account keeps what is said in it. */
    readonly chatId: string
    /**
     * Not part of `noCall`, so what was said can still be read after the call has ended, until the
     * next one begins.
     */
    readonly conversation: Conversation
    readonly muted: boolean
    readonly draft: string
    readonly error: string | null
    readonly needsKey: boolean
    /**
     * Chats that were asked for but have no known id yet. Their tool calls are still unanswered.
     */
    readonly awaited: readonly AwaitedChat[]
    /** Chats whose end the assistant waits for. */
    readonly working: readonly string[]
  }
  messages: {
    Toggled: {}
    /** Cuts an answer short, else it ends the call. */
    Stopped: {}
    /**
     * The time comes with the message, so that the update needn't read a clock.
     */
    Heard: { event: CallEvent; now: number }
    ToolEnded: { call: ToolCall; result: ToolResult; now: number }
    ChatBegan: { awaited: AwaitedChat; id: string }
    /**
     * Comes after the wait whether or not the chat has begun; the update finds out which.
     */
    ChatRefused: { awaited: AwaitedChat }
    ChatEnded: { id: string }
    /** The rest of the page has to hear of it. */
    CallChanged: {}
    ToggledMute: {}
    TypedText: { value: string }
    WroteText: {}
    OpenedSettings: {}
  }
  events: { Messaged: { message: AppMsg } }
}
const Msg = tagged<LiveVoiceShape['messages']>()
const Event = tagged<LiveVoiceShape['events']>()

/**
 * Spread over the model both to end a call and to begin one, so nothing of the former call is
 * left. A field that belongs to a single call has to be reset here.
 */
const noCall = {
  settings: null,
  chatId: '',
  muted: false,
  draft: '',
  error: null,
  needsKey: false,
  awaited: [],
  working: [],
} as const

/** A conversation with the assistant by voice, which goes on while the person works. The composer stands within it. */
export const LiveVoice = component<LiveVoiceShape>('LiveVoice', {
  init: () => ({ ...noCall, conversation: newConversation }),
  subscriptions(voice, { model }) {
    const { awaited, settings, working } = voice
    return [
      voiceWanted().as((wish) => {
        // Without a call there is nothing to mute, and the wish is dropped.
        if (wish === 'mute') return settings && Msg.ToggledMute()
        // Toggles only if that brings about what is wished. `begin` without a call gives true ===
        // true and toggles; `begin` during a call gives true === false and does nothing. For a
        // wish to end it is the other way round.
        return (wish === 'begin') === (settings === null) ? Msg.Toggled() : null
      }),
      callOf(voice) !== model.voiceCall && once(`voice/Changed:${callOf(voice)}`, Msg.CallChanged()),
      settings && voiceCall(settings).as((event) => Msg.Heard({ event, now: Date.now() })),
      ...awaited.map((chat) => {
        // The key holds the id of the tool call, since the chat's own id is what is being looked
        // for.
        const id = findBegunChat(chat, model)
        return id !== undefined && once(`voice/ChatBegan:${chat.call.id}`, Msg.ChatBegan({ awaited: chat, id }))
      }),
      ...working.map((id) => !isAtWork(model, id) && once(`voice/ChatEnded:${id}`, Msg.ChatEnded({ id }))),
    ]
  },
  update: {
    Toggled: (model, _, props, fresh) => {
      // The same message begins and ends a call, depending on whether one goes on.
      if (model.settings) return set(model, noCall)
      // Choice and instruction are read once, as the call begins. What changes on the page
      // afterwards doesn't reach these settings.
      const choice = readVoiceChoice()
      const instruction = voiceInstruction(props.model, choice.voiceName)
      return set(model, {
        ...noCall,
        settings: { ...choice, instruction },
        chatId: fresh.uuid(),
        conversation: newConversation,
      })
    },
    Stopped: (model) => {
      if (model.conversation.activity !== 'speaking') return set(model, noCall)
      // Marks the answer as interrupted at once, without waiting for the call to report it. The
      // turn is saved in `Heard`, not here.
      const conversation = hear(model.conversation, { kind: 'interrupted' }, 0)
      return [set(model, { conversation }), InCall({ act: (call) => call.interrupt() })]
    },
    Heard: (model, { event, now }, props, fresh) => {
      const next = set(model, { conversation: hear(model.conversation, event, now) })
      // The error comes after `noCall` in the spread, or it would be reset to null. Awaited and
      // working chats are forgotten too: nobody is left to be told of them.
      if (event.kind === 'ended') return set(next, { ...noCall, error: event.error, needsKey: event.needsKey })
      if (event.kind === 'turn_ended' || event.kind === 'interrupted') {
        // Takes the conversation from `next`, which has already heard this event, and puts back
        // the one that `saveTurn` returns.
        const [conversation, ...saves] = saveTurn(next.conversation, model.chatId, props.model, fresh)
        return [set(next, { conversation }), ...saves]
      }
      if (event.kind !== 'tools_called') return next
      // Each call runs on its own and is answered when it ends, so answers may come in another
      // order than the calls.
      const runs = event.calls.map((call) =>
        RunVoiceTool({ call, model: props.model }).as((result) => Msg.ToolEnded({ call, result, now: Date.now() })),
      )
      return [next, ...runs]
    },
    ToolEnded: (model, { call, now, result }, props) => {
      // A late result is dropped here: its action is no longer running, belongs to a former
      // conversation, or the call is over.
      const action = model.conversation.actions.find(({ id }) => id === call.id)
      if (!model.settings || action?.status !== 'running') return model // it was withdrawn
      const { chat, error, messages = [], summary, title } = result
      const send = messages.map((message) => Event.Messaged({ message }))
      if (chat) {
        // No answer is sent yet, and the action stays running, because the chat has no id so far.
        // `awaitChat` gets the page's model as it is before the messages that begin the chat are
        // handled.
        const awaited = awaitChat(call, chat, props.model)
        return [
          set(model, { awaited: [...model.awaited, awaited] }),
          ...beginChat(chat, props.model).map((message) => Event.Messaged({ message })),
          WaitForChat().as(() => Msg.ChatRefused({ awaited })),
        ]
      }
      const { targetConversationId = null, targetProjectId = null } = result
      // An empty error counts as none, both here and in `answer`.
      const end = { title, summary, status: error ? 'error' : 'done', endedAtMs: now } as const
      const conversation = endAction(model.conversation, call.id, { ...end, targetConversationId, targetProjectId })
      return [set(model, { conversation }), ...send, answer(call, result)]
    },
    ChatBegan: (model, { awaited, id }) => {
      const { call, chat } = awaited
      // The tool call is done once the chat runs, though the chat itself goes on. Of a prompt of
      // 60 characters the title keeps the first 48.
      const end = { title: `Coding task: ${chat.prompt.slice(0, 48)}`, summary: 'Running', status: 'done' } as const
      const result = { conversationId: id, status: 'running', openedOnScreen: chat.openOnScreen }
      // The id is taken out of `working` before it is appended, so it stands there once. `awaited`
      // is compared by identity, so the message must carry the very object from the model.
      return [
        set(model, {
          awaited: model.awaited.filter((other) => other !== awaited),
          working: [...model.working.filter((other) => other !== id), id],
          conversation: endAction(model.conversation, call.id, { ...end, targetConversationId: id }),
        }),
        answer(call, { ...end, result }),
      ]
    },
    ChatRefused: (model, { awaited }, props) => {
      // The chat has begun in the meantime, or the call has ended and emptied the list. Without
      // this check a running chat would be reported as refused.
      if (!model.awaited.includes(awaited)) return model
      const error = props.model.attachmentError ?? 'Could not start coding task.'
      const conversation = endAction(model.conversation, awaited.call.id, { summary: error, status: 'error' })
      const refused = { title: '', summary: error, error }
      return [
        set(model, { conversation, awaited: model.awaited.filter((other) => other !== awaited) }),
        answer(awaited.call, refused),
      ]
    },
    ChatEnded: (model, { id }, props) => {
      const note = endNote(props.model, id)
      // Once the id is gone, the subscription no longer looks at this chat.
      const working = model.working.filter((other) => other !== id)
      const conversation = nameEnd(model.conversation, id)
      return [set(model, { working, conversation }), InCall({ act: (call) => call.tell(note) })]
    },
    // Changes nothing here. When the page's model has taken over the value, the comparison in
    // `subscriptions` no longer asks for this message.
    CallChanged: (model) => [model, Event.Messaged({ message: AppMsg.VoiceCallChanged({ call: callOf(model) }) })],
    ToggledMute: (model) => {
      // Worked out once, so that the model and the running call get the same value.
      const muted = !model.muted
      return [set(model, { muted }), InCall({ act: (call) => call.setMuted(muted) })]
    },
    TypedText: (model, { value }) => set(model, { draft: value }),
    WroteText: (model, _, __, { now }) => {
      const text = model.draft.trim()
      // While connecting, the draft stays as it is, so the person can send it later.
      if (!text || model.conversation.activity === 'connecting') return model
      const conversation = set(say(model.conversation, 'user', text, now), { activity: 'thinking' })
      return [set(model, { draft: '', conversation }), InCall({ act: (call) => call.write(text) })]
    },
    // With `needsKey` cleared, the panel closes if no call goes on.
    OpenedSettings: (model) => [
      set(model, { error: null, needsKey: false }),
      Event.Messaged({ message: AppMsg.RequestedOpenVoiceSettings() }),
    ],
  },
  view: ({ model, props, send }) => {
    if (!hasDesktopBridge()) return props.children(null)
    const { conversation, draft, error, muted, needsKey, settings } = model
    const { actions, activity, level, lines, micNotice } = conversation
    const isConnecting = activity === 'connecting'
    // The assistant can't hear the person, be it muted or without a microphone. Both are shown as
    // `Muted`.
    const isDeaf = activity === 'listening' && (muted || micNotice !== null)
    return (
      <>
        {(settings || needsKey) && (
          <VoicePanel
            {...{ lines, actions, micNotice, draft, muted, needsKey }}
            onMute={() => send(Msg.ToggledMute())}
            onInput={(value) => send(Msg.TypedText({ value }))}
            onSubmit={() => send(Msg.WroteText())}
            onSettings={() => send(Msg.OpenedSettings())}
          />
        )}
        {props.children({
          voiceState: error ? 'error' : !settings ? 'off' : isConnecting ? 'thinking' : activity,
          voiceDuplexActive: settings !== null,
          voiceLevel: muted && activity === 'listening' ? 0 : level,
          voiceNote: !settings ? undefined : isConnecting ? 'Connecting…' : isDeaf ? 'Muted' : undefined,
          voiceError: error,
          onToggledDictation: () => send(Msg.Toggled()),
          onStoppedVoice: () => send(Msg.Stopped()),
        })}
      </>
    )
  },
})

/**
 * Muting counts only during a call: without settings it is `none`, whatever `muted` says.
 */
const callOf = ({ muted, settings }: LiveVoiceShape['model']) => (settings ? (muted ? 'muted' : 'open') : 'none')

/** Tells the assistant what came of its call. */
const answer = (call: ToolCall, { error, result }: ToolResult) =>
  InCall({ act: (running) => running.answer(call, { ok: !error, ...(error && { error }), ...result }) })
