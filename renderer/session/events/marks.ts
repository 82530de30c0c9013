/*
 * Sorts events by their stop reason or tool name into goal receipts, queued prompts and handoffs,
 * and writes what they say into the fold. A mark that can't be read leaves the session as it was.
 */
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { decodeQueuedTurnsMarker, QUEUED_TURNS } from '../composer-markers.ts'
import { GOAL_RECEIPT, readGoalVerificationReceipt } from './goal-receipt.ts'
import { parseHandoffEvent, placeAfter } from './handoff.ts'
import type { SessionFold } from './session-fold.ts'

/** Events without a kind of their own say by a name what they mark. Unknown ones mean nothing here. */
export function readMark(fold: SessionFold, event: ChatEventV2): void {
  const { stopReason, toolName } = event
  if (stopReason === GOAL_RECEIPT) addReceipt(fold, event)
  else if (stopReason === QUEUED_TURNS || toolName === QUEUED_TURNS) queueTurns(fold, event)
  else moveSession(fold, event)
}

function addReceipt(fold: SessionFold, event: ChatEventV2) {
  // Without a reply in the turn there is nothing to hang the receipt on, and it is dropped.
  const verification = readGoalVerificationReceipt(event)
  const reply = fold.lastOfTurn('assistant')
  if (verification && reply) fold.replace(reply, { ...reply, verification })
}

function queueTurns({ session }: SessionFold, { toolArgs }: ChatEventV2) {
  // The constant is passed because the name may have stood in stopReason instead of toolName. Null
  // keeps the old queue, while an empty list removes it.
  const queued = decodeQueuedTurnsMarker(QUEUED_TURNS, toolArgs)
  if (queued) session.queuedTurns = queued.length > 0 ? queued : undefined
}

function moveSession({ session }: SessionFold, event: ChatEventV2) {
  const lastHandoff = parseHandoffEvent(event)
  if (lastHandoff) Object.assign(session, { lastHandoff, ...placeAfter(lastHandoff) })
}
