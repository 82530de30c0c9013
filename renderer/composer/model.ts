import { type Handlers, type Next, type Tagged, tagged } from '#platform/page/index.ts'
import type {
  ContextChip,
  FileAttachment,
  FollowUpDelivery,
  ImageAttachment,
  QueuedTurn,
} from '#shared/contracts/composer-payload.ts'
import type { DiffReviewComment } from '../session/diff-comments.ts'
import { type Draft, nothingWritten, type OpenDraft } from '../session/drafts.ts'
import type { EditorMessages } from './editor/handle.ts'
import type { PdfLength } from './intake/pdf-length.ts'
import type { ChosenModel, Effort } from './models/chosen-model.ts'
import type { ModelSources } from './models/model-option.ts'
import type { PageCommand } from './suggest/slash-commands.ts'
import type { SuggestionSources } from './suggest/types.ts'
import type { PreviewPick } from './update/received-chips.ts'

/** What the view around the composer tells it. */
export interface ComposerProps extends Omit<SuggestionSources, 'models'>, ModelSources {
  /** The conversation; documents are uploaded for it. */
  readonly sessionId?: string
  /** Grows when another conversation is shown, and what was written for it. One that only gets its id stays the same. */
  readonly chatGen?: number
  /** Whose drafts these are: they outlive the composer under this key. */
  readonly draftKey?: string
  /** What is being written in the conversation that is shown now. */
  readonly begun?: OpenDraft
  /** What was written there before and comes only now: it goes in front. `ChangedDraft` says when it is there. */
  readonly found?: OpenDraft | null
  /** `rich` when left out. */
  readonly editorEngine?: 'rich' | 'textarea'
  readonly autoFocus?: boolean
  readonly placeholder?: string
  /** Earlier prompts of the conversation, oldest first. */
  readonly promptHistory?: readonly PromptHistoryEntry[]
  /** Names what the conversation has in front of them, which can be asked for; empty when they are all. */
  readonly earlierHistory?: string
  /** What an empty prompt suggests to ask. */
  readonly promptSuggestions?: readonly string[]

  /** A turn runs. */
  readonly running?: boolean
  /** What happens to a prompt while a turn runs; it waits when left out. */
  readonly dispatchMode?: FollowUpDelivery
  /** Follow-ups that wait, oldest first. */
  readonly queuedTurns?: readonly QueuedTurn[]
  /** A prompt is on its way. The next one can be written, but not sent. */
  readonly submitting?: boolean
  readonly sendDisabled?: boolean
  /** Why no images can be attached. Documents can. */
  readonly attachDisabledReason?: string
  /** The person can do something about that. */
  readonly canEnableAttach?: boolean
  /** The model reads PDFs itself, the first ones whole. */
  readonly readsPdfs?: boolean
  /** How many tokens the chosen model holds, if somebody has told. */
  readonly contextTokens?: number
  /** Pages that the prompt names can be read into it; that takes an account. */
  readonly canReadPages?: boolean
  /** Offers to choose the working folder beside the files. */
  readonly allowFolderAttach?: boolean

  /** What the person has chosen, where `providerAccounts` or `runtimes` are given. Elsewhere the program knows it. */
  readonly model?: string
  readonly providerAccountId?: string | null
  readonly selectedRuntimeId?: string | null
  /** How hard the model thinks; `low` when it is none of the known words. */
  readonly effort?: string

  readonly showModeSwitcher?: boolean
  readonly vantrelMode?: VantrelMode

  /** Left out where the program can't hear. */
  readonly voiceState?: VoiceState
  /** The button writes what the person says; else it begins a conversation. */
  readonly voiceDictates?: boolean
  /** A conversation by voice is on. */
  readonly voiceDuplexActive?: boolean
  /** Of the microphone or the speaker, from 0 to 1. */
  readonly voiceLevel?: number
  /** What was heard so far. */
  readonly voicePartial?: string
  /** What is being waited for. */
  readonly voiceNote?: string
  readonly voiceError?: string | null
  /** What it does just now comes to its end by itself. */
  readonly voiceBusy?: boolean
  /** Its error can be mended in the settings. */
  readonly voiceNeedsKey?: boolean

  readonly ariaLabel?: string
  readonly sendAriaLabel?: string
  readonly stopAriaLabel?: string
  readonly testId?: string
  readonly textareaTestId?: string
  readonly sendTestId?: string
  readonly stopTestId?: string
}

/** The test id of the editor, under which its handle is found too. */
export const editorTestId = ({ textareaTestId = 'vx-composer-textarea' }: ComposerProps): string => textareaTestId

export type VantrelMode = 'local' | 'cloud'
export type VoiceState = 'off' | 'dictating' | 'listening' | 'thinking' | 'speaking' | 'error'

export interface PromptHistoryEntry {
  readonly id: string
  readonly prompt: string
  readonly chips: readonly ContextChip[]
}

export interface ComposerModel extends OpenDraft {
  /** The conversation that the draft belongs to. */
  readonly chat: { readonly gen?: number; readonly id: string }
  /** Grows whenever a handler writes the prompt, so that the editor takes it over. Typing doesn't raise it. */
  readonly promptSyncVersion: number
  /** What was written before and came later: the last that the draft has taken in. */
  readonly found: OpenDraft | null
  /** The last prompt that was sent, in case it is refused. */
  readonly submitted: Draft | null
  /** Where a walk through the history stands. */
  readonly historyPosition: HistoryPosition | null
  /** Where the walk goes on once this is there: the `earlierHistory` that was asked for. */
  readonly awaitedHistory: string

  /** What is still being read, the first one first. */
  readonly imagesInWork: readonly ChosenFiles[]
  readonly documentsInWork: readonly ChosenFiles[]
  /** The page that is being read. */
  readonly ingestingUrl: string | null
  readonly attachmentError: string | null
  readonly pasteNotice: string | null
  readonly draggingFiles: boolean

  /** The highlighted suggestion; null until the person moves the highlight off the first. */
  readonly mentionIndex: number | null
  /** No suggestions are shown for exactly this text, */
  readonly mentionDismissedForPrompt: string | null
  /** nor for the word that begins here. */
  readonly dismissedTriggerFrom: number | null
  readonly suggestionIndex: number
  /** The suggestions for an empty prompt that the person doesn't want to see. */
  readonly dismissedSuggestionsKey: string | null
}

/** Files that were chosen together, and the conversation for which. */
export interface ChosenFiles {
  readonly chatId: string
  readonly files: readonly File[]
}

export interface HistoryPosition {
  readonly entryId: string
  /** The prompt that came from there. Once it is edited, the walk is over. */
  readonly recalled: string
}

export const initialComposer: ComposerModel = {
  ...nothingWritten,
  chat: { id: '' },
  promptSyncVersion: 0,
  found: null,
  submitted: null,
  historyPosition: null,
  awaitedHistory: '',
  imagesInWork: [],
  documentsInWork: [],
  ingestingUrl: null,
  attachmentError: null,
  pasteNotice: null,
  draggingFiles: false,
  mentionIndex: null,
  mentionDismissedForPrompt: null,
  dismissedTriggerFrom: null,
  suggestionIndex: 0,
  dismissedSuggestionsKey: null,
}

export interface ComposerShape {
  props: ComposerProps
  model: ComposerModel
  messages: ComposerMessages
  events: ComposerEvents
}

/** What happens to the composer. The editor's share of it is told in `EditorMessages`. */
export interface ComposerMessages
  extends FieldMessages,
    SubmitMessages,
    SuggestionMessages,
    IntakeMessages,
    ChatMessages {}

export interface ChatMessages {
  /** Another conversation is shown, the shown one has got its id, or something was found that was written there. */
  ChangedChat: {}
}

/** Things that only set or clear a field, or that the view around the composer has to do. */
export interface FieldMessages
  extends Pick<
    EditorMessages,
    'UpdatedPrompt' | 'NoticedHiddenCharsStripped' | 'RemovedChip' | 'AddedChip' | 'PressedEscape'
  > {
  RemovedAttachment: { id: string }
  RemovedFileAttachment: { id: string }
  DismissedAttachmentError: {}
  DismissedPasteNotice: {}
  ChangedDraggingImages: { dragging: boolean }
  RequestedStop: {}
  ClickedEnvironments: {}
  ClickedEnableAttach: {}
  ClickedVoice: {}
  ClickedStopVoice: {}
  ClickedCancelDictation: {}
  ClickedVoiceSettings: {}
  SelectedVantrelMode: { mode: VantrelMode }
}

/** Sending a prompt, and the follow-ups that wait. */
export interface SubmitMessages extends Pick<EditorMessages, 'RequestedSubmit' | 'StartedEditingLatestQueued'> {
  /** The view around the composer didn't take the last prompt. */
  ReturnedDraft: { draft: Draft | null; replace?: boolean }
  StartedEditingQueued: { id: string }
  CancelledEditingQueued: {}
  ClickedSendQueuedNow: { id: string }
  ClickedRemoveQueued: { id: string }
}

/** What the composer offers instead of typing. */
export interface SuggestionMessages
  extends Pick<
    EditorMessages,
    | 'MovedMentionHighlight'
    | 'PickedMentionIndex'
    | 'AcceptedPromptSuggestion'
    | 'CycledPromptSuggestion'
    | 'SteppedHistory'
  > {}

/** What gets into the draft from elsewhere. */
export interface IntakeMessages extends Pick<EditorMessages, 'ChoseFiles' | 'HandledLargePaste'> {
  CompletedProcessImages: { attachments: readonly ImageAttachment[]; error: string | null }
  CompletedProcessDocuments: { attachments: readonly FileAttachment[]; error: string | null }
  MeasuredPdf: PdfLength
  /** The composer is on the page, perhaps again: what it was reading when it left is read anew. */
  Appeared: {}
  ClickedIngestUrl: { url: string }
  CompletedIngestUrl: { url: string; chip: ContextChip | null; error: string | null }

  AppliedExternalPrefill: { text: string; append: boolean }
  ReceivedExternalAttachments: { attachments: readonly ImageAttachment[]; replace: boolean }
  AddedDiffReviewChip: { comment: DiffReviewComment }
  ReceivedPreviewChip: { pick: PreviewPick }
  /** A passage of a reply. */
  ReceivedCitation: { messageId: string; text: string }
}

/** What the composer asks of the view around it. */
export interface ComposerEvents {
  /** Says what answers it where the composer knows the accounts and agents; elsewhere only if the prompt names a model. */
  Submitted: Partial<ChosenModel> & {
    prompt: string
    attachments: readonly ImageAttachment[]
    fileAttachments?: readonly FileAttachment[]
    chips?: readonly ContextChip[]
    /** What happens to it, while a turn runs. */
    action?: FollowUpDelivery
    effort?: Effort
  }
  /** `chatGen` says where it is written, `found` what it has taken in. */
  ChangedDraft: { draft: OpenDraft; chatGen?: number; found: OpenDraft | null }
  /** Files were being read when their conversation was left. */
  ReadForOther: { sessionId: string } & Pick<Draft, 'attachments' | 'fileAttachments'>
  RequestedEarlierHistory: {}
  Stopped: {}
  RequestedSendQueuedNow: { id: string }
  RequestedRemoveQueued: { id: string }
  SavedQueuedEdit: {
    id: string
    prompt: string
    attachments: readonly ImageAttachment[]
    fileAttachments: readonly FileAttachment[]
    chips: readonly ContextChip[]
    sendNow: boolean
  }
  /** One of the commands that the program carries out itself. */
  ExecutedSlashCommand: { command: PageCommand; args: string }
  ChangedModel: ChosenModel
  ChangedVantrelMode: { mode: VantrelMode }
  /** Where agents work: the folder, or the environment. */
  RequestedOpenEnvironments: {}
  RequestedEnableAttach: {}
  ToggledDictation: {}
  /** Also: its error was read. */
  StoppedVoice: {}
  /** What was said is thrown away. */
  CancelledDictation: {}
  RequestedVoiceSettings: {}
}

export type ComposerMsg = Tagged<ComposerMessages>
export const Msg = tagged<ComposerMessages>()
export const Event = tagged<ComposerEvents>()

/** The handlers of one table of messages. */
export type ComposerHandlers<Table extends Partial<ComposerMessages>> = Handlers<
  ComposerShape,
  keyof Table & keyof ComposerMessages
>
export type ComposerNext = Next<ComposerShape>
