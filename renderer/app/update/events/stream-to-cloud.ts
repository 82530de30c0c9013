import type { AppModel } from '../../model/app-model.ts'
import { StreamDelta } from '../../model/commands/page.ts'
import type { AppMessage } from '../../model/transcript.ts'
import type { ReplyEvent } from './grow-reply.ts'
import { growingReply, isOwnTurn, type Turn } from './turn.ts'

/** Lets the account's other devices read along, before the event is applied here. */
export function streamToCloud({ authState }: AppModel, turn: Turn, event: ReplyEvent) {
  if (event.kind !== 'thought' && event.kind !== 'reply') return null
  const { activeTurnId: turnId, conversationId, messages } = turn
  const isThought = event.kind === 'thought'
  const kind = isThought ? 'thinking_delta' : 'text_delta'
  const text = isThought ? event.text : unheard(messages[growingReply(turn)], event.text)
  const isWanted = authState === 'signed_in' && text !== '' && isOwnTurn(turn)
  return isWanted && StreamDelta({ conversationId, turnId, kind, text })
}

/**
 * Text can't be taken back from other devices. So an answer that is tried again goes on there where its last attempt broke
 * off, or below when it says something else.
 */
function unheard(reply: AppMessage | undefined, text: string): string {
  const { heard = '', text: earlier = '' } = reply?.answerStart ?? {}
  const before = reply?.rawText.slice(earlier.length) ?? ''
  if (before.length >= heard.length || !heard.startsWith(before)) return text
  const said = before + text
  if (heard.startsWith(said)) return ''
  return said.startsWith(heard) ? said.slice(heard.length) : `\n\n${said}`
}

/** What other devices have of the running answer when an attempt at it fails. */
export function heardOfAnswer({ answerStart, rawText }: AppMessage): string {
  if (!answerStart) return ''
  const said = rawText.slice(answerStart.text.length)
  return answerStart.heard.startsWith(said) ? answerStart.heard : said
}
