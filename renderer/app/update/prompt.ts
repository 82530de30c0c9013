/*
 * Turns what happens in the composer into the next model and the commands to run: drafts that
 * change, prompts sent, asked again or queued, and pictures added. A handler returns either a bare
 * model or a list of the model and its commands, where a false entry is a command left out.
 * Sending is handed to submitDraft, submitPrompt or sendQueued, and SubmitAck later matches the
 * answer with sentPrompts by conversation. Slow work carries chatGen or attachmentGen along, so
 * that what belongs to an earlier state is ignored when it arrives.
 */
import { set } from '#platform/page/index.ts'
import { modelRejectsImages } from '../../base/image-models.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import { readPrompt } from '../../session/prompt-parts.ts'
import { isKeptInCloud, isSignedInOrLocal } from '../model/account.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import { FocusComposer, FollowThread, PrefillComposer, ReturnSubmittedDraft } from '../model/commands/page.ts'
import { FetchPracticeTasks } from '../model/commands/providers.ts'
import { InterruptAppTurn, ProcessAppImages, SaveAppAssistantTurn } from '../model/commands/turns.ts'
import { isEmptyReply } from '../model/join-transcripts.ts'
import type { PromptMessages } from '../model/messages/prompt.ts'
import { composePromptText, withoutPages } from './compose-prompt.ts'
import { dropPrompt } from './events/end-answer.ts'
import { followEdit } from './events/start-follow-up.ts'
import { setTurn, type Turn, turnOf } from './events/turn.ts'
import { beginAnew, placeOf, returnPrompt } from './return-prompts.ts'
import { removeQueued, sendQueued, submitDraft, submitPrompt, tellRefusal } from './submit-prompt.ts'

/** The moment in which the command's tasks are suggested. */
const beginsPractice = /^\s*\/(?:tbench|tb|terminal-bench)\s$/i

/** Writing and sending prompts. */
export const promptHandlers: AppHandlers<PromptMessages> = {
  // A person may go on typing at any time.
  DraftChanged: (model, { draft: { prompt, ...parts }, chatGen = model.chatGen, found = null }, _, fresh) => {
    // It was on its way when another conversation was shown.
    if (chatGen !== model.chatGen) return model
    // The draft record is made with the first change and then kept, so its id and time stay the
    // same while the person types. A found entry is cleared only if the message names that very
    // object; without one, found stays as it is.
    const next = set(model, {
      draft: prompt,
      ...parts,
      draftRecord: model.draftRecord ?? { id: fresh.uuid(), createdAtMs: fresh.now },
      found: model.found === found ? null : model.found,
    })
    // The pattern ends in one whitespace character, so "/tb " matches but "/tb" and "/tb x" don't.
    // Tasks already in the model are not fetched again.
    const asksForTasks = model.tbenchTasks.length === 0 && beginsPractice.test(prompt)
    return [...followEdit(next, model.editing, fresh), asksForTasks && FetchPracticeTasks()]
  },
  InsertedMentionText: (model, { text }) => [
    model,
    PrefillComposer({ text, append: true }),
    FocusComposer({ force: true }),
  ],
  Submit: (model, _, { page }, fresh) =>
    submitDraft(model, { text: model.draft, attachments: model.attachments }, page, fresh),
  // A model for this prompt alone stands among the chips.
  SubmittedRichComposer: (model, { prompt, attachments, fileAttachments, chips, action }, { page }, fresh) =>
    submitDraft(model, { text: prompt, attachments, fileAttachments, chips, action }, page, fresh),
  // Asks the prompt before a reply once more. An unknown messageId gives index -1, so no place is
  // below it and the model comes back unchanged; past that check both messages[place] and
  // messages[index] exist.
  RetriedReply: (model, { messageId }, { page }, fresh) => {
    const { messages } = model
    const index = messages.findIndex(({ id }) => id === messageId)
    const place = messages.findLastIndex(({ role }, place) => role === 'user' && place < index)
    if (place < 0) return model
    const { text, attachments: pictures, fileAttachments } = messages[place]!
    // With only empty replies after the prompt, the prompt and all that follows are cut off first,
    // or it would stand twice in the thread. If a reply has content, the thread stays and the
    // prompt is asked again at its end.
    const isRetry = messages.slice(place + 1).every(isEmptyReply)
    const before = isRetry ? set(model, { messages: messages.slice(0, place) }) : model
    // Asks the same one again, unless the person has chosen another since.
    const { model: asked, usualModel } = messages[index]!
    const own = usualModel === model.selectedModel ? { model: asked } : {}
    // A model that can't see has got the text of a scan.
    const isBlind = modelRejectsImages(own.model ?? model.selectedModel, model.localModel)
    const attachments = isRetry && isBlind ? withoutPages(pictures, readPrompt(text).attached) : pictures
    const step = submitPrompt(before, { text, attachments, fileAttachments, ...own, traits: { isRetry } }, page, fresh)
    // A string is the reason for a refusal. It is told on the untouched model, not on the
    // shortened one, so a refused retry loses no messages.
    return typeof step === 'string' ? tellRefusal(model, step) : step
  },
  // Sends the prompt's text again with the fast path switched off, passing on the rule that had
  // caught it. Only the text goes along, no attachments.
  FastPathEscalateRequested: (model, { prompt, ruleId }, { page }, fresh) => {
    const traits = { bypassFastPath: true, escalateFastPathRuleId: ruleId }
    const step = submitPrompt(model, { text: prompt, traits }, page, fresh)
    return typeof step === 'string' ? tellRefusal(model, step) : step
  },
  SubmitAck: (asking, { accepted, conversationId = '' }, _, fresh) => {
    // An answer without a conversation id counts for the shown conversation.
    const id = conversationId.trim() || asking.conversationId
    const isShown = id === asking.conversationId
    const sent = asking.sentPrompts.find((prompt) => placeOf(prompt) === id)
    // The prompt leaves sentPrompts before anything else is decided, so even an answer for a
    // conversation that is neither shown nor in the background clears its entry.
    const model = set(asking, { sentPrompts: asking.sentPrompts.filter((prompt) => placeOf(prompt) !== id) })
    if (!isShown && !(id in model.backgroundThreads)) return model
    const settled = accepted ? setTurn(model, id, { submitting: false }) : dropPrompt(model, id)
    if (!accepted && sent?.begins && !isKeptInCloud(model)) return beginAnew(settled, sent, fresh)
    // Compares the turn before and after settling, because a dropped prompt may take the turn's id
    // with it.
    const end = endRefusedTurn(turnOf(model, id), turnOf(settled, id))
    if (!isShown) return [settled, end]
    const refused = accepted ? undefined : settled.messages.at(-1)
    if (!sent || refused?.role !== 'user') return [settled, end, FollowThread(), FocusComposer()]
    // The refused prompt is taken out of the thread as it goes to returnPrompt. This needs both
    // the sent prompt and a user message at the end; otherwise the thread is left alone.
    return [returnPrompt(set(settled, { messages: settled.messages.slice(0, -1) }), sent), end, FocusComposer()]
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
    // An edit that leaves neither text nor attachments removes the prompt from the queue. The
    // others keep their order.
    const queuedFollowUps = model.queuedFollowUps
      .map((queued) => (queued.id === id ? { ...queued, ...edit } : queued))
      .filter((queued) => composePromptText(queued) || queued.attachments?.length)
    const saved = set(model, { queuedFollowUps })
    return sendNow ? sendQueued(saved, id, page, fresh) : saved
  },

  AddedImageFiles: (model, { files }) => {
    const dropped = set(model, { draggingImages: false })
    const { attachmentGen, attachments } = model
    // What a model can't see, the composer refuses by itself.
    if (!isSignedInOrLocal(model.authState) || files.length === 0) return dropped
    // The current attachmentGen travels with the files, and ProcessedImages drops the result if
    // the number has changed since. The count of present images goes along too.
    return [
      set(dropped, { processingImages: true, attachmentError: null }),
      ProcessAppImages({ gen: attachmentGen, files, existingCount: attachments.length }),
    ]
  },
  ProcessedImages: (model, { gen, attachments, error }) => {
    if (!isSignedInOrLocal(model.authState) || gen !== model.attachmentGen) return model
    // Images already attached come first, so when the sum exceeds MOST_IMAGES it is the newly
    // added ones at the end that are cut.
    return set(model, {
      attachments: [...model.attachments, ...attachments].slice(0, MOST_IMAGES),
      processingImages: false,
      attachmentError: error,
    })
  },
  RemovedAttachment: (model, { id }) =>
    set(model, { attachments: model.attachments.filter((image) => image.id !== id), attachmentError: null }),
  DraggingImagesChanged: (model, { dragging }) =>
    set(model, { draggingImages: dragging && isSignedInOrLocal(model.authState) }),
  DismissedAttachmentError: (model) => set(model, { attachmentError: null }),
}

/** The account has got the prompt at once, and would show in each window that somebody works on it. */
function endRefusedTurn({ activeTurnId: turnId, conversationId, cwd, messages }: Turn, settled: Turn) {
  // Ids and folder come from the turn before settling, since the settled one no longer has its id.
  // Nothing is saved if there was no turn, if it still runs, or if its last message is marked
  // staysHere.
  const said = { text: '', activity: [], errorText: '', ending: 'interrupted' }
  const isOver = turnId !== '' && settled.activeTurnId === '' && !messages.at(-1)?.staysHere
  return isOver && SaveAppAssistantTurn({ conversationId, turnId, cwd, ...said })
}
