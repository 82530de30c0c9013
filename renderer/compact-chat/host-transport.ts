/*
 * Serves the chat page inside a desktop or mobile program. Turns are handed to that program by
 * messages, while conversations are read from the cloud or from local storage, in an order that
 * depends on the call: the list prefers the cloud, a single thread prefers the local copy. The
 * host is told which conversation is open whenever one is loaded or created.
 */
import { Effect, Layer } from 'effect'
import { latestHere, latestInCloud, loadFromCloud, loadHere } from '../app/commands/conversations.ts'
import type { AppMessage } from '../app/model/transcript.ts'
import { CloudSync } from '../cloud/sync/cloud-sync.ts'
import { postDesktopMessage, postForAck } from '../host-bridge/channel.ts'
import { fetchIdeGitChanges } from '../session/git-changes.ts'
import { openChatVoice } from '../voice/chat/open-chat-voice.ts'
import { chatRecovery } from './chat-recovery.ts'
import {
  ChatTransport,
  ChatTransportError,
  type ChatTransportMessage,
  emptyExecutionContext,
  type SentMessage,
} from './chat-transport.ts'
import { sendWebTurn } from './web-transport.ts'

/**
 * Counted in UTF-16 units of the first message's text.
 */
const LONGEST_TITLE = 48

/** Conversations of a program around the page: it runs the turns. They are stored in the cloud, or else on its machine. */
export const hostChatTransport = (platform: 'desktop' | 'mobile') =>
  Layer.effect(
    ChatTransport,
    Effect.map(CloudSync, (cloud) => createHostChatTransport(platform, cloud)),
  )

const createHostChatTransport = (platform: 'desktop' | 'mobile', cloud: CloudSync): ChatTransport => ({
  platform,
  ...chatRecovery(platform),
  listSidebar: Effect.gen(function* () {
    const inCloud = yield* latestInCloud()
    // An empty list from the cloud still counts as an answer; the local list is read only when the
    // cloud gives no list at all.
    const { conversations = [] } = inCloud.conversations ? inCloud : yield* latestHere()
    return {
      conversations: conversations.map(({ id, title, projectId = null, updatedMs, pinned = false }) => ({
        id,
        title: title || 'New chat',
        projectId,
        updatedMs,
        pinned,
        running: false,
      })),
      projects: [],
    }
  }).pipe(Effect.provideService(CloudSync, cloud)),
  loadConversation: Effect.fnUntraced(
    function* (conversationId) {
      // Sent before anything is loaded, so the host has switched even if the load then fails.
      openInHost({ conversationId })
      // What runs here is newest here.
      const here = yield* loadHere(conversationId)
      // A local copy without messages gives way to the cloud, but it is used after all when the
      // cloud has nothing. An empty thread therefore opens as 'New chat' and does not fail.
      const loaded = here?.messages.length ? here : ((yield* loadFromCloud(conversationId)) ?? here)
      if (!loaded) return yield* new ChatTransportError({ message: 'This conversation could not be loaded.' })
      const messages = loaded.messages.map(toTransportMessage)
      return {
        conversationId,
        title: messages[0]?.text.slice(0, LONGEST_TITLE) || 'New chat',
        running: messages.some(({ streaming }) => streaming),
        messages,
      }
    },
    Effect.provideService(CloudSync, cloud),
  ),
  createConversation: (projectId) =>
    Effect.sync(() => {
      // The id is made here without waiting for the host, and a null project is left out of the
      // message altogether.
      const conversationId = crypto.randomUUID()
      openInHost({ conversationId, ...(projectId && { projectId }) })
      return conversationId
    }),
  sendMessage({ conversationId: given, prompt, model }) {
    // An empty id starts a new conversation, and the caller learns its id from the answer.
    const conversationId = given || crypto.randomUUID()
    // Nothing is sent until this effect runs, so it can also serve as the fallback below.
    // `postForAck` is expected not to reject: `Effect.promise` would make that a defect, which
    // handlers of typed failures do not catch.
    const submit = Effect.promise(async (): Promise<SentMessage> => {
      const message = { method: 'submit', conversationId, text: prompt, ...(model && { model }) } as const
      return { conversationId, accepted: await postForAck('bare', message) }
    })
    // The cloud runs these itself, when it can be reached.
    const isForCloud = /^\/rsi(?:\s|$)/i.test(prompt.trim())
    // '/rsi' alone or '/RSI faster' goes to the cloud, but '/rsix' does not. If the cloud fails,
    // the host gets the same prompt under the same id.
    return isForCloud ? Effect.catch(sendWebTurn({ conversationId, prompt, model }), () => submit) : submit
  },
  // Done once the message is posted; it does not wait for the turn to end.
  stopTurn: (conversationId) => Effect.sync(() => void postDesktopMessage({ method: 'interrupt', conversationId })),
  // The conversation id is not used: the changes are those `fetchIdeGitChanges` finds. A failure
  // leaves the empty context.
  loadRightRailInfo: () =>
    Effect.match(fetchIdeGitChanges, {
      onSuccess: ({ branch, files }) => ({
        ...emptyExecutionContext(platform),
        branchName: branch?.trim() || null,
        diffFiles: files,
      }),
      onFailure: () => emptyExecutionContext(platform),
    }),
  openVoice: openChatVoice,
})

const openInHost = (conversation: { conversationId: string; projectId?: string }) =>
  postDesktopMessage({ method: 'setConversation', ...conversation })

/**
 * Copies just the fields that the transport knows and renames the start time to `createdMs`.
 */
const toTransportMessage = ({ startedAtMs, ...message }: AppMessage): ChatTransportMessage => {
  const { id, role, text, streaming, errorText } = message
  return { id, role, text, streaming, errorText, createdMs: startedAtMs }
}
