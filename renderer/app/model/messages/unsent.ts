import type { Draft } from '../../../session/drafts.ts'
import type { QueuedFollowUp } from '../composer-fields.ts'
import type { BackgroundThread } from '../transcript.ts'
import type { Unsent } from '../unsent.ts'

/** What was written before, in this window or in one that is closed. */
export interface UnsentMessages {
  /** Stood in the shown conversation. Texts come first, all else with `isAll`. */
  FoundUnsent: { unsent: readonly Unsent[]; isAll: boolean }
  /** Waited in a closed window for the end of a turn, which has come. `thread` is the conversation as it is then. */
  FoundFollowUps: {
    accountId: string
    followUps: readonly QueuedFollowUp[]
    thread: Pick<BackgroundThread, 'conversationId' | 'messages' | 'earlier' | 'lastSyncedSeq'>
  }
  /** Files were being read when their conversation was left. */
  ReadForOther: { conversationId: string } & Pick<Draft, 'attachments' | 'fileAttachments'>
}
