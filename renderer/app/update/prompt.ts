import { type Fresh, set } from '#platform/page/index.ts'
import { parseDelegateSlashCommand } from '#shared/commands/delegate-command.ts'
import { parseTBenchCommand } from '#shared/commands/tbench-command.ts'
import type { FollowUpDelivery } from '#shared/contracts/composer-payload.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { imageRejectionText, modelRejectsImages } from '../../base/image-models.ts'
import { MOST_IMAGES, normalizeImageAttachments } from '../../session/images.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { FocusComposer, FollowThread, ReturnSubmittedDraft } from '../model/commands/page.ts'
import { InterruptAppTurn, ProcessAppImages } from '../model/commands/turns.ts'
import { initialComposer } from '../model/composer-fields.ts'
import type { PromptMessages } from '../model/messages/prompt.ts'
import type { PageFacts } from '../model/page-facts.ts'
import type { AppMessage } from '../model/transcript.ts'
import { composePromptText } from './compose-prompt.ts'
import { openModelPicker } from './open-model-picker.ts'
import { openSettings } from './open-settings.ts'
import { mentionedModel, startTurn, type TurnPrompt } from './start-turn.ts'
import { steerTurn } from './steer-turn.ts'

/** Writing and sending prompts. */
export const promptHandlers: AppHandlers<PromptMessages> = {
  // A person may go on typing at any time.
  DraftChanged: (model, { value }) => set(model, { draft: value }),
  Submit: (model, _, { page }, fresh) =>
    submitDraft(model, { text: model.draft, attachments: model.attachments }, page, fresh),
  SubmittedRichComposer: (model, { prompt, ...submitted }, { page }, fresh) =>
    submitDraft(model, { text: prompt, ...submitted }, page, fresh),
  FastPathEscalateRequested: (model, { prompt, ruleId }, { page }, fresh) => {
    const escalated = { text: prompt, bypassFastPath: true, escalateFastPathRuleId: ruleId }
    return refusalOf(model, escalated, page) === null ? sendPrompt(model, escalated, fresh) : model
  },
  SubmitAck: (model, { accepted, conversationId = '' }) => {
    const id = conversationId.trim()
    if (id && id !== model.conversationId) return settleInBackground(model, id, accepted)
    return [accepted ? set(model, { submitting: false }) : dropTurn(model), FollowThread(), FocusComposer()]
  },
  Interrupt: (model) =>
    isSignedInOrLocal(model.authState) && model.streaming
      ? [model, InterruptAppTurn({ conversationId: model.conversationId })]
      : model,

  ChangedComposerDispatchMode: (model, { mode }) => set(model, { composerDispatchMode: mode }),
  RequestedSendQueuedNow: (model, { id }, { page }, fresh) => sendQueued(model, id, page, fresh),
  RequestedRemoveQueued: (model, { id }) => removeQueued(model, id),
  SavedQueuedEdit: (model, { id, sendNow, ...edit }, { page }, fresh) => {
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

interface Submission extends TurnPrompt {
  /** What happens to it while a turn runs; else the composer's setting holds. */
  readonly action?: FollowUpDelivery
}

/** Sends what the composer holds. A prompt that can't be sent comes back to it. */
function submitDraft(model: AppModel, submitted: Submission, page: PageFacts, fresh: Fresh): AppStep {
  const prompt = { ...submitted, attachments: normalizeImageAttachments(submitted.attachments) }
  const command = prompt.attachments.length > 0 ? '' : prompt.text.trim().toLowerCase()
  if (command === '/settings') return emptied(openSettings(model, page))
  if (command === '/model' && !model.streaming) return emptied(openModelPicker(model, page))

  const refusal = refusalOf(model, prompt, page)
  if (refusal !== null) {
    return [set(model, { attachmentError: refusal || model.attachmentError }), ReturnSubmittedDraft()]
  }
  return emptied([...sendPrompt(model, prompt, fresh), FocusComposer({ force: true })])
}

function emptied([model, ...requests]: AppStep): AppStep {
  const { attachmentGen } = model
  const { draft, attachments, processingImages, attachmentError, draggingImages } = initialComposer
  const composer = { draft, attachments, processingImages, attachmentError, draggingImages }
  return [set(model, { ...composer, attachmentGen: attachmentGen + 1 }), ...requests]
}

/** Why a prompt can't be sent now; null when it can. Empty when nobody has to be told. */
function refusalOf(model: AppModel, prompt: Submission, { desktop }: PageFacts): string | null {
  const text = composePromptText(prompt)
  const hasImages = Boolean(prompt.attachments?.length)
  const answersWith = mentionedModel(prompt) ?? model.selectedModel
  const isWaiting = model.submitting || model.processingImages || model.loadingConversationId !== ''
  if (!isSignedInOrLocal(model.authState) || isWaiting || (!text && !hasImages)) return ''
  if (hasImages && modelRejectsImages(answersWith, model.localModel)) return imageRejectionText(answersWith)
  if (model.streaming) {
    const needsAccount = model.authState === 'local_only' && !shouldBypassCloudAuthForSubmit(answersWith)
    return steers(model, prompt) && needsAccount ? 'Log in for cloud models, or pick a local model.' : null
  }
  if (!hasImages && /^\/infer(\s|$)/i.test(text)) return desktop ? null : `${INFER} ${ONLY_ON_DESKTOP}`
  if (!hasImages && parseTBenchCommand(text)) return desktop ? null : `${TBENCH} ${ONLY_ON_DESKTOP}`
  const delegate = parseDelegateSlashCommand(text)
  return delegate && delegate.kind !== 'inline_mention' ? 'Only Agent Tavik is enabled.' : null
}

const INFER = 'Cloud GPU E2EE tunnel commands (/infer)'
const TBENCH = 'Terminal-Bench container practice (/tbench)'
const ONLY_ON_DESKTOP = 'are only available in Vantrel Desktop.'

const steers = (model: AppModel, { action = model.composerDispatchMode }: Submission) => action === 'steer'

/** Begins a turn; while one runs, the prompt goes into it or waits for its end. */
function sendPrompt(model: AppModel, prompt: Submission, fresh: Fresh): AppStep {
  if (!model.streaming) return startTurn(model, prompt, fresh)
  if (steers(model, prompt)) return steerTurn(model, prompt, fresh)
  const { action: _, ...parts } = prompt
  const queued = { ...parts, id: `q-${fresh.uuid()}`, conversationId: model.conversationId, createdAtMs: fresh.now }
  return [set(model, { queuedFollowUps: [...model.queuedFollowUps, queued] })]
}

/** Sends a follow-up without waiting for the turn's end. When it can't be sent, it stays in the queue. */
function sendQueued(model: AppModel, id: string, page: PageFacts, fresh: Fresh): AppStep {
  const queued = model.queuedFollowUps.find((followUp) => followUp.id === id)
  if (!queued) return [model]
  const prompt: Submission = { ...queued, action: 'steer' }
  const refusal = refusalOf(model, prompt, page)
  if (refusal !== null) return [set(model, { attachmentError: refusal || model.attachmentError })]
  return sendPrompt(removeQueued(model, id), prompt, fresh)
}

const removeQueued = (model: AppModel, id: string) =>
  set(model, { queuedFollowUps: model.queuedFollowUps.filter((queued) => queued.id !== id) })

/** The host didn't take the prompt of the shown conversation. */
const dropTurn = (model: AppModel) =>
  set(model, {
    submitting: false,
    streaming: false,
    activeTurnId: '',
    ...{ idleTimerArmed: false, idleFlushDueAt: 0, flushGen: model.flushGen + 1 },
    messages: withoutEmptyReply(model.messages),
  })

function settleInBackground(model: AppModel, id: string, accepted: boolean): AppModel {
  const thread = model.backgroundThreads[id]
  if (!thread) return model
  const settled = accepted
    ? { ...thread, submitting: false }
    : {
        ...thread,
        ...{ submitting: false, streaming: false, activeTurnId: '' },
        messages: withoutEmptyReply(thread.messages),
      }
  return set(model, { backgroundThreads: { ...model.backgroundThreads, [id]: settled } })
}

function withoutEmptyReply(messages: readonly AppMessage[]): readonly AppMessage[] {
  const last = messages.at(-1)
  return last?.role === 'assistant' && !last.rawText && last.activity.length === 0 ? messages.slice(0, -1) : messages
}
