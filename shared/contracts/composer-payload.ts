import { Schema } from 'effect'

/** What a person hands to an agent besides the typed text. Sent with prompts and kept in stored conversations. */

export const ImageMimeType = Schema.Literals(['image/png', 'image/jpeg', 'image/webp', 'image/gif'])
export type ImageMimeType = typeof ImageMimeType.Type

/** An image sent with a prompt; `data` and `previewData` are base64 without a data-URL prefix. */
export const ImageAttachment = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  mimeType: ImageMimeType,
  data: Schema.String,
  previewData: Schema.optional(Schema.String),
  width: Schema.optional(Schema.Number),
  height: Schema.optional(Schema.Number),
  sizeBytes: Schema.optional(Schema.Number),
})
export interface ImageAttachment extends Schema.Schema.Type<typeof ImageAttachment> {}

export const ContextChipKind = Schema.Literals([
  'file',
  'pr',
  'thread',
  'session',
  'model',
  'citation',
  'attachment',
  'image',
  'slash',
  'preview-element',
  'preview-region',
  'preview-annotation',
])
export type ContextChipKind = typeof ContextChipKind.Type

/** A reference in a prompt. `refId` names what it refers to: a path, a session, a model, a message, a selector. */
export const ContextChip = Schema.Struct({
  id: Schema.String,
  kind: ContextChipKind,
  label: Schema.String,
  detail: Schema.optional(Schema.String),
  refId: Schema.optional(Schema.String),
  meta: Schema.optional(Schema.Record(Schema.String, Schema.String)),
})
export interface ContextChip extends Schema.Schema.Type<typeof ContextChip> {}

export const FileAttachmentCategory = Schema.Literals([
  'image',
  'text',
  'code',
  'pdf',
  'docx',
  'xlsx',
  'pptx',
  'odt',
  'ods',
  'odp',
  'csv',
  'epub',
  'ipynb',
  'rtf',
  'pasted-text',
  'binary',
])
export type FileAttachmentCategory = typeof FileAttachmentCategory.Type

export const AttachmentStatus = Schema.Literals(['uploading', 'ready', 'error'])
export type AttachmentStatus = typeof AttachmentStatus.Type

/** A document sent with a prompt. One whose status is `error` is never sent. */
export const FileAttachment = Schema.Struct({
  id: Schema.String,
  uploadId: Schema.optional(Schema.String),
  name: Schema.String,
  mimeType: Schema.String,
  sizeBytes: Schema.Number,
  category: FileAttachmentCategory,
  extractedText: Schema.optional(Schema.String),
  extractedChars: Schema.optional(Schema.Number),
  /** How much room the text takes in a model, as `documentTokens` counts it. */
  extractedTokens: Schema.optional(Schema.Number),
  /** Whether the extracted text was cut. */
  truncated: Schema.optional(Schema.Boolean),
  pageCount: Schema.optional(Schema.Number),
  likelyVisualOrScanned: Schema.optional(Schema.Boolean),
  dataBase64: Schema.optional(Schema.String),
  storageId: Schema.optional(Schema.String),
  source: Schema.optional(Schema.Literals(['upload', 'pasted-text'])),
  status: AttachmentStatus,
  error: Schema.optional(Schema.String),
})
export interface FileAttachment extends Schema.Schema.Type<typeof FileAttachment> {}

/** A turn that waits in the queue of a stored session. */
export const QueuedTurn = Schema.Struct({
  id: Schema.String,
  text: Schema.String,
  attachments: Schema.optional(Schema.Array(ImageAttachment)),
  fileAttachments: Schema.optional(Schema.Array(FileAttachment)),
  contextChips: Schema.optional(Schema.Array(ContextChip)),
  model: Schema.optional(Schema.String),
  effort: Schema.optional(Schema.String),
  mode: Schema.optional(Schema.String),
  /** Whether the turn asks before it calls tools. */
  gated: Schema.optional(Schema.Boolean),
  environmentId: Schema.optional(Schema.String),
  teamId: Schema.optional(Schema.String),
  projectId: Schema.optional(Schema.String),
  createdAtMs: Schema.Number,
  updatedAtMs: Schema.Number,
})
export interface QueuedTurn extends Schema.Schema.Type<typeof QueuedTurn> {}

/** What happens to a prompt that is written while a turn runs: it waits for the turn's end, or goes into it. */
export type FollowUpDelivery = 'queue' | 'steer'

/** A follow-up that the composer holds back. */
export const QueuedPrompt = Schema.Struct({
  id: Schema.String,
  createdAtMs: Schema.Number,
  prompt: Schema.String,
  chips: Schema.Array(ContextChip),
  attachments: Schema.Array(ImageAttachment),
  fileAttachments: Schema.Array(FileAttachment),
})
export interface QueuedPrompt extends Schema.Schema.Type<typeof QueuedPrompt> {}

export interface WorkspaceFileEntry {
  path: string
  name: string
  kind: 'file' | 'dir'
  size?: number
}

export interface PullRequestRef {
  id: string
  prNumber: number
  title: string
  repoSlug: string
  branchName?: string
  status: 'open' | 'draft' | 'approved' | 'merged' | 'closed'
  url?: string
}

export interface ThreadRef {
  id: string
  title: string
  kind: 'thread' | 'session'
  detail?: string
}

/** What the file dialog for attachments offers. */
export const ATTACHMENT_ACCEPT =
  'image/png,image/jpeg,image/webp,image/gif,image/*,.pdf,.docx,.xlsx,.pptx,.odt,.ods,.odp,.csv,.tsv,.epub,.ipynb,.rtf,.txt,.md,.json,.yaml,.yml,.toml,.xml,.ts,.tsx,.js,.jsx,.py,.rs,.go,.sql,.html,.css,.sh,.log,text/*'
