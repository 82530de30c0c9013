/*
 * Wraps each call to the chat transport as a command or subscription that the shell can run.
 * Expected failures are turned into plain values, such as null, `accepted: false` or an empty
 * context, so the shell handles one kind of answer. The voice is reached through the transport
 * too, while dictated text goes straight to the composer.
 */
import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import { prefillComposer } from '../session/composer-bridge.ts'
import type { ChatVoice, ChatVoiceNews } from '../voice/chat/chat-voice.ts'
import {
  type ChatExecutionContext,
  type ChatIndexSnapshot,
  type ChatThreadSnapshot,
  ChatTransport,
  type ChatTransportPlatform,
  emptyExecutionContext,
  type SentMessage,
} from './chat-transport.ts'

/** What the chat shell asks of its transport. A failure is an answer too. */

export const LoadSidebar = command<{}, { platform: ChatTransportPlatform; snapshot: ChatIndexSnapshot | null }>(
  'vantrel/ChatShellLoadSidebar',
  () =>
    ChatTransport.use(({ platform, listSidebar }) =>
      Effect.map(orNull(listSidebar), (snapshot) => ({ platform, snapshot })),
    ),
  { mode: 'switch' },
)

/**
 * The wait comes before the load, so with `afterMs` at 500 the snapshot is read half a second
 * later and is fresh at that moment. The id is passed through for matching the answer to its
 * conversation.
 */
export const LoadConversation = command<
  { conversationId: string; afterMs: number },
  { conversationId: string; snapshot: ChatThreadSnapshot | null }
>(
  'vantrel/ChatShellLoadConversation',
  ({ conversationId, afterMs }) =>
    ChatTransport.use((transport) =>
      orNull(transport.loadConversation(conversationId)).pipe(
        Effect.delay(afterMs),
        Effect.map((snapshot) => ({ conversationId, snapshot })),
      ),
    ),
  { mode: 'switch' },
)

/**
 * The method is taken off the transport before it is called, so a transport must not rely on
 * `this` there. The answer holds no conversation id, unlike that of `LoadConversation`.
 */
export const LoadRightRail = command<{ conversationId: string }, ChatExecutionContext>(
  'vantrel/ChatShellLoadRightRail',
  ({ conversationId }) =>
    ChatTransport.use(({ platform, loadRightRailInfo }) =>
      Effect.orElseSucceed(loadRightRailInfo(conversationId), () => emptyExecutionContext(platform)),
    ),
  { mode: 'switch' },
)

/** Null when there is none. */
export const CreateConversation = command<{ projectId: string | null }, string | null>(
  'vantrel/ChatShellCreateConversation',
  ({ projectId }) => ChatTransport.use((transport) => orNull(transport.createConversation(projectId))),
  { mode: 'queue' },
)

/** `to` is the conversation that it was written in. */
export const SendMessage = command<{ conversationId: string; prompt: string }, SentMessage & { to: string }>(
  'vantrel/ChatShellSendMessage',
  (message) =>
    ChatTransport.use((transport) =>
      transport.sendMessage(message).pipe(
        Effect.orElseSucceed((): SentMessage => ({ accepted: false, conversationId: message.conversationId })),
        Effect.map((sent) => ({ ...sent, to: message.conversationId })),
      ),
    ),
  { mode: 'queue' },
)

/**
 * Completes in the same way whether or not the turn could be stopped.
 */
export const StopTurn = command<{ conversationId: string }>(
  'vantrel/ChatShellStopTurn',
  ({ conversationId }) => ChatTransport.use((transport) => Effect.ignore(transport.stopTurn(conversationId))),
  { mode: 'queue' },
)

/**
 * The callback never resumes, so the subscription stays open until it is interrupted, and then the
 * cleanup unsubscribes. Without a voice it stays open and silent.
 */
export const voiceNews = subscription<ChatVoiceNews>('vantrel/ChatShellVoice', (emit) =>
  ChatTransport.use(({ openVoice }) =>
    Effect.callback<never>(() => {
      const stop = openVoice()?.subscribe(emit)
      return Effect.sync(() => stop?.())
    }),
  ),
)

/** Does something with the voice, where there is one. */
export const UseVoice = command<{ act: (voice: ChatVoice) => void }>('vantrel/ChatShellUseVoice', ({ act }) =>
  ChatTransport.use(({ openVoice }) =>
    Effect.sync(() => {
      // Asks for the voice on each use and holds none; where there is none, `act` is not called.
      const voice = openVoice()
      if (voice) act(voice)
    }),
  ),
)

/** Writes what was dictated behind what stands in the composer. */
export const WriteDictated = command<{ text: string }>('vantrel/ChatShellWriteDictated', ({ text }) =>
  Effect.sync(() => void prefillComposer(text, true)),
)

/**
 * Covers typed failures only; a defect, such as an exception thrown inside the effect, still
 * passes through.
 */
const orNull = <Value, Failure>(asked: Effect.Effect<Value, Failure>): Effect.Effect<Value | null> =>
  Effect.orElseSucceed(asked, () => null)
