import { set } from '#platform/page/index.ts'
import { imageRejectionText, modelRejectsImages } from '../../base/image-models.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import { FocusComposer, FollowThread, ReturnSubmittedDraft } from '../model/commands/page.ts'
import { InterruptAppTurn, ProcessAppImages } from '../model/commands/turns.ts'
import type { PromptMessages } from '../model/messages/prompt.ts'
import { composePromptText } from './compose-prompt.ts'
import { dropPrompt } from './events/end-answer.ts'
import { setTurn } from './events/turn.ts'
import { removeQueued, sendQueued, submitDraft, submitPrompt, tellRefusal } from './submit-prompt.ts'

/** Writing and sending prompts. */
export const promptHandlers: AppHandlers<PromptMessages> = {
  // A person may go on typing at any time.
  DraftChanged: (model, { value }) => set(model, { draft: value }),
  Submit: (model, _, { page }, fresh) =>
    submitDraft(model, { text: model.draft, attachments: model.attachments }, page, fresh),
  // A model for this prompt alone stands among the chips.
  SubmittedRichComposer: (model, { prompt, attachments, fileAttachments, chips, action }, { page }, fresh) =>
    submitDraft(model, { text: prompt, attachments, fileAttachments, chips, action }, page, fresh),
  RetriedReply: (model, { messageId }, { page }, fresh) => {
    const index = model.messages.findIndex(({ id }) => id === messageId)
    const prompt = model.messages.findLast(({ role }, place) => role === 'user' && place < index)
    if (!prompt) return model
    const { text, attachments, fileAttachments } = prompt
    const step = submitPrompt(model, { text, attachments, fileAttachments }, page, fresh)
    return typeof step === 'string' ? tellRefusal(model, step) : step
  },
  FastPathEscalateRequested: (model, { prompt, ruleId }, { page }, fresh) => {
    const escalated = { text: prompt, bypassFastPath: true, escalateFastPathRuleId: ruleId }
    const step = submitPrompt(model, escalated, page, fresh)
    return typeof step === 'string' ? tellRefusal(model, step) : step
  },
  SubmitAck: (model, { accepted, conversationId = '' }) => {
    const id = conversationId.trim() || model.conversationId
    const isShown = id === model.conversationId
    if (!isShown && !(id in model.backgroundThreads)) return model
    const settled = accepted ? setTurn(model, id, { submitting: false }) : dropPrompt(model, id)
    return isShown ? [settled, FollowThread(), FocusComposer()] : settled
  },
  Interrupt: (model) =>
    isSignedInOrLocal(model.authState) && model.streaming
      ? [model, InterruptAppTurn({ conversationId: model.conversationId })]
      : model,

  ChangedComposerDispatchMode: (model, { mode }) => set(model, { composerDispatchMode: mode }),
  RequestedSendQueuedNow: (model, { id }, { page }, fresh) => sendQueued(model, id, page, fresh),
  RequestedRemoveQueued: (model, { id }) => removeQueued(model, id),
  SavedQueuedEdit: (model, { id, sendNow, ...edit }, { page }, fresh) => {
    // Sent meanwhile, in another conversation than the shown one.
    if (!model.queuedFollowUps.some((queued) => queued.id === id)) return [model, ReturnSubmittedDraft()]
    const queuedFollowUps = model.queuedFollowUps
      .map((queued) => (queued.id === id ? { ...queued, ...edit } : queued))
      .filter((queued) => composePromptText(queued) || queued.attachments?.length)
    const saved = set(model, { queuedFollowUps })
    return sendNow ? sendQueued(saved, id, page, fresh) : saved
  },

  AddedImageFiles: (model, { files }) => {
    const dropped = set(model, { draggingImages: false })
    const { attachmentGen, attachments, selectedModel } = model
    if (!isSignedInOrLocal(model.authState) || files.length === 0) return dropped
    if (modelRejectsImages(selectedModel, model.localModel)) {
      const hasImage = files.some(({ type }) => type.toLowerCase().startsWith('image/'))
      return hasImage ? set(dropped, { attachmentError: imageRejectionText(selectedModel) }) : dropped
    }
    return [
      set(dropped, { processingImages: true, attachmentError: null }),
      ProcessAppImages({ gen: attachmentGen, files, existingCount: attachments.length }),
    ]
  },
  ProcessedImages: (model, { gen, attachments, error }) => {
    if (!isSignedInOrLocal(model.authState) || gen !== model.attachmentGen) return model
    return set(model, {
      attachments: [...model.attachments, ...attachments].slice(0, MOST_IMAGES),
      processingImages: false,
      attachmentError: error,
    })
  },
  RemovedAttachment: (model, { id }) =>
    set(model, { attachments: model.attachments.filter((image) => image.id !== id), attachmentError: null }),
  DraggingImagesChanged: (model, { dragging }) => {
    const takesImages = isSignedInOrLocal(model.authState) && !modelRejectsImages(model.selectedModel, model.localModel)
    return set(model, { draggingImages: dragging && takesImages })
  },
  DismissedAttachmentError: (model) => set(model, { attachmentError: null }),
}
