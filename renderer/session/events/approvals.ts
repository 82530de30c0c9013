/*
 * Applies approval events to the session fold: a request stores the open question and puts the
 * fold to rest, an answer clears it and sets the fold to work, and a steering text joins the
 * transcript as a user message. Any other status changes nothing.
 */
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { decodeComposerContext } from '../composer-markers.ts'
import { stripPromptEnvelope } from './prompt-envelope.ts'
import type { SessionFold } from './session-fold.ts'

/** The agent asks whether it may do something, and the person answers; or the person steers it while it works. */
export function followApproval(fold: SessionFold, event: ChatEventV2): void {
  const { session } = fold
  switch (event.approvalStatus) {
    case 'requested':
      session.pendingPermit = {
        ticket: event.ticket ?? event.sequence,
        kind: 'permit',
        question: event.question ?? false,
        title: event.text || 'Permission required',
        command: event.toolArgs,
        options: event.options ?? [],
      }
      fold.rest('waiting_approval')
      break
    case 'approved':
    case 'denied':
      session.pendingPermit = null
      fold.work()
      break
    case 'steered':
      if (event.text) steer(fold, event)
  }
}

function steer(fold: SessionFold, { text: told, toolName, toolArgs, createdAtMs }: ChatEventV2) {
  // Closed first, so that what the agent says next starts a new reply below the person's words.
  fold.closeReply(createdAtMs)
  const text = stripPromptEnvelope(told)
  const last = fold.messages.at(-1)
  // Compared after stripping, because shown prompts are stripped too; a repeated steer adds no
  // second message.
  const isShown = last?.role === 'user' && last.text === text
  if (!isShown) fold.add({ role: 'user', text, author: decodeComposerContext(toolName, toolArgs)?.author })
  fold.work()
}
