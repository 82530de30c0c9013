import { hostCommand } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { PromptTraits } from '#shared/ipc/events.ts'
import type { AppMsg } from '../messages.ts'

/** Prompts, the turns that they begin, and their copies in the cloud. */

/** Answers when the host has said whether it takes the prompt. */
export const SubmitAppPrompt = hostCommand<
  PromptTraits & {
    conversationId?: string
    text: string
    attachments?: readonly ImageAttachment[]
    fileAttachments?: readonly FileAttachment[]
  },
  AppMsg<'SubmitAck'>
>('vantrel/SubmitAppPrompt')

export const RunTBenchSlash = hostCommand<
  Pick<PromptTraits, 'isBehind'> & { conversationId?: string; commandText: string },
  AppMsg<'SubmitAck'>
>('vantrel/RunTBenchSlash')

/** Without a conversation, the turn that the host considers current. */
export const InterruptAppTurn = hostCommand<{ conversationId?: string }>('vantrel/InterruptAppTurn')

export const SaveAppUserMessage = hostCommand<{
  conversationId: string
  turnId: string
  text: string
  attachments?: readonly ImageAttachment[]
  cwd: string
  /** Of a conversation that the cloud doesn't have yet. */
  title?: string
  model?: string
  /** Puts the conversation into a project. */
  projectId?: string
  /** As in `SaveAppAssistantTurn`. */
  startedByHost?: boolean
}>('vantrel/SaveAppUserMessage')

/** Remembers that the account lacks something of its conversation that was said here. */
export const NotePartlyHere = hostCommand<{ conversationId: string; accountId: string }>('vantrel/NotePartlyHere')

export const SaveAppAssistantTurn = hostCommand<{
  conversationId: string
  turnId: string
  text: string
  activity: readonly ActivityItem[]
  errorText: string
  ending: string
  cwd: string
  model?: string
  /** The host began the turn, so every window could save it; only one does. */
  startedByHost?: boolean
  /** The host is asked for the whole reply. */
  isPartial?: boolean
}>('vantrel/SaveAppAssistantTurn')

/** Stores the end of a turn whose window is gone. Another window may still have it in hand, and then it does so. */
export const SaveLeftTurn = hostCommand<{ accountId: string; conversationId: string }>('vantrel/SaveLeftTurn')

/** Reads dropped or pasted files; `existingCount` images are there already. */
export const ProcessAppImages = hostCommand<
  { gen: number; files: readonly File[]; existingCount: number },
  AppMsg<'ProcessedImages'>
>('vantrel/ProcessAppImages')

/** Shows text that was held back while more of it arrived. */
export const ScheduleAppStreamFlush = hostCommand<
  { gen: number; delayMs: number; wakeAt: number },
  AppMsg<'IdleFlushElapsed'>
>('vantrel/ScheduleAppStreamFlush')

export const ScheduleAppFadeSettle = hostCommand<{ messageId: string }, AppMsg<'FadeSettled'>>(
  'vantrel/ScheduleAppFadeSettle',
)
