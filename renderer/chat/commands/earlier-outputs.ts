/*
 * Walks backwards through a stored conversation, page by page, and gathers the outputs that its
 * messages name. Each reply gives the position where the next older page ends, so the pages have
 * to be asked for one after another.
 */
import { Effect, Option, Schema } from 'effect'
import { subscription } from '#platform/page/index.ts'
import { ChatMessage } from '#shared/contracts/chat-session.ts'
import { listOf, textOf } from '#shared/json/fields.ts'
import { localToAppMessages } from '../../app/model/stored-messages.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { collectMessageOutputs, ENOUGH_OUTPUTS } from '../chat-info/message-outputs.ts'
import type { ChatInfoOutputItem } from '../chat-info/output-item.ts'

export interface EarlierOutputs {
  readonly conversationId: string
  readonly outputs: readonly ChatInfoOutputItem[]
}

/** The files that a long conversation names in front of `before`, where the transcript hasn't been loaded. */
export const earlierOutputs = subscription<EarlierOutputs, { conversationId: string; before: string }>(
  'chat/EarlierOutputs',
  (emit, { conversationId, before }) =>
    Effect.gen(function* () {
      const outputs: ChatInfoOutputItem[] = []
      let end: string | undefined = before
      // Stops at the start of the conversation or once there is enough. A page is added whole, so
      // the list can grow past `ENOUGH_OUTPUTS`.
      while (end && outputs.length < ENOUGH_OUTPUTS) {
        const reply = yield* askHost('ideLoadLocalConversation', { id: conversationId, before: end })
        // A message that doesn't fit the schema becomes null instead of failing the page.
        const messages = listOf(reply.messages, (message) => Option.getOrNull(decodeMessage(message)))
        outputs.push(...collectMessageOutputs(localToAppMessages(messages, conversationId)))
        end = textOf(reply.earlier)
      }
      // Sent once, after the walk, with outputs of newer pages in front.
      emit({ conversationId, outputs })
    }),
)

const decodeMessage = Schema.decodeUnknownOption(ChatMessage)
