import { set } from '#platform/page/index.ts'
import { formatByteSize } from '#shared/text/format.ts'
import { MOST_IMAGES } from '../../session/images.ts'
import { type ComposerHandlers, Event, type IntakeMessages, MOST_FILES } from '../model.ts'
import { ghostSuggestion } from './ghost-suggestion.ts'
import { pastedTextFile } from './pasted-text.ts'
import { joinById, rewrite } from './rewrite.ts'
import { stepPromptHistory } from './step-history.ts'

/** What gets into the draft other than by typing. */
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

  ChoseFiles: (model) => set(model, { attachmentError: 'Files can’t be attached yet.' }),
  MovedMentionHighlight: (model) => model,
  PickedMention: (model) => model,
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

  AcceptedPromptSuggestion: (model, _, props) => {
    const prompt = ghostSuggestion(model, props)?.text
    return prompt ? [rewrite(model, { prompt }, { suggestionIndex: 0 }), Event.ChangedDraft({ prompt })] : model
  },
  CycledPromptSuggestion: (model) => set(model, { suggestionIndex: model.suggestionIndex + 1 }),
  SteppedHistory: (model, { direction }, { promptHistory = [] }) => {
    const step = stepPromptHistory(direction, promptHistory, model.historyPosition, model.prompt)
    if (!step) return model
    const { prompt, chips, position } = step
    return rewrite(model, { prompt, chips }, { historyPosition: position, mentionDismissedForPrompt: prompt })
  },
}
