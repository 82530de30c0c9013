/*
 * Plays a desktop host in memory for trying out the chat page. Threads live in a map that sending
 * adds to and loading reads. An accepted prompt leaves an unfinished answer behind, and the next
 * load finishes it, so progress depends on loads and not on a clock.
 */
import { Effect, Layer } from 'effect'
import { loopReply } from '../rsi/scripted-loop.fixture.ts'
import { openChatVoice } from '../voice/chat/open-chat-voice.ts'
import { chatRecovery } from './chat-recovery.ts'
import { ChatTransport, type ChatTransportMessage, emptyExecutionContext } from './chat-transport.ts'

/** A host with three threads, one of them about a self-improvement loop. Its agent answers slowly, and refuses what is rude. `heard` gets what it is told. */
export const scriptedHost = (heard: string[] = []) =>
  Layer.succeed(ChatTransport)(openHost(heard)) as Layer.Layer<never>

function openHost(heard: string[]): ChatTransport {
  // Made anew for each host, so what is sent to one does not show up in another.
  const threads = new Map<string, ChatTransportMessage[]>([
    ['a', [message('1', 'user', 'What is up?'), message('2', 'assistant', 'The **sky**.')]],
    ['b', []],
    ['loop', [message('1', 'user', 'Make the tests faster'), message('2', 'assistant', loopReply)]],
  ])
  // Shared fields, spread first so that an entry can override them, as 'b' does with its project.
  const conversation = { projectId: null, updatedMs: 1, pinned: false, running: false }
  return {
    platform: 'desktop',
    ...chatRecovery('desktop'),
    listSidebar: Effect.succeed({
      conversations: [
        { ...conversation, id: 'a', title: 'Above' },
        { ...conversation, id: 'b', title: 'Below', projectId: 'p' },
        { ...conversation, id: 'loop', title: 'Faster tests' },
      ],
      projects: [{ id: 'p', name: 'Depths', archived: false }],
    }),
    loadConversation: (conversationId) =>
      Effect.sync(() => {
        const messages = threads.get(conversationId) ?? []
        const last = messages.at(-1)
        // After a prompt, the first load turns 'Hello' into 'Hello there.' but still reports
        // `running: true`, since `last` is the message as it was before. The second load reports
        // false.
        if (last?.streaming) messages.splice(-1, 1, { ...last, text: `${last.text} there.`, streaming: false })
        // The list is copied, so a later prompt does not alter a snapshot already given out.
        return { conversationId, title: 'Thread', messages: [...messages], running: last?.streaming === true }
      }),
    createConversation: () => Effect.succeed('new'),
    sendMessage: ({ conversationId, prompt }) =>
      Effect.sync(() => {
        // Recorded before the check, so refused prompts are heard as well.
        heard.push(prompt)
        const accepted = !prompt.includes('stupid')
        if (accepted) {
          // An id without a thread, such as 'new', is accepted but stores nothing, and it loads as
          // empty.
          threads.get(conversationId)?.push(message('3', 'user', prompt), message('4', 'assistant', 'Hello', true))
        }
        return { accepted, conversationId }
      }),
    stopTurn: () => Effect.void,
    loadRightRailInfo: () => Effect.succeed({ ...emptyExecutionContext('desktop'), branchName: 'main' }),
    openVoice: openChatVoice,
  }
}

const message = (id: string, role: ChatTransportMessage['role'], text: string, streaming = false) => ({
  id,
  role,
  text,
  streaming,
  errorText: '',
  createdMs: 1,
})
