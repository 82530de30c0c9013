/*
 * Brings text, files, references and web pages from outside into the draft. Reading files and
 * addresses takes time, so those handlers first note the work in the model, start a command, and
 * finish in a matching `Completed…` handler. Batches of files wait in two queues, one for images
 * and one for documents, each tagged with its chat, because the user may have moved to another
 * conversation by the time they are read.
 */
import { set } from '#platform/page/index.ts'
import { formatByteSize } from '#shared/text/format.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import { type Draft, joinById, MOST_FILES } from '../../session/drafts.ts'
import { isImageFile } from '../../session/image-files.ts'
import { shiftedShortcutLabel } from '../../ui/shortcut-label.ts'
import { FocusEditor } from '../editor/focus-editor.ts'
import { IngestUrl, ProcessDocuments, ProcessImages } from '../intake/commands.ts'
import {
  type ComposerHandlers,
  type ComposerModel,
  type ComposerNext,
  type ComposerProps,
  Event,
  editorTestId,
  type IntakeMessages,
  Msg,
} from '../model.ts'
import { pastedTextFile } from './pasted-text.ts'
import { chipFromCitation, chipFromDiffReview, chipFromPreviewPick } from './received-chips.ts'
import { replaceById, rewrite } from './rewrite.ts'

/** Comments on a diff push out older references. */
const MOST_CHIPS = 20

/** What gets into the draft from elsewhere. */
export const intakeHandlers: ComposerHandlers<IntakeMessages> = {
  // Appending ` this ` to `fix ` gives `fix this`. If nothing but white space was there, the text
  // goes in untrimmed, just as when it replaces the prompt.
  AppliedExternalPrefill: (model, { text, append }) => {
    const before = append ? model.prompt.trimEnd() : ''
    const prompt = before ? `${before} ${text.trim()}` : text
    return rewrite(model, { prompt })
  },
  ReceivedExternalAttachments: (model, { attachments, replace }) =>
    set(model, {
      attachments: joinById(replace ? [] : model.attachments, attachments).slice(0, MOST_IMAGES),
      attachmentError: null,
    }),

  // The cut is made from the end: of 21 chips, the first is dropped.
  AddedDiffReviewChip: (model, { comment }) =>
    set(model, { chips: replaceById(model.chips, chipFromDiffReview(comment)).slice(-MOST_CHIPS) }),
  ReceivedPreviewChip: (model, { pick }) => {
    const chips = replaceById(model.chips, chipFromPreviewPick(pick))
    if (!pick.image) return set(model, { chips })
    // Here the cut keeps the first images, unlike the one for chips above.
    return set(model, { chips, attachments: replaceById(model.attachments, pick.image).slice(0, MOST_IMAGES) })
  },
  ReceivedCitation: (model, { messageId, text }, props, fresh) => {
    if (!text.trim()) return model
    // A fresh id for each citation lets the same passage be cited twice.
    const chip = chipFromCitation(`cite-${fresh.uuid()}`, messageId, text)
    return [set(model, { chips: [...model.chips, chip] }), FocusEditor({ editor: editorTestId(props) })]
  },

  ChoseFiles: (model, { files }, props) => {
    const { attachDisabledReason } = props
    // The reason for refusal concerns images alone, and documents are read regardless.
    const images = attachDisabledReason ? [] : files.filter(isImageFile)
    const documents = files.filter((file) => !isImageFile(file))
    // An empty batch must not be queued: no command is started for it, so no completion would take
    // it out again, and later results would be matched with the wrong batch.
    const chosen = (files: readonly File[]) => (files.length > 0 ? [{ chatId: model.chat.id, files }] : [])
    // With a reason set, two images and one document count as 0 + 1 < 3, so the reason is shown
    // while the document is read. Without one the sum equals the number of files, and an older
    // error is cleared.
    const isRefused = images.length + documents.length < files.length
    return [
      set(model, {
        draggingFiles: false,
        imagesInWork: [...model.imagesInWork, ...chosen(images)],
        documentsInWork: [...model.documentsInWork, ...chosen(documents)],
        attachmentError: (isRefused && attachDisabledReason) || null,
      }),
      images.length > 0 && readImages(model, images),
      documents.length > 0 && readDocuments(model, documents, props),
      images.length + documents.length > 0 && FocusEditor({ editor: editorTestId(props) }),
    ]
  },
  // Starts reading whatever the model still has in work, oldest first. The batches are not queued
  // again, since each completion removes just one entry.
  Appeared: (model, _, props) => [
    model,
    ...model.imagesInWork.map(({ files }) => readImages(model, files)),
    ...model.documentsInWork.map(({ files }) => readDocuments(model, files, props)),
  ],
  CompletedProcessImages: (model, { attachments, error }) => {
    // The message doesn't say which batch it belongs to. The oldest is taken, so completions have
    // to arrive in the order in which the batches were queued.
    const [chosen, ...imagesInWork] = model.imagesInWork
    // The shown draft must not receive another chat's images, so only the queue changes here and
    // the result leaves as an event.
    if (chosen && chosen.chatId !== model.chat.id)
      return readForOther(set(model, { imagesInWork }), chosen.chatId, { attachments })
    return set(model, {
      attachments: [...model.attachments, ...attachments].slice(0, MOST_IMAGES),
      imagesInWork,
      attachmentError: error ?? model.attachmentError,
    })
  },
  CompletedProcessDocuments: (model, { attachments: fileAttachments, error }, { attachDisabledReason }) => {
    const [chosen, ...documentsInWork] = model.documentsInWork
    // Images that were chosen with them are missing, too.
    const refusal = model.attachmentError === attachDisabledReason ? `${attachDisabledReason} ` : ''
    if (chosen && chosen.chatId !== model.chat.id)
      return readForOther(set(model, { documentsInWork }), chosen.chatId, { fileAttachments })
    // A read without an error leaves an earlier one standing. If images chosen along with the
    // documents were refused, that reason is put before the new error, so neither hides the other.
    return set(model, {
      fileAttachments: [...model.fileAttachments, ...fileAttachments].slice(0, MOST_FILES),
      documentsInWork,
      attachmentError: error === null ? model.attachmentError : refusal + error,
    })
  },
  // If the file was removed while it was being measured, no id matches and the list keeps its
  // contents.
  MeasuredPdf: (model, length) =>
    set(model, {
      fileAttachments: model.fileAttachments.map((file) => (file.id === length.id ? { ...file, ...length } : file)),
    }),

  // A second click on the address being read does nothing. Another address takes its place in
  // `ingestingUrl`, and the result of the first is then ignored.
  ClickedIngestUrl: (model, { url }, props) =>
    model.ingestingUrl === url
      ? model
      : [
          set(model, { ingestingUrl: url, attachmentError: null }),
          IngestUrl({ url }).as((read) => Msg.CompletedIngestUrl({ url, chip: null, error: null, ...read })),
          FocusEditor({ editor: editorTestId(props) }),
        ],
  CompletedIngestUrl: (model, { url, chip, error }) => {
    // Such a result is late: a newer address has been clicked since.
    if (url !== model.ingestingUrl) return model
    if (!chip) return set(model, { ingestingUrl: null, attachmentError: error })
    // Reading a page again replaces its chip and moves it to the end, whether the old one has the
    // address in `meta.url` or as its `refId`.
    const others = model.chips.filter((other) => other.meta?.url !== url && other.refId !== url)
    return set(model, { chips: [...others, chip], ingestingUrl: null, attachmentError: null })
  },

  HandledLargePaste: (model, { text }, _, fresh) => {
    const { fileAttachments } = model
    // At the limit the text is attached nowhere, and only the error tells of it.
    if (fileAttachments.length >= MOST_FILES) {
      return set(model, { attachmentError: `Maximum ${MOST_FILES} files attached.` })
    }
    // The present files are passed along so that the name is free: with `pasted-text-1.txt` taken,
    // it becomes `pasted-text-2.txt`.
    const file = pastedTextFile(text, `paste-${fresh.uuid()}`, fileAttachments)
    return set(model, {
      fileAttachments: [...fileAttachments, file],
      pasteNotice: `Pasted ${formatByteSize(file.sizeBytes)} converted to ${file.name} (${shiftedShortcutLabel('V')} pastes inline)`,
    })
  },
}

/**
 * `existingCount` leaves out batches still being read, so the cut to `MOST_IMAGES` on completion
 * is what keeps the limit.
 */
const readImages = ({ attachments }: ComposerModel, files: readonly File[]) =>
  ProcessImages({ files, existingCount: attachments.length }).as(Msg.CompletedProcessImages)

const readDocuments = ({ fileAttachments }: ComposerModel, files: readonly File[], { sessionId }: ComposerProps) =>
  ProcessDocuments({ files, existingCount: fileAttachments.length, sessionId }).as(Msg.CompletedProcessDocuments)

/**
 * Both lists begin empty, and `read` fills the one that was read.
 */
const readForOther = (model: ComposerModel, sessionId: string, read: Partial<Draft>): ComposerNext => [
  model,
  Event.ReadForOther({ sessionId, attachments: [], fileAttachments: [], ...read }),
]
