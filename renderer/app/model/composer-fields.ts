import { derive } from '#platform/page/index.ts'
import type {
  ContextChip,
  FileAttachment,
  FollowUpDelivery,
  ImageAttachment,
} from '#shared/contracts/composer-payload.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'
import { nothingWritten, type OpenDraft } from '../../session/drafts.ts'

/** A prompt that waits for the end of the running turn. */
export interface QueuedFollowUp {
  id: string
  /** Where it was written; empty for a chat that had no id yet. */
  conversationId: string
  text: string
  attachments?: readonly ImageAttachment[]
  fileAttachments?: readonly FileAttachment[]
  chips?: readonly ContextChip[]
  /** That was chosen when it was written. Another chat may have chosen a different one since. */
  model?: string
  createdAtMs: number
  /** It isn't sent while the person corrects it, also if they look at another chat meanwhile. */
  isEdited?: boolean
}

/** A prompt that the agent may not have got yet. */
export interface SentPrompt extends QueuedFollowUp {
  /** The conversation, when it is its first one. */
  begins?: string
}

/** What the next prompt consists of, as the composer has told. */
export interface ComposerFields extends Omit<OpenDraft, 'prompt'> {
  draft: string
  /**
   * Under which the draft is kept. Null until something is written. One that was found for a new chat belongs to `cwd`, also
   * while that folder is away. `undone` tells what "Undo" has put there: unless somebody has changed it, the next one takes its
   * place.
   */
  draftRecord: { id: string; createdAtMs: number; cwd?: string; undone?: string } | null
  /** What was written here before. The composer doesn't have it yet. */
  found: OpenDraft | null
  /**
   * How far that has been looked for: nobody knows yet which conversation opens first, it is being looked for, only its files
   * are missing, or all is here.
   */
  unsent: 'unasked' | 'wanted' | 'lacks files' | 'here'
  sentPrompts: readonly SentPrompt[]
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

/** Of a conversation in which nothing is written. */
export const noDraft = {
  draft: '',
  chips: nothingWritten.chips,
  attachments: nothingWritten.attachments,
  fileAttachments: nothingWritten.fileAttachments,
  editing: null,
  draftRecord: null,
  found: null,
}

export const initialComposer: Readonly<ComposerFields> = {
  ...noDraft,
  unsent: 'unasked',
  sentPrompts: [],
  processingImages: false,
  attachmentError: null,
  attachmentGen: 0,
  draggingImages: false,
  composerDispatchMode: 'steer',
  queuedFollowUps: [],
  tbenchTasks: [],
}

/** As the composer has it. */
export const draftIn = ({ draft, chips, attachments, fileAttachments, editing }: ComposerFields): OpenDraft =>
  makeDraft(draft, chips, attachments, fileAttachments, editing)

const makeDraft = derive(
  (
    prompt: string,
    chips: OpenDraft['chips'],
    attachments: OpenDraft['attachments'],
    fileAttachments: OpenDraft['fileAttachments'],
    editing: OpenDraft['editing'],
  ): OpenDraft => ({ prompt, chips, attachments, fileAttachments, editing }),
)
