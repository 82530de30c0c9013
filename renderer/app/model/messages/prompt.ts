import type {
  ContextChip,
  FileAttachment,
  FollowUpDelivery,
  ImageAttachment,
} from '#shared/contracts/composer-payload.ts'
import type { OpenDraft } from '../../../session/drafts.ts'

/** Writing and sending prompts. */
export interface PromptMessages {
  /** `chatGen` says where, `found` what the composer has taken in. */
  DraftChanged: { draft: OpenDraft; chatGen?: number; found?: OpenDraft | null }
  /** Goes behind what is typed, as dictated words do. */
  InsertedMentionText: { text: string }
  Submit: {}
  SubmittedRichComposer: {
    prompt: string
    attachments: readonly ImageAttachment[]
    fileAttachments?: readonly FileAttachment[]
    chips?: readonly ContextChip[]
    /** Instead of the composer's own setting, while a turn runs. */
    action?: FollowUpDelivery
    model?: string
  }
  SubmitAck: { accepted: boolean; conversationId?: string }
  /** The turn of this reply failed; its prompt goes out once more. */
  RetriedReply: { messageId: string }
  /** The answer of a rule wasn't enough; a model has to answer. */
  FastPathEscalateRequested: { prompt: string; ruleId: string }
  Interrupt: {}

  ChangedComposerDispatchMode: { mode: FollowUpDelivery }
  RequestedSendQueuedNow: { id: string }
  RequestedRemoveQueued: { id: string }
  SavedQueuedEdit: {
    id: string
    text: string
    attachments?: readonly ImageAttachment[]
    fileAttachments?: readonly FileAttachment[]
    chips?: readonly ContextChip[]
    sendNow?: boolean
  }

  AddedImageFiles: { files: readonly File[] }
  ProcessedImages: { gen: number; attachments: readonly ImageAttachment[]; error: string | null }
  RemovedAttachment: { id: string }
  DraggingImagesChanged: { dragging: boolean }
  DismissedAttachmentError: {}
}
