/*
 * Mounts the chat shell in a real browser with a scripted host, scripted speech and a scripted
 * loop cloud, then drives it by clicks and keys as a person would. Results are read from the page
 * by test id, and from `heard` where it matters what reached the agent. Replies arrive some time
 * after a message is sent, so most checks poll until they hold.
 */
import '../../ui/kit.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { openLoopCloud } from '../../rsi/scripted-loop.fixture.ts'
import { handFilesToComposer } from '../../session/composer-bridge.ts'
import { openSpeech } from '../../voice/chat/speech.fixture.ts'
import { scriptedHost } from '../scripted-host.fixture.ts'
import { ChatAppShell } from './chat-app-shell.tsx'

const shown = (testId: string) => page.getByTestId(testId)
/**
 * Looks again until the text is there, for at most five seconds. `last()` takes the newest match,
 * so once a thread has several replies the check is about the latest one.
 */
const sees = (testId: string, text: string) =>
  vi.waitFor(() => expect(shown(testId).last().element().textContent).toContain(text), 5000)
/**
 * The click puts the focus into the composer. `{Enter}` is key syntax, so braces within `text`
 * would be read as keys too.
 */
async function say(text: string) {
  await userEvent.click(shown('chat-shell-input'))
  await userEvent.keyboard(`${text}{Enter}`)
}

test('a thread is opened, and its agent answers', async () => {
  await page.viewport(1200, 800)
  const heard: string[] = []
  show(ChatAppShell, {}, scriptedHost(heard))

  await shown('chat-shell-thread-a-hit').click()
  await sees('chat-shell-assistant-msg', 'The sky.')
  await sees('chat-shell-info-sidebar', 'main')
  await say('Hi')
  await sees('chat-shell-assistant-msg', 'Hello there.')
  await say('You are stupid')
  await sees('chat-shell-error', 'This message was not sent.')

  // The file's content must reach the agent within the prompt, while the bubble goes on showing
  // just the typed words.
  handFilesToComposer([new File(['Ten nails'], 'list.txt', { type: 'text/plain' })])
  await sees('chat-shell-composer-bar', 'list.txt')
  await say('Buy this')
  await vi.waitFor(() => expect(heard.at(-1)).toContain('Ten nails'), 5000)
  expect(shown('chat-shell-user-msg').last().element().textContent).toBe('Buy this')
})

test('a person dictates, and talks with the agent', async () => {
  const speech = openSpeech()
  const heard: string[] = []
  show(ChatAppShell, { initialConversationId: 'b' }, scriptedHost(heard))
  const voice = page.getByTestId('vx-composer-voice')

  // One button begins and ends dictation. What was heard then waits in the input and isn't sent.
  await userEvent.click(voice)
  speech.hear('Half a thought')
  await sees('composer-voice-partial', 'Half a thought')
  await userEvent.click(voice)
  await sees('chat-shell-input', 'Half a thought')

  await userEvent.click(shown('chat-shell-header-menu'))
  await userEvent.click(shown('chat-shell-menu-voice'))
  await vi.waitFor(() => expect(speech.isListening()).toBe(true))
  // In a conversation a heard phrase is sent at once, without Enter, and the reply is spoken.
  speech.hear('Hi')
  await vi.waitFor(() => expect(heard).toEqual(['Hi']), 5000)
  await vi.waitFor(() => expect(speech.spoken()).toEqual(['Hello there.']), 5000)
  // This stops the speaking but not the conversation, which listens again. The composer's voice
  // button then ends it.
  await userEvent.click(page.getByTestId('composer-voice-stop-btn'))
  await sees('composer-voice-status', 'Listening')
  await userEvent.click(voice)
  await vi.waitFor(() => expect(speech.isListening()).toBe(false))
})

test('who has an account finds its recovery key', async () => {
  // Without an `accountId` the shell doesn't hand the recovery entry to the account menu.
  show(ChatAppShell, { accountId: 'ada', userLabel: 'Ada' }, scriptedHost())
  await userEvent.click(shown('chat-shell-account-trigger'))
  await userEvent.click(page.getByText('Recovery Key / Privacy'))
  await sees('account-recovery-modal', 'Generate recovery key')
})

test('a self-improvement loop is started below the reply that tells of it, and guided in the panel', async () => {
  await page.viewport(1200, 800)
  const cloud = openLoopCloud()
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (path, init) =>
    Response.json(cloud(String(path), JSON.parse(String(init?.body))) ?? {}),
  )
  show(ChatAppShell, { initialConversationId: 'loop' }, scriptedHost())
  await sees('chat-shell-assistant-msg', 'Faster tests')
  // The report within the reply is drawn as a card, so its raw fields must not show up in the
  // text.
  expect(shown('chat-shell-assistant-msg').element().textContent).not.toContain('loop_id')
  await userEvent.click(shown('rsi-cal-start-btn'))
  await sees('rsi-rail-status-label', 'Active')
  await userEvent.click(shown('rsi-rail-toggle-pause-btn'))
  await sees('rsi-rail-status-label', 'Paused')
  await userEvent.click(shown('rsi-rail-raise-cap-btn'))
  await sees('rsi-rail-budget-readout', '$40.00 / $50.00')
  // The command is just written into the composer, for the person to send or change.
  await userEvent.click(page.getByText('Adjust in chat'))
  await sees('chat-shell-input', '/rsi cap rsi_tests $50')
})
