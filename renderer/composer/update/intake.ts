import { set } from '#platform/page/index.ts'
import { formatByteSize } from '#shared/text/format.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import { isImageFile } from '../../session/image-files.ts'
import { shiftedShortcutLabel } from '../../ui/shortcut-label.ts'
import { FocusEditor } from '../editor/focus-editor.ts'
import { IngestUrl, ProcessDocuments, ProcessImages } from '../intake/commands.ts'
import { type ComposerHandlers, Event, editorTestId, type IntakeMessages, MOST_FILES, Msg } from '../model.ts'
import { addToDraft } from './chats.ts'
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
  ReceivedCitation: (model, { messageId, text }, props, fresh) => {
    if (!text.trim()) return model
    const chip = chipFromCitation(`cite-${fresh.uuid()}`, messageId, text)
    return [set(model, { chips: [...model.chips, chip] }), FocusEditor({ editor: editorTestId(props) })]
  },

  ChoseFiles: (model, { files }, props) => {
    const { attachDisabledReason, sessionId } = props
    const { attachments, fileAttachments, imagesInWork, documentsInWork } = model
    const chatId = model.chat.id
    const images = attachDisabledReason ? [] : files.filter(isImageFile)
    const documents = files.filter((file) => !isImageFile(file))
    const isRefused = images.length + documents.length < files.length
    return [
      set(model, {
        draggingFiles: false,
        imagesInWork: imagesInWork + Math.min(images.length, 1),
        documentsInWork: documentsInWork + Math.min(documents.length, 1),
        attachmentError: (isRefused && attachDisabledReason) || null,
      }),
      images.length > 0 &&
        ProcessImages({ files: images, existingCount: attachments.length }).as((read) =>
          Msg.CompletedProcessImages({ chatId, ...read }),
        ),
      documents.length > 0 &&
        ProcessDocuments({ files: documents, existingCount: fileAttachments.length, sessionId }).as((read) =>
          Msg.CompletedProcessDocuments({ chatId, ...read }),
        ),
      images.length + documents.length > 0 && FocusEditor({ editor: editorTestId(props) }),
    ]
  },
  CompletedProcessImages: (model, { chatId, attachments, error }) =>
    set(
      addToDraft(model, chatId, (draft) => ({
        attachments: [...draft.attachments, ...attachments].slice(0, MOST_IMAGES),
      })),
      { imagesInWork: model.imagesInWork - 1, attachmentError: error ?? model.attachmentError },
    ),
  CompletedProcessDocuments: (model, { chatId, attachments, error }) =>
    set(
      addToDraft(model, chatId, (draft) => ({
        fileAttachments: [...draft.fileAttachments, ...attachments].slice(0, MOST_FILES),
      })),
      { documentsInWork: model.documentsInWork - 1, attachmentError: error ?? model.attachmentError },
    ),

  ClickedIngestUrl: (model, { url }, props) =>
    model.ingestingUrl === url
      ? model
      : [
          set(model, { ingestingUrl: url, attachmentError: null }),
          IngestUrl({ url }).as((read) => Msg.CompletedIngestUrl({ url, chip: null, error: null, ...read })),
          FocusEditor({ editor: editorTestId(props) }),
        ],
  CompletedIngestUrl: (model, { url, chip, error }) => {
    if (url !== model.ingestingUrl) return model
    if (!chip) return set(model, { ingestingUrl: null, attachmentError: error })
    const others = model.chips.filter((other) => other.meta?.url !== url && other.refId !== url)
    return set(model, { chips: [...others, chip], ingestingUrl: null, attachmentError: null })
  },

  HandledLargePaste: (model, { text }, _, fresh) => {
    const { fileAttachments } = model
    if (fileAttachments.length >= MOST_FILES) {
      return set(model, { attachmentError: `Maximum ${MOST_FILES} files attached.` })
    }
    const file = pastedTextFile(text, `paste-${fresh.uuid()}`, fileAttachments)
    return set(model, {
      fileAttachments: [...fileAttachments, file],
      pasteNotice: `Pasted ${formatByteSize(file.sizeBytes)} converted to ${file.name} (${shiftedShortcutLabel('V')} pastes inline)`,
    })
  },
}
