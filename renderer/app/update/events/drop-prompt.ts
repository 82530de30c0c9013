import { set } from '#platform/page/index.ts'
import type { AppModel } from '../../model/app-model.ts'
import { noHeldText } from './show-text.ts'
import { growingReply, setTurn, turnOf } from './turn.ts'

/** The agent doesn't get the last prompt of a conversation. It stays in sight; the turn that it was said into goes on. */
export function dropPrompt(model: AppModel, conversationId: string): AppModel {
  const { messages } = turnOf(model, conversationId)
  const reply = messages.at(-1)
  const isEmpty = reply?.role === 'assistant' && !reply.rawText && reply.activity.length === 0
  const left = { submitting: false, messages: isEmpty ? messages.slice(0, -1) : messages }
  if (growingReply(left) >= 0) return setTurn(model, conversationId, left)
  const idle = conversationId === model.conversationId ? set(model, noHeldText(model)) : model
  return setTurn(idle, conversationId, { ...left, streaming: false, activeTurnId: '' })
}
