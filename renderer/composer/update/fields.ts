/*
 * Answers the small messages of the composer: edits of the prompt, removed attachments and chips,
 * notices, Escape and the buttons whose work is done elsewhere. Each handler returns the next
 * model, alone or followed by commands and events. What the popover and the ghost suggestion show
 * is worked out from the model again when Escape needs it, so dismissing them means storing a key
 * that they compare with.
 */
import { set } from '#platform/page/index.ts'
import { joinById } from '../../session/drafts.ts'
import { RemoveInlineChip } from '../editor/chip-commands.ts'
import { type ComposerHandlers, Event, editorTestId, type FieldMessages } from '../model.ts'
import { detectComposerTrigger } from '../suggest/trigger.ts'
import { ghostSuggestion } from './ghost-suggestion.ts'
import { openPopover } from './popover.ts'
import { endEditing, writeOn } from './submit.ts'

/** Things that only set or clear a field, or that the view around the composer has to do. */
export const fieldHandlers: ComposerHandlers<FieldMessages> = {
  // Escape on `hello /pl` stores 6. Typing on to `hello /pla` still finds a trigger at 6, so the
  // popover stays shut, while a blank behind it ends the trigger and forgets the dismissal.
  UpdatedPrompt: (model, { value }) =>
    set(model, {
      prompt: value,
      submitted: null,
      historyPosition: null,
      awaitedHistory: '',
      pasteNotice: null,
      mentionIndex: null,
      mentionDismissedForPrompt: value === model.mentionDismissedForPrompt ? value : null,
      // It stays so while the same word is typed on.
      dismissedTriggerFrom:
        model.dismissedTriggerFrom === detectComposerTrigger(value)?.from ? model.dismissedTriggerFrom : null,
    }),
  RemovedAttachment: (model, { id }, props) => [
    set(model, { attachments: model.attachments.filter((image) => image.id !== id), attachmentError: null }),
    writeOn(props),
  ],
  // The error goes too: a complaint about too many files no longer holds with one of them gone.
  RemovedFileAttachment: (model, { id }, props) => [
    set(model, { fileAttachments: model.fileAttachments.filter((file) => file.id !== id), attachmentError: null }),
    writeOn(props),
  ],
  RemovedChip: (model, { id }, props) => {
    const chip = model.chips.find((chip) => chip.id === id)
    // Without this, an unknown id would still send commands to the editor.
    if (!chip) return model
    // An image that came with the chip leaves with it. A chip without `attachmentId` takes none,
    // as no image has an undefined id.
    const next = set(model, {
      chips: model.chips.filter((other) => other !== chip),
      attachments: model.attachments.filter((image) => image.id !== chip.meta?.attachmentId),
    })
    return [next, RemoveInlineChip({ editor: editorTestId(props), id }), writeOn(props)]
  },
  AddedChip: (model, { chip }) => set(model, { chips: joinById(model.chips, [chip]) }),
  DismissedAttachmentError: (model) => set(model, { attachmentError: null }),
  DismissedPasteNotice: (model) => set(model, { pasteNotice: null }),
  ChangedDraggingImages: (model, { dragging }) => set(model, { draggingFiles: dragging }),
  NoticedHiddenCharsStripped: (model, { count }) =>
    set(model, {
      pasteNotice: `Stripped ${count} hidden/invisible ${count === 1 ? 'character' : 'characters'} from paste`,
    }),

  // One press undoes one thing, and the order decides which: the popover, then editing, then the
  // ghost suggestion. Only when none of them is there does Escape stop a running answer, so
  // closing a list never interrupts the agent.
  PressedEscape: (model, _, props) => {
    const popover = openPopover(model, props)
    if (popover) return set(model, { dismissedTriggerFrom: popover.trigger.from, mentionIndex: null })
    if (model.editing) return endEditing(model)
    const ghost = ghostSuggestion(model, props)
    // The whole list is the key, so a different set of suggestions shows up again, beginning with
    // its first.
    if (ghost) return set(model, { dismissedSuggestionsKey: ghost.list, suggestionIndex: 0 })
    return props.running ? [model, Event.Stopped()] : model
  },
  // The button is gone then.
  RequestedStop: (model, _, props) => [model, Event.Stopped(), writeOn(props)],
  ClickedEnvironments: (model) => [model, Event.RequestedOpenEnvironments()],
  ClickedEnableAttach: (model) => [model, Event.RequestedEnableAttach()],
  ClickedVoice: (model) => [model, Event.ToggledDictation()],
  ClickedStopVoice: (model) => [model, Event.StoppedVoice()],
  ClickedCancelDictation: (model) => [model, Event.CancelledDictation()],
  ClickedVoiceSettings: (model) => [model, Event.RequestedVoiceSettings()],
  SelectedVantrelMode: (model, { mode }) => [model, Event.ChangedVantrelMode({ mode })],
}
