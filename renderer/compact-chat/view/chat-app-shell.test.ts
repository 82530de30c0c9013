/*
 * Feeds messages straight into the shell's update function, without a page, and collects the
 * arguments of what it asks for. The first prompt gives the chat an id, and a created thread that
 * is reported later must not replace it.
 */
import { expect, test } from 'vitest'
import { update } from '#platform/page/testing.ts'
import { type ChatAppShellShape, Msg } from '../chat-shell-model.ts'
import { ChatAppShell } from './chat-app-shell.tsx'

test('what is said in a new chat before the first answer comes stays in that chat', () => {
  let model = ChatAppShell.definition.init({}) as ChatAppShellShape['model']
  const sent = [
    Msg.SubmittedPrompt({ prompt: 'Look at this' }),
    Msg.ConversationCreated({ conversationId: 'late', projectId: null }),
    Msg.SubmittedPrompt({ prompt: 'And that' }),
  ].flatMap((message) => {
    const { model: next, asked } = update(ChatAppShell, model, message, {})
    model = next
    return asked.flatMap((request) => ('args' in request ? [request.args] : []))
  })
  const { conversationId } = model
  expect(sent).toEqual(['Look at this', 'And that'].map((prompt) => ({ conversationId, prompt })))
})
