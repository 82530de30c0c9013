import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'
import type { AppMessage } from '../transcript.ts'

/** A file of the working folder, for the preview. */
export const LoadAppChatInfoFile = hostCommand<{ path: string }, AppMsg<'ChatInfoFilePreviewLoaded'>>(
  'vantrel/LoadAppChatInfoFile',
  { mode: 'switch' },
)

/** Takes back the last turn of a conversation, and what it did to files. The answer also tells what it was given. */
export const UndoTurn = hostCommand<{ conversationId: string; prompt: AppMessage }, AppMsg<'SettledUndoTurn'>>(
  'vantrel/UndoTurn',
  { mode: 'queue' },
)

/** Makes a new conversation of this one up to a reply. */
export const ForkSessionFromTurn = hostCommand<
  {
    scope: 'account' | 'team' | 'project'
    scopeId: string
    sessionId: string
    replySeq: number
    turnId: string
  },
  AppMsg<'SettledForkFromTurn'>
>('vantrel/ForkSessionFromTurn', { mode: 'queue' })
