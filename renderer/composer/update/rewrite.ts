import { set } from '#platform/page/index.ts'
import { emptyDraft, type OpenDraft } from '../../session/drafts.ts'
import type { ComposerModel } from '../model.ts'

/** Writes the draft, or parts of it, from outside the editor, which takes over the new text. */
export const rewrite = (
  model: ComposerModel,
  draft: Partial<OpenDraft>,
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

/** Puts an entry at the end, in place of the one with its id. */
export const replaceById = <Entry extends { readonly id: string }>(
  list: readonly Entry[],
  entry: Entry,
): readonly Entry[] => [...list.filter(({ id }) => id !== entry.id), entry]
