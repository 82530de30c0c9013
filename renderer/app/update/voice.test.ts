/*
 * Checks what happens when the voice assistant begins a chat, by sending VoiceBeganChat to a page
 * that shows conversation `one` in another view with a half-written draft. The new chat must
 * either stay in the background without disturbing that page, or take the screen when asked to.
 */
import { expect, test } from 'vitest'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { local, message, tell } from './tell.fixture.ts'

const attachments = [{ name: 'a.png' }] as unknown as AppModel['attachments']
const shown: AppModel = {
  ...local,
  conversationId: 'one',
  messages: [message('m', 'user', 'Hello')],
  activeView: 'swarm',
  draft: 'Half a thought',
  attachments,
}
const before = { messages: [message('old', 'user', 'Paint the fence')] }
const begin = (model: AppModel, conversationId: string, openOnScreen = false) =>
  tell(model, AppMsg.VoiceBeganChat({ conversationId, prompt: 'Go on', openOnScreen, before }))

test('what the assistant begins by itself leaves the page as it is', () => {
  const begun = begin(shown, 'two')
  const { backgroundThreads, conversations, nextSeq, sentPrompts } = begun.model
  // These four members are taken from the result itself; all the others, such as the draft,
  // attachments and view, must equal what they were.
  expect(begun.model).toEqual({ ...shown, backgroundThreads, conversations, nextSeq, sentPrompts })
  expect(Object.keys(backgroundThreads)).toEqual(['two'])
  expect(backgroundThreads.two).toMatchObject({
    submitting: true,
    messages: [{ text: 'Paint the fence' }, { text: 'Go on' }, { role: 'assistant', streaming: true }],
  })
  expect(begun.asked).toMatchObject([['SubmitAppPrompt', { isBehind: true }]])
})

test('it is shown when the person wants to see it', () => {
  const { model, asked } = begin(shown, 'two', true)
  expect(model).toMatchObject({ activeView: 'chat', conversationId: 'two', loadingConversationId: '', streaming: true })
  // The old message, the prompt and the reply that has begun.
  expect(model.messages).toHaveLength(3)
  expect(model.backgroundThreads).toMatchObject({ one: { messages: [{ text: 'Hello' }] } })
  expect(asked.slice(0, 2)).toMatchObject([
    ['SetAppConversation', { conversationId: 'two' }],
    ['SubmitAppPrompt', { isBehind: false }],
  ])
  // The chat is on screen already, so its turn starts there, but the view and the draft stay.
  expect(begin(shown, 'one').model).toMatchObject({ activeView: 'swarm', draft: 'Half a thought', streaming: true })
})
