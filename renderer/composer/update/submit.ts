import { set } from '#platform/page/index.ts'
import type { FollowUpDelivery, QueuedTurn } from '#shared/contracts/composer-payload.ts'
import { type Draft, draftOf, isEmptyDraft, joinDrafts, mentionedModel } from '../../session/drafts.ts'
import { FocusEditor } from '../editor/focus-editor.ts'
import {
  type ComposerHandlers,
  type ComposerModel,
  type ComposerNext,
  type ComposerProps,
  Event,
  editorTestId,
  type SubmitMessages,
} from '../model.ts'
import { modelOfPrompt } from '../models/chosen-model.ts'
import { readPageCommand, runPageCommand } from './page-commands.ts'
import { emptyComposer, rewrite } from './rewrite.ts'

/** Sending a prompt, and the follow-ups that wait. */
export const submitHandlers: ComposerHandlers<SubmitMessages> = {
  RequestedSubmit: (model, { otherWay = false }, props) => {
    if (props.sendDisabled) return model
    if (model.editing) return saveEdit(model, otherWay, props)
    // These need words of their own.
    const [unfinished] = /^\/(?:plan|side|btw)$/i.exec(model.prompt.trim()) ?? []
    if (unfinished) return rewrite(model, { prompt: `${unfinished} ` })
    const command = readPageCommand(model.prompt)
    return command ? runPageCommand(model, command.command, command.args, props) : submit(model, otherWay, props)
  },
  ReturnedDraft: (model, { draft, replace = false }) => {
    const sent = draft ?? model.submitted
    if (!sent) return model
    const returned = replace ? sent : joinDrafts(sent, model)
    // Suggestions would cover why it came back.
    return rewrite(model, returned, { submitted: null, mentionDismissedForPrompt: returned.prompt })
  },

  StartedEditingLatestQueued: (model, _, props) => startEditing(model, props.queuedTurns?.at(-1), props),
  StartedEditingQueued: (model, { id }, props) => {
    const queued = props.queuedTurns?.find((queued) => queued.id === id)
    return [...startEditing(model, queued, props), writeOn(props)]
  },
  CancelledEditingQueued: (model, _, props) => [endEditing(model), writeOn(props)],
  ClickedSendQueuedNow: (model, { id }, props) => [model, Event.RequestedSendQueuedNow({ id }), writeOn(props)],
  ClickedRemoveQueued: (model, { id }, props) => [model, Event.RequestedRemoveQueued({ id }), writeOn(props)],
}

/** After a click on a button, which may be gone by then. */
export const writeOn = (props: ComposerProps) => FocusEditor({ editor: editorTestId(props) })

/** Files, or a page of the web. */
export const isReading = ({ imagesInWork, documentsInWork, ingestingUrl }: ComposerModel): boolean =>
  imagesInWork.length + documentsInWork.length > 0 || ingestingUrl !== null

export const canSubmit = (model: ComposerModel, { sendDisabled, submitting }: ComposerProps): boolean =>
  !sendDisabled && !submitting && !isReading(model) && !isEmptyDraft(model)

function submit(model: ComposerModel, otherWay: boolean, props: ComposerProps): ComposerNext {
  if (!canSubmit(model, props)) return model
  return [emptyComposer(model, { submitted: draftOf(model) }), submitted(model, otherWay, props)]
}

/** A prompt that is sent while a turn runs says what is to happen with it. */
function submitted({ prompt, chips, attachments, fileAttachments }: Draft, otherWay: boolean, props: ComposerProps) {
  return Event.Submitted({
    prompt: prompt.trim(),
    attachments,
    ...(fileAttachments.length > 0 && { fileAttachments }),
    ...(chips.length > 0 && { chips }),
    ...(props.running && { action: deliveryOf(otherWay, props) }),
    ...modelOfPrompt(props, mentionedModel(chips)),
  })
}

function deliveryOf(otherWay: boolean, { dispatchMode = 'queue' }: ComposerProps): FollowUpDelivery {
  if (!otherWay) return dispatchMode
  return dispatchMode === 'queue' ? 'steer' : 'queue'
}

/** From one follow-up to the next, what was written in the first is saved, and the draft from before it is kept. */
function startEditing(model: ComposerModel, queued: QueuedTurn | undefined, { sessionId, queuedTurns }: ComposerProps) {
  const { editing: left } = model
  // Asked again, it would lose what was changed.
  if (!queued || queued.id === left?.id) return [model] as const
  const { id, text, contextChips = [], attachments = [], fileAttachments = [] } = queued
  const isLeftQueued = queuedTurns?.some((other) => other.id === left?.id)
  return [
    rewrite(
      model,
      { prompt: text, chips: contextChips, attachments, fileAttachments },
      { editing: { id, sessionId, before: left?.before ?? draftOf(model) }, mentionDismissedForPrompt: text },
    ),
    left && isLeftQueued && !isEmptyDraft(model) && Event.SavedQueuedEdit(editOf(model, left.id)),
  ] as const
}

export const endEditing = (model: ComposerModel): ComposerModel =>
  model.editing ? rewrite(model, model.editing.before, { editing: null, attachmentError: null }) : model

function saveEdit(model: ComposerModel, sendNow: boolean, props: ComposerProps): ComposerNext {
  if (isReading(model) || !model.editing) return model
  const { id, sessionId } = model.editing
  // A follow-up of another conversation isn't listed here, and can't be sent from here.
  const isElsewhere = sessionId !== props.sessionId
  if (isElsewhere || props.queuedTurns?.some((queued) => queued.id === id)) {
    const edit = Event.SavedQueuedEdit(editOf(model, id, sendNow && !isElsewhere))
    return [set(endEditing(model), { submitted: draftOf(model) }), edit, writeOn(props)]
  }
  // It was sent meanwhile, as it was before the edit.
  if (isEmptyDraft(model)) return endEditing(model)
  if (!canSubmit(model, props)) return model
  return [set(endEditing(model), { submitted: draftOf(model) }), submitted(model, sendNow, props)]
}

const editOf = ({ prompt, chips, attachments, fileAttachments }: ComposerModel, id: string, sendNow = false) => ({
  id,
  prompt: prompt.trim(),
  chips,
  attachments,
  fileAttachments,
  sendNow,
})
