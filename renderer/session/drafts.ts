import type { ContextChip, FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { MOST_IMAGES } from '../base/images.ts'

/** What the composer and the page around it both know of what somebody is writing. */

/** All that a prompt consists of. */
export interface Draft {
  readonly prompt: string
  readonly chips: readonly ContextChip[]
  /** At most `MOST_IMAGES`. */
  readonly attachments: readonly ImageAttachment[]
  /** At most `MOST_FILES`. */
  readonly fileAttachments: readonly FileAttachment[]
}

/** A draft as it stands in the message field. */
export interface OpenDraft extends Draft {
  /** The follow-up that is edited in place of the draft, which comes back afterwards. */
  readonly editing: { readonly id: string; readonly sessionId?: string; readonly before: Draft } | null
}

export const MOST_FILES = 20

export const emptyDraft: Draft = { prompt: '', chips: [], attachments: [], fileAttachments: [] }
export const nothingWritten: OpenDraft = { ...emptyDraft, editing: null }

export const draftOf = ({ prompt, chips, attachments, fileAttachments }: Draft): Draft => ({
  prompt,
  chips,
  attachments,
  fileAttachments,
})

/** The model that a prompt names. It answers this one, whatever is chosen. */
export const mentionedModel = (chips: readonly ContextChip[]): string | undefined =>
  chips.find(({ kind, refId }) => kind === 'model' && refId)?.refId

export const isEmptyDraft = ({ prompt, chips, attachments, fileAttachments }: Draft): boolean =>
  prompt.trim() === '' && chips.length + attachments.length + fileAttachments.length === 0

/** What the second adds to the first. */
export const joinDrafts = (first: Draft, second: Draft): Draft => ({
  prompt: [first.prompt, second.prompt].filter((prompt) => prompt.trim()).join('\n\n'),
  chips: joinById(first.chips, second.chips),
  attachments: joinById(first.attachments, second.attachments).slice(0, MOST_IMAGES),
  fileAttachments: joinById(first.fileAttachments, second.fileAttachments).slice(0, MOST_FILES),
})

export const joinOpenDrafts = (first: OpenDraft, second: OpenDraft): OpenDraft => ({
  ...joinDrafts(first, second),
  editing: first.editing ?? second.editing,
})

/** The entries of both lists; of those with one id, the first. */
export const joinById = <Entry extends { readonly id: string }>(
  first: readonly Entry[],
  second: readonly Entry[],
): readonly Entry[] => [...first, ...second.filter(({ id }) => !first.some((entry) => entry.id === id))]
