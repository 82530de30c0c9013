import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'

/** A file of the working folder, for the preview. */
export const LoadAppChatInfoFile = hostCommand<{ path: string }, AppMsg<'ChatInfoFilePreviewLoaded'>>(
  'vantrel/LoadAppChatInfoFile',
  { mode: 'switch' },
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
