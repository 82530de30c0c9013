import '../../ui/kit.css'
import { Effect, Layer } from 'effect'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { handFilesToComposer } from '../../session/composer-bridge.ts'
import { openChatVoice } from '../../voice/chat/open-chat-voice.ts'
import { openSpeech } from '../../voice/chat/speech.fixture.ts'
import { chatRecovery } from '../chat-recovery.ts'
import { ChatTransport, type ChatTransportMessage, emptyExecutionContext } from '../chat-transport.ts'
import { ChatAppShell } from './chat-app-shell.tsx'

const message = (id: string, role: ChatTransportMessage['role'], text: string, streaming = false) => ({
  id,
  role,
  text,
  streaming,
  errorText: '',
  createdMs: 1,
})

/** A host with two threads. Its agent answers slowly, and refuses what is rude. */
function openHost(heard: string[]): ChatTransport {
  const threads = new Map<string, ChatTransportMessage[]>([
    ['a', [message('1', 'user', 'What is up?'), message('2', 'assistant', 'The **sky**.')]],
    ['b', []],
  ])
  const conversation = { projectId: null, updatedMs: 1, pinned: false, running: false }
  return {
    platform: 'desktop',
    ...chatRecovery('desktop'),
    listSidebar: Effect.succeed({
      conversations: [
        { ...conversation, id: 'a', title: 'Above' },
        { ...conversation, id: 'b', title: 'Below', projectId: 'p' },
      ],
      projects: [{ id: 'p', name: 'Depths', archived: false }],
    }),
    loadConversation: (conversationId) =>
      Effect.sync(() => {
        const messages = threads.get(conversationId) ?? []
        const last = messages.at(-1)
        if (last?.streaming) messages.splice(-1, 1, { ...last, text: `${last.text} there.`, streaming: false })
        return { conversationId, title: 'Thread', messages: [...messages], running: last?.streaming === true }
      }),
    createConversation: () => Effect.succeed('new'),
    sendMessage: ({ conversationId, prompt }) =>
      Effect.sync(() => {
        heard.push(prompt)
        const accepted = !prompt.includes('stupid')
        if (accepted) {
          threads.get(conversationId)?.push(message('3', 'user', prompt), message('4', 'assistant', 'Hello', true))
        }
        return { accepted, conversationId }
      }),
    stopTurn: () => Effect.void,
    loadRightRailInfo: () => Effect.succeed({ ...emptyExecutionContext('desktop'), branchName: 'main' }),
    openVoice: openChatVoice,
  }
}

const shown = (testId: string) => page.getByTestId(testId)
const sees = (testId: string, text: string) =>
  vi.waitFor(() => expect(shown(testId).last().element().textContent).toContain(text), 5000)
async function say(text: string) {
  await userEvent.click(shown('chat-shell-input'))
  await userEvent.keyboard(`${text}{Enter}`)
}

test('a thread is opened, and its agent answers', async () => {
  await page.viewport(1200, 800)
  const heard: string[] = []
  show(ChatAppShell, {}, Layer.succeed(ChatTransport)(openHost(heard)) as Layer.Layer<never>)

  await shown('chat-shell-thread-a-hit').click()
  await sees('chat-shell-assistant-msg', 'The sky.')
  await sees('chat-shell-info-sidebar', 'main')
  await say('Hi')
  await sees('chat-shell-assistant-msg', 'Hello there.')
  await say('You are stupid')
  await sees('chat-shell-error', 'This message was not sent.')

  handFilesToComposer([new File(['Ten nails'], 'list.txt', { type: 'text/plain' })])
  await sees('chat-shell-composer-bar', 'list.txt')
  await say('Buy this')
  await vi.waitFor(() => expect(heard.at(-1)).toContain('Ten nails'), 5000)
  expect(shown('chat-shell-user-msg').last().element().textContent).toBe('Buy this')
})

test('a person dictates, and talks with the agent', async () => {
  const speech = openSpeech()
  const heard: string[] = []
  show(
    ChatAppShell,
    { initialConversationId: 'b' },
    Layer.succeed(ChatTransport)(openHost(heard)) as Layer.Layer<never>,
  )
  const voice = page.getByTestId('vx-composer-voice')

  await userEvent.click(voice)
  speech.hear('Half a thought')
  await sees('composer-voice-partial', 'Half a thought')
  await userEvent.click(voice)
  await sees('chat-shell-input', 'Half a thought')

  await userEvent.click(shown('chat-shell-header-menu'))
  await userEvent.click(shown('chat-shell-menu-voice'))
  await vi.waitFor(() => expect(speech.isListening()).toBe(true))
  speech.hear('Hi')
  await vi.waitFor(() => expect(heard).toEqual(['Hi']), 5000)
  await vi.waitFor(() => expect(speech.spoken()).toEqual(['Hello there.']), 5000)
  await userEvent.click(page.getByTestId('composer-voice-stop-btn'))
  await sees('composer-voice-status', 'Listening')
  await userEvent.click(voice)
  await vi.waitFor(() => expect(speech.isListening()).toBe(false))
})

test('who has an account finds its recovery key', async () => {
  const layer = Layer.succeed(ChatTransport)(openHost([])) as Layer.Layer<never>
  show(ChatAppShell, { accountId: 'ada', userLabel: 'Ada' }, layer)
  await userEvent.click(shown('chat-shell-account-trigger'))
  await userEvent.click(page.getByText('Recovery Key / Privacy'))
  await sees('account-recovery-modal', 'Generate recovery key')
})
