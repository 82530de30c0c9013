/*
 * Decides what becomes of a prompt: a command of the page, a new turn, words for the running turn,
 * a place in the queue, or a refusal. The composer comes in through submitDraft and a queued
 * follow-up through sendQueued; both go on to submitPrompt, which asks refuse before anything
 * else. A refusal travels as a plain string and a success as a step, so callers tell them apart by
 * type. tellRefusal then shows the text in the composer's attachmentError field.
 */
import { type Fresh, set } from '#platform/page/index.ts'
import { parseDelegateSlashCommand } from '#shared/commands/delegate-command.ts'
import { parseTBenchCommand } from '#shared/commands/tbench-command.ts'
import type { FollowUpDelivery } from '#shared/contracts/composer-payload.ts'
import type { Qwen4LocalView } from '#shared/contracts/local-model.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { smallWindow } from '#shared/models/small-window.ts'
import { imageRejectionText, modelRejectsImages } from '../../base/image-models.ts'
import { normalizeImageAttachments } from '../../base/images.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel, VizPane } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FocusComposer, PrefillComposer, ReturnSubmittedDraft } from '../model/commands/page.ts'
import { initialComposer, noDraft } from '../model/composer-fields.ts'
import { modelHere } from '../model/local-model.ts'
import type { PageFacts } from '../model/page-facts.ts'
import { showChat } from '../model/show-conversation.ts'
import { canShowQwen4Viz } from '../model/shown-viz.ts'
import { composePromptText } from './compose-prompt.ts'
import { openModelPicker } from './model-choice.ts'
import { openSettings } from './open-settings.ts'
import { ownModel, startTurn, steerTurn, type TurnPrompt } from './start-turn.ts'
import { toggleViz } from './viz.ts'

export interface PromptSubmission extends TurnPrompt {
  /** What happens to it while a turn runs; else the composer's setting holds. */
  readonly action?: FollowUpDelivery
}

/** Sends what the composer holds. A prompt that isn't taken comes back to it. */
export function submitDraft(model: AppModel, submitted: PromptSubmission, page: PageFacts, fresh: Fresh): AppStep {
  // The id of the kept draft goes along with the prompt. Without a draft record the prompt gets no
  // id from here.
  const { id } = model.draftRecord ?? {}
  const prompt = { ...submitted, ...(id && { id }), attachments: normalizeImageAttachments(submitted.attachments) }
  // With images attached the text is never read as a command. Otherwise the whole text has to
  // match: " /Settings " opens the settings, "/settings now" goes out as a prompt.
  const command = prompt.attachments.length > 0 ? '' : prompt.text.trim().toLowerCase()
  if (command === '/settings') return emptied(openSettings(model, page))
  // While a turn runs this doesn't match, and "/model" goes on to submitPrompt like other text.
  if (command === '/model' && !model.streaming) return emptied(openModelPicker(model, page))
  const pane = vizCommands.get(command)
  if (pane && isSignedInOrLocal(model.authState)) {
    // Only the Qwen4 pane has a condition; the other one can be toggled with whichever model is
    // chosen.
    const isAtHand = pane !== 'qwen4_inference' || canShowQwen4Viz(model)
    return isAtHand
      ? emptied([toggleViz(model, pane, page)])
      : [tellRefusal(model, VIZ_OF_QWEN4), ReturnSubmittedDraft()]
  }
  const step = submitPrompt(model, prompt, page, fresh)
  // An empty string is a refusal too, so the type is tested and not whether there is a text. The
  // draft goes back to the composer in both cases.
  if (typeof step === 'string') return [tellRefusal(model, step), ReturnSubmittedDraft()]
  return emptied([...step, FocusComposer({ force: true })])
}

const VIZ_OF_QWEN4 = 'This shows Qwen4 at work. Choose it as the model first.'
const vizCommands: ReadonlyMap<string, VizPane> = new Map([
  ['/viz', 'qwen4_inference'],
  ['/surgery', 'surgery_studio'],
])

/**
 * Clears the composer in the model that the step has already made, and keeps the step's requests
 * in their order. What was found unsent stays. The image fields start over, which also removes the
 * text of an earlier refusal.
 */
function emptied([model, ...requests]: AppStep): AppStep {
  const { processingImages, attachmentError, draggingImages } = initialComposer
  const composer = { ...noDraft, found: model.found, processingImages, attachmentError, draggingImages }
  return [set(model, { ...composer, attachmentGen: model.attachmentGen + 1 }), ...requests]
}

/**
 * Sends a follow-up without waiting for the turn's end, to the model that is chosen now. When it isn't taken, it stays in the
 * queue.
 */
export function sendQueued(model: AppModel, id: string, page: PageFacts, fresh: Fresh): AppStep {
  // The follow-up may have left the queue in the meantime; then nothing changes.
  const found = model.queuedFollowUps.find((followUp) => followUp.id === id)
  if (!found) return [model]
  // The model stored with the follow-up is dropped, since submitPrompt would otherwise put it
  // before the one chosen now.
  const { model: _, ...queued } = found
  // The step is built on a model without the entry, so success can't leave it queued for a second
  // sending. A refusal is told on the untouched model, where the entry is still in its place.
  const step = submitPrompt(removeQueued(model, id), { ...queued, action: 'steer' }, page, fresh)
  return typeof step === 'string' ? [tellRefusal(model, step)] : step
}

export const removeQueued = (model: AppModel, id: string): AppModel =>
  set(model, { queuedFollowUps: model.queuedFollowUps.filter((queued) => queued.id !== id) })

/**
 * An empty reason leaves the text that is already there.
 */
export const tellRefusal = (model: AppModel, reason: string): AppModel =>
  set(model, { attachmentError: reason || model.attachmentError })

/** Begins a turn with the prompt; while one runs, the prompt goes into it or waits for its end. A text says why not. */
export function submitPrompt(
  model: AppModel,
  prompt: PromptSubmission,
  page: PageFacts,
  fresh: Fresh,
): AppStep | Refusal {
  const { action = model.composerDispatchMode, ...parts } = prompt
  // Compared with null because '' also refuses, just without a text.
  const refusal = refuse(model, parts, page)
  if (refusal !== null) return refusal
  if (!model.streaming) return startTurn(model, parts, fresh)
  // Both would wait for ever: the prompt for the turn's end, and the turn for an answer.
  const isAsked = model.chatStates[model.conversationId] === 'waiting'
  // Someone without an account can only steer with a model that needs none. The refusal comes
  // before steerTurn changes anything.
  if (action === 'steer' || isAsked) return canAnswer(model, parts) ? steerTurn(model, parts, fresh) : NEEDS_ACCOUNT
  const { conversationId, queuedFollowUps, selectedModel } = model
  // The entry notes the model that was chosen when it was queued, unless the prompt brings its
  // own.
  const queued = {
    ...parts,
    id: `q-${fresh.uuid()}`,
    conversationId,
    model: parts.model ?? selectedModel,
    createdAtMs: fresh.now,
  }
  return [set(model, { queuedFollowUps: [...queuedFollowUps, queued] })]
}

/** What a person reads; empty when it is plain to see. */
type Refusal = string

/**
 * Null lets the prompt through. The order matters: what is plain to see comes first and silently,
 * then what the model can't do, then what only counts when a new turn begins.
 */
function refuse(model: AppModel, prompt: TurnPrompt, { desktop }: PageFacts): Refusal | null {
  const text = composePromptText(prompt)
  const hasImages = Boolean(prompt.attachments?.length)
  const isWaiting = model.submitting || model.processingImages || model.loadingConversationId !== ''
  if (!isSignedInOrLocal(model.authState) || isWaiting || (!text && !hasImages)) return ''

  const answersWith = ownModel(prompt) ?? model.selectedModel
  if (hasImages && modelRejectsImages(answersWith, model.localModel))
    return imageRejectionText(answersWith, model.localModel)
  // The command must stand alone or be followed by white space: "/rsi" and "/RSI faster" match,
  // "/rsix" doesn't.
  if (/^\/rsi(\s|$)/i.test(text) && model.authState === 'local_only') return RSI_WITHOUT_ACCOUNT
  if (/^\/remember(\s|$)/i.test(text) && !canRemember(modelHere(model.localModel, answersWith))) return NO_MEMORY
  // A prompt for a running turn is done with its checks here; those below hold for a new turn.
  if (model.streaming) return null
  if (!desktop && !hasImages) {
    if (/^\/infer(\s|$)/i.test(text)) return INFER_ON_WEB
    if (parseTBenchCommand(text)) return TBENCH_ON_WEB
  }
  // Others only help: Agent Tavik hands them their part, also when that is all.
  const helper = text.startsWith('/') && parseDelegateSlashCommand(text)?.delegateId
  return helper && !model.delegates.includes(helper) ? 'Only Agent Tavik is enabled.' : null
}

/**
 * Without a local model behind the id there is nothing to check. A local one needs tools and a
 * context larger than smallWindow; exactly that size is still too small.
 */
const canRemember = (model: Qwen4LocalView | null) =>
  !model || (model.server.takesTools && model.effectiveContextTokens > smallWindow)

const RSI_WITHOUT_ACCOUNT = 'Improvement loops run in the cloud. Log in first.'
const NO_MEMORY =
  "This model can't remember: it has no tools for it. Write it into AGENTS.md, which agents read in each chat."
const INFER_ON_WEB = 'Cloud GPU E2EE tunnel commands (/infer) are only available in Vantrel Desktop.'
const TBENCH_ON_WEB = 'Terminal-Bench container practice (/tbench) is only available in Vantrel Desktop.'
const NEEDS_ACCOUNT = 'Log in for cloud models, or pick a local model.'

const canAnswer = ({ authState, selectedModel }: AppModel, prompt: TurnPrompt) =>
  authState !== 'local_only' || shouldBypassCloudAuthForSubmit(ownModel(prompt) ?? selectedModel)

/** Puts a request into the composer that the person only has to send. */
export const proposePrompt = (model: AppModel, text: string, page: PageFacts) =>
  [showChat(model, page), PrefillComposer({ text })] as const
