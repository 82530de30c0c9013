import { set } from '#platform/page/index.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import { type ComposerDraftSnapshot, type ComposerModel, emptyDraft, MOST_FILES } from '../model.ts'

/** Writes the draft, or parts of it, from outside the editor, which takes over the new text. */
export const rewrite = (
  model: ComposerModel,
  draft: Partial<ComposerDraftSnapshot>,
  others: Partial<ComposerModel> = {},
): ComposerModel =>
  set(model, {
    ...draft,
    promptSyncVersion: model.promptSyncVersion + 1,
    historyPosition: null,
    awaitedHistory: '',
    mentionIndex: null,
    mentionDismissedForPrompt: null,
    dismissedTriggerFrom: null,
    pasteNotice: null,
    ...others,
  })

/** Without a draft. A page that is still being read gets into no other one. */
export const emptyComposer = (model: ComposerModel, others: Partial<ComposerModel> = {}): ComposerModel =>
  rewrite(model, emptyDraft, { attachmentError: null, ingestingUrl: null, ...others })

export const draftOf = ({
  prompt,
  chips,
  attachments,
  fileAttachments,
}: ComposerDraftSnapshot): ComposerDraftSnapshot => ({
  prompt,
  chips,
  attachments,
  fileAttachments,
})

export const isEmptyDraft = ({ prompt, chips, attachments, fileAttachments }: ComposerDraftSnapshot): boolean =>
  prompt.trim() === '' && chips.length + attachments.length + fileAttachments.length === 0

/** What the second adds to the first. */
export function joinDrafts(first: ComposerDraftSnapshot, second: ComposerDraftSnapshot): ComposerDraftSnapshot {
  return {
    prompt: [first.prompt, second.prompt].filter((prompt) => prompt.trim()).join('\n\n'),
    chips: joinById(first.chips, second.chips),
    attachments: joinById(first.attachments, second.attachments).slice(0, MOST_IMAGES),
    fileAttachments: joinById(first.fileAttachments, second.fileAttachments).slice(0, MOST_FILES),
  }
}

/** The entries of both lists; of those with one id, the first. */
export const joinById = <Entry extends { readonly id: string }>(
  first: readonly Entry[],
  second: readonly Entry[],
): readonly Entry[] => [...first, ...second.filter(({ id }) => !first.some((entry) => entry.id === id))]

/** Puts an entry at the end, in place of the one with its id. */
export const replaceById = <Entry extends { readonly id: string }>(
  list: readonly Entry[],
  entry: Entry,
): readonly Entry[] => [...list.filter(({ id }) => id !== entry.id), entry]
