import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'
import type { AppMessage } from '../transcript.ts'

/**
 * Takes back the last turn of a conversation, and what it did to files. `keepsWords`: only that, since a cloud has the turn and
 * can't forget it. The answer also tells what it was given.
 */
export const UndoTurn = hostCommand<
  { conversationId: string; prompt: AppMessage; keepsWords: boolean },
  AppMsg<'SettledUndoTurn'>
>('vantrel/UndoTurn', { mode: 'queue' })

/** Also takes back what may be the person's own work, but for the files in `except`. */
export const UndoUnclear = hostCommand<
  { conversationId: string; except: readonly string[]; keepsWords: boolean },
  AppMsg<'SettledUndoUnclear'>
>('vantrel/UndoUnclear', { mode: 'queue' })

/** Puts back what was taken back last. */
export const PutBackTurn = hostCommand<{ conversationId: string; keepsWords: boolean }, AppMsg<'SettledPutBack'>>(
  'vantrel/PutBackTurn',
  { mode: 'queue' },
)

/** Makes a new conversation of one that this machine keeps, without its last `promptsBelow` prompts and what came of them. */
export const ForkHere = hostCommand<
  { conversationId: string; forkId: string; title: string; promptsBelow: number },
  AppMsg<'SettledForkFromTurn'>
>('vantrel/ForkHere', { mode: 'queue' })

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
