/*
 * Turns tool events into rows of the agent's reply, and the images tool into attachments of the
 * prompt. A call is remembered by its id, so that later progress and results can leave out the
 * name and arguments; both are then read as either a view with a path or a command.
 */
import { mergeCommandLabel } from '#shared/contracts/activity-timeline.ts'
import type { ChatMessage, ToolRun } from '#shared/contracts/chat-session.ts'
import { decodeAttachmentsToolArgs, IMAGES_TOOL } from '../../base/images.ts'
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { finishCommandActivity, finishViewActivity, startToolActivity } from './reply-activity.ts'
import type { SessionFold } from './session-fold.ts'

/** The tools that an agent calls, as rows of its reply. */

export function showToolCall(fold: SessionFold, event: ChatEventV2): void {
  const { kind, toolId: id, createdAtMs } = event
  // Stored before the images branch returns, so that showToolResult can skip the result of such a
  // call even when it comes without a name. Progress doesn't replace the stored call.
  if (kind === 'tool_call' && id) fold.toolCalls.set(id, event)
  const asked = askedOf(fold, event)
  if (asked.toolName === IMAGES_TOOL) {
    addImages(fold, event)
    return
  }
  const { isView, command, path } = readCall(asked)
  // Nothing to show yet. showToolResult has no such check, so the row may first appear with the
  // result.
  if (!command && !path) return
  const call = isView ? ({ id, kind: 'view', path } as const) : ({ id, kind: 'command', command } as const)
  fold.growReply(createdAtMs, (reply) => startToolActivity(reply, call, createdAtMs))
  fold.work()
}

export function showToolResult(fold: SessionFold, event: ChatEventV2): void {
  const asked = askedOf(fold, event)
  if (asked.toolName === IMAGES_TOOL) return
  const { text, diff, failed, stopReason, createdAtMs } = event
  const { isView, command, path } = readCall(asked)
  const run: ToolRun = {
    id: event.toolId || `tool-${++fold.toolResults}`,
    kind: isView ? 'view' : 'command',
    command,
    path,
    found: !isView || !failed,
    exit: isView ? null : exitOf(event),
    timedOut: stopReason === 'timeout',
    output: text || diff,
  }
  const finish = (reply: ChatMessage) =>
    isView ? finishViewActivity(reply, run, createdAtMs) : finishCommandActivity(reply, run, createdAtMs)
  // The result goes to the reply that shows its call, even if that one is closed by now. Otherwise
  // it goes to the open reply, or begins one.
  const reply = fold.replyWithCall(event.toolId)
  if (reply) fold.replace(reply, finish(reply))
  else fold.growReply(createdAtMs, finish)
  fold.session.pendingPermit = null
  fold.work()
}

/** What was asked of the tool. Only its call has to tell that. */
function askedOf({ toolCalls }: SessionFold, { toolId, toolName, toolArgs }: ChatEventV2) {
  const call = toolCalls.get(toolId)
  return { toolName: toolName || (call?.toolName ?? ''), toolArgs: toolArgs || (call?.toolArgs ?? '') }
}

function readCall({ toolName, toolArgs }: Pick<ChatEventV2, 'toolName' | 'toolArgs'>) {
  const isView = ['read', 'view'].includes(toolName.toLowerCase())
  return { isView, command: isView ? '' : mergeCommandLabel(toolName, toolArgs), path: isView ? toolArgs : '' }
}

/**
 * A number in stopReason wins over failed: "127" gives 127, while a failure with any other reason
 * but a timeout gives 1.
 */
function exitOf({ stopReason, failed }: ChatEventV2): number {
  if (stopReason === 'timeout') return -1
  if (/^-?\d+$/.test(stopReason)) return Number(stopReason)
  return failed ? 1 : 0
}

/** The images of a prompt are kept as a call after it. */
function addImages(fold: SessionFold, { toolName, toolArgs }: ChatEventV2) {
  // Without a prompt in this turn, the images go to the newest one of any turn.
  const prompt = fold.lastOfTurn('user') ?? fold.messages.findLast(({ role }) => role === 'user')
  const images = decodeAttachmentsToolArgs(toolName, toolArgs)
  if (!prompt || images.length === 0) return
  fold.replace(prompt, { ...prompt, attachments: [...(prompt.attachments ?? []), ...images] })
}
