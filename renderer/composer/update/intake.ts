import { set } from '#platform/page/index.ts'
import { formatByteSize } from '#shared/text/format.ts'
import { MOST_IMAGES } from '../../session/images.ts'
import { type ComposerHandlers, Event, type IntakeMessages, MOST_FILES } from '../model.ts'
import { pastedTextFile } from './pasted-text.ts'
import { chipFromCitation, chipFromDiffReview, chipFromPreviewPick } from './received-chips.ts'
import { joinById, replaceById, rewrite } from './rewrite.ts'

/** Comments on a diff push out older references. */
const MOST_CHIPS = 20

/** What gets into the draft from elsewhere. */
export const intakeHandlers: ComposerHandlers<IntakeMessages> = {
  AppliedExternalPrefill: (model, { text, append }) => {
    const before = append ? model.prompt.trimEnd() : ''
    const prompt = before ? `${before} ${text.trim()}` : text
    return [rewrite(model, { prompt }), Event.ChangedDraft({ prompt })]
  },
  ReceivedExternalAttachments: (model, { attachments, replace }) =>
    set(model, {
      attachments: joinById(replace ? [] : model.attachments, attachments).slice(0, MOST_IMAGES),
      attachmentError: null,
    }),

  AddedDiffReviewChip: (model, { comment }) =>
    set(model, { chips: replaceById(model.chips, chipFromDiffReview(comment)).slice(-MOST_CHIPS) }),
  ReceivedPreviewChip: (model, { pick }) => {
    const chips = replaceById(model.chips, chipFromPreviewPick(pick))
    if (!pick.image) return set(model, { chips })
    return set(model, { chips, attachments: replaceById(model.attachments, pick.image).slice(0, MOST_IMAGES) })
  },
  ReceivedCitation: (model, { messageId, text }, _, fresh) =>
    text.trim()
      ? set(model, { chips: [...model.chips, chipFromCitation(`cite-${fresh.uuid()}`, messageId, text)] })
      : model,

  ChoseFiles: (model) => set(model, { attachmentError: 'Files can’t be attached yet.' }),
  PastedLargeText: (model, { text }, _, fresh) => {
    const { fileAttachments } = model
    if (fileAttachments.length >= MOST_FILES) {
      return set(model, { attachmentError: `Maximum ${MOST_FILES} files attached.` })
    }
    const file = pastedTextFile(text, `paste-${fresh.uuid()}`, fileAttachments)
    return set(model, {
      fileAttachments: [...fileAttachments, file],
      pasteNotice: `Pasted ${formatByteSize(file.sizeBytes)} converted to ${file.name} (⌘⇧V pastes inline)`,
    })
  },
}
