import type {
  ContextChip,
  FileAttachment,
  FollowUpDelivery,
  ImageAttachment,
} from '#shared/contracts/composer-payload.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'

/** A prompt that waits for the end of the running turn. */
export interface QueuedFollowUp {
  /** `q-` and a UUID. */
  id: string
  /** Where it was written; empty for a chat that had no id yet. */
  conversationId: string
  text: string
  attachments?: readonly ImageAttachment[]
  fileAttachments?: readonly FileAttachment[]
  chips?: readonly ContextChip[]
  createdAtMs: number
}

export type LeftDrafts = Readonly<Record<string, string>>

/** What the next prompt consists of. The rich composer holds its own text and images. */
export interface ComposerFields {
  draft: string
  /** What was begun in other conversations, by their ids; that of a new one has none. */
  leftDrafts: LeftDrafts
  /** At most four. */
  attachments: readonly ImageAttachment[]
  processingImages: boolean
  /** Why images or a prompt were refused. */
  attachmentError: string | null
  /** Grows when the images are dropped; images that were still being read then are dropped too. */
  attachmentGen: number
  draggingImages: boolean
  /** What happens to a prompt that is sent while a turn runs. */
  composerDispatchMode: FollowUpDelivery
  /** Of all conversations, oldest first. */
  queuedFollowUps: readonly QueuedFollowUp[]
  /** What `/tbench` offers. */
  tbenchTasks: readonly TBenchTaskSummary[]
}

export const initialComposer: Readonly<ComposerFields> = {
  draft: '',
  leftDrafts: {},
  attachments: [],
  processingImages: false,
  attachmentError: null,
  attachmentGen: 0,
  draggingImages: false,
  composerDispatchMode: 'steer',
  queuedFollowUps: [],
  tbenchTasks: [],
}
