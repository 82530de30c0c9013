/*
 * Adds a person's prompt to the transcript and keeps the line that tells what is going on until
 * the agent answers. addPrompt guesses the first phase from the route that the event names;
 * startTurn later replaces it, or keeps it when the start brings no better news. Both clear the
 * pending permit and the last error, since a new prompt or start outdates them.
 */
import { decodeAttachmentsToolArgs } from '../../base/images.ts'
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { decodeComposerContext } from '../composer-markers.ts'
import { stripPromptEnvelope } from './prompt-envelope.ts'
import { stopRunningActivity } from './reply-activity.ts'
import type { Phase, SessionFold } from './session-fold.ts'

/** What a person asks, and what shows until the agent answers. */

const WAITING_FOR_MODEL = 'Waiting for model…'
const STARTING_SANDBOX = 'Starting sandbox…'
const PREPARING_SANDBOX = 'Preparing sandbox…'

export function addPrompt(fold: SessionFold, { text, toolName, toolArgs, stopReason, createdAtMs }: ChatEventV2): void {
  fold.closeReply(createdAtMs)
  const context = decodeComposerContext(toolName, toolArgs)
  const { session } = fold
  // A prompt that names no environment leaves the session in the one it had.
  session.environmentId = context?.environmentId ?? session.environmentId
  fold.add({
    role: 'user',
    text: stripPromptEnvelope(text),
    author: context?.author,
    attachments: filled(context?.attachments ?? decodeAttachmentsToolArgs(toolName, toolArgs)),
    fileAttachments: filled(context?.fileAttachments),
    contextChips: filled(context?.contextChips),
  })
  session.pendingPermit = null
  session.lastError = null
  fold.work(phaseOfRoute(stopReason, session.model))
}

/**
 * Makes an empty list undefined, so that a message doesn't carry lists with nothing in them.
 */
const filled = <Item>(list: readonly Item[] = []) => (list.length > 0 ? list : undefined)

function phaseOfRoute(route: string, model: string): Phase {
  // 'route:hybrid:Attic' gives 'hybrid' and 'Attic'. The name may be blank, which the trim turns
  // into an empty text and the cases below into a general wording.
  const named = /^route:(connected_device|hybrid):(.*)$/s.exec(route)
  const computer = named?.[2]?.trim()
  switch (named?.[1] ?? route) {
    case 'chat_only':
    case 'warm_sandbox':
    case 'route:simple_chat':
      // 'google/neon' shows as 'neon'. Without a slash indexOf gives -1, the slice starts at 0 and
      // the whole name shows.
      return { phase: WAITING_FOR_MODEL, phaseDetail: model.slice(model.indexOf('/') + 1).trim() || null }
    case 'route:prior_conversation':
      return { phase: 'Recalling recent chats…', phaseDetail: null }
    case 'connected_device':
      return { phase: `Delegating to ${computer || 'connected computer'}…`, phaseDetail: null }
    case 'desktop_only':
      return { phase: 'Checking connected computers…', phaseDetail: null }
    default:
      return { phase: computer ? `Starting sandbox & ${computer}…` : STARTING_SANDBOX, phaseDetail: null }
  }
}

/** The turn starts, or tells how far its start has come. */
export function startTurn(fold: SessionFold, event: ChatEventV2): void {
  const { stopReason, createdAtMs } = event
  const isResumed = stopReason === 'resumed'
  // Work that was still running when the turn broke off would otherwise seem to go on after the
  // resumption.
  fold.growReply(createdAtMs, (reply) => (isResumed ? stopRunningActivity(reply, createdAtMs) : reply))
  fold.session.pendingPermit = null
  fold.session.lastError = null
  fold.work(phaseOfStart(event, fold.session))
}

function phaseOfStart(
  { stopReason, text, toolArgs }: ChatEventV2,
  { phase = null, phaseDetail = null }: Partial<Phase>,
): Phase {
  if (stopReason === 'resumed') return { phase: 'Resuming interrupted turn…', phaseDetail: null }
  const isTold = stopReason.startsWith('phase:')
  // A starting worker is no news to somebody who already reads that the model is awaited.
  const isNews = stopReason !== 'phase:starting_worker' || phase !== WAITING_FOR_MODEL
  if (isTold && isNews) return { phase: text.trim() || PREPARING_SANDBOX, phaseDetail: toolArgs.trim() || null }
  // A start without a phase replaces only a missing or general phase; one such as 'Delegating to
  // Attic…' stays.
  const isVague = phase === null || phase === STARTING_SANDBOX
  return !isTold && isVague ? { phase: PREPARING_SANDBOX, phaseDetail: null } : { phase, phaseDetail }
}
