/*
 * Connects the composer to the chat: model fields go in as props, and what the composer reports
 * goes out as messages, except slash commands, which go to onCommand. Three wrappers stand around
 * it, for live voice, dictation and file mentions, and each hands down what it has through a
 * function child. Lists made from the model, such as the prompt history and the queue, are derived
 * outside the component, so that drawing again with the same messages needn't make new ones.
 */
import { derive, perItem } from '#platform/page/index.ts'
import type { QueuedTurn } from '#shared/contracts/composer-payload.ts'
import { readsPdfs, shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { draftIn, type QueuedFollowUp } from '../../app/model/composer-fields.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { chosenContextTokens } from '../../app/model/model-rows.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { readSentPrompt } from '../../app/update/compose-prompt.ts'
import { imageRejectionText, missingProjector, modelRejectsImages } from '../../base/image-models.ts'
import type { PromptHistoryEntry } from '../../composer/model.ts'
import type { PageCommand } from '../../composer/suggest/slash-commands.ts'
import { VXComposer } from '../../composer/view/composer.tsx'
import { hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { Dictation } from '../../voice/view/dictation.tsx'
import { LiveVoice } from '../../voice/view/live-voice.tsx'
import { FileMentions } from '../commands/file-mentions.ts'
import { mentionSources } from './mention-sources.ts'

export interface PromptFieldProps {
  readonly model: AppModel
  readonly desktop: boolean
  readonly onMessage: (message: AppMsg) => void
  /**
   * Gets the arguments without the spaces around them, so a command typed with nothing but spaces
   * behind it arrives with an empty string.
   */
  readonly onCommand: (command: PageCommand, args: string) => void
}

/** The composer, and what its events mean to the chat. */
export const PromptField = ({ model, desktop, onMessage, onCommand }: PromptFieldProps) => {
  const { authState, selectedModel, streaming } = model
  // Without an account, sending is barred unless the chosen model can bypass the cloud's login.
  // This isn't the opposite of 'signed_in', which reading pages asks for: in a third state the
  // mode shows as 'cloud' and pages still can't be read.
  const localOnly = authState === 'local_only'
  // LiveVoice has to be outside, since Dictation must know whether a call is active. Only one of
  // the two gives the composer its voice props: dictation when it is there and live voice is
  // 'off', otherwise live voice. The key is the account's generation, so a change of account makes
  // a new composer and nothing held inside the old one carries over. A change of chatGen alone
  // reaches the same composer as a prop.
  return (
    <LiveVoice model={model} onMessaged={({ message }) => onMessage(message)}>
      {(live) => (
        <Dictation inCall={live.voiceDuplexActive}>
          {(dictation) => (
            <FileMentions draft={model.draft} folder={model.cwd}>
              {(mentionFiles) => (
                <VXComposer
                  key={model.accountGen}
                  {...(dictation && live.voiceState === 'off' ? dictation : live)}
                  {...mentionSources(model)}
                  mentionFiles={mentionFiles}
                  sessionId={model.conversationId}
                  chatGen={model.chatGen}
                  draftKey={String(model.accountGen)}
                  begun={draftIn(model)}
                  found={model.found}
                  // The keyboards of phones rewrite words that stand there already; only a plain field bears that.
                  editorEngine={hasMobileBridge() ? 'textarea' : 'rich'}
                  autoFocus
                  promptHistory={promptHistory(model.messages)}
                  earlierHistory={model.earlier}
                  running={streaming}
                  dispatchMode={model.composerDispatchMode}
                  queuedTurns={queuedTurns(model.queuedFollowUps, model.conversationId)}
                  submitting={isBusy(model)}
                  sendDisabled={localOnly && !shouldBypassCloudAuthForSubmit(selectedModel)}
                  attachDisabledReason={
                    modelRejectsImages(selectedModel, model.localModel)
                      ? imageRejectionText(selectedModel, model.localModel)
                      : undefined
                  }
                  canEnableAttach={missingProjector(selectedModel, model.localModel) !== undefined}
                  onRequestedEnableAttach={() => onMessage(AppMsg.RequestedOpenVisionSettings())}
                  readsPdfs={readsPdfs(selectedModel)}
                  contextTokens={chosenContextTokens(model)}
                  canReadPages={authState === 'signed_in'}
                  allowFolderAttach={desktop}
                  showModeSwitcher={desktop}
                  vantrelMode={localOnly ? 'local' : 'cloud'}
                  ariaLabel="Message"
                  testId="app-composer-bar"
                  textareaTestId="app-input"
                  sendAriaLabel="Submit"
                  sendTestId="app-submit"
                  stopAriaLabel="Stop"
                  stopTestId="app-stop"
                  onSubmitted={(submitted) => onMessage(AppMsg.SubmittedRichComposer(submitted))}
                  onChangedDraft={(changed) => onMessage(AppMsg.DraftChanged(changed))}
                  onReadForOther={({ sessionId: conversationId, ...read }) =>
                    onMessage(AppMsg.ReadForOther({ conversationId, ...read }))
                  }
                  onRequestedEarlierHistory={() => onMessage(AppMsg.ReachedBeginning())}
                  onStopped={() => onMessage(AppMsg.Interrupt())}
                  onRequestedSendQueuedNow={({ id }) => onMessage(AppMsg.RequestedSendQueuedNow({ id }))}
                  onRequestedRemoveQueued={({ id }) => onMessage(AppMsg.RequestedRemoveQueued({ id }))}
                  onSavedQueuedEdit={({ prompt, ...edit }) =>
                    onMessage(AppMsg.SavedQueuedEdit({ ...edit, text: prompt }))
                  }
                  onExecutedSlashCommand={({ command, args }) => onCommand(command, args.trim())}
                  onChangedModel={(chosen) => onMessage(AppMsg.SettingsSelectedModel(chosen))}
                  onChangedVantrelMode={({ mode }) => {
                    // Picking local always sends its message. Picking cloud means something only
                    // to someone who works locally, for whom it starts signing in; for others it
                    // is the mode already shown, and nothing is sent.
                    if (mode === 'local') onMessage(AppMsg.LoginClickedUseLocally())
                    else if (localOnly) onMessage(AppMsg.RequestedSignInFromLocalOnly())
                  }}
                  onRequestedOpenEnvironments={() => onMessage(AppMsg.RequestedPickCwd())}
                />
              )}
            </FileMentions>
          )}
        </Dictation>
      )}
    </LiveVoice>
  )
}

/** A prompt would go out without its files while these are still being looked for. */
const isBusy = ({ loadingConversationId, processingImages, submitting, unsent }: AppModel) =>
  submitting || processingImages || loadingConversationId !== '' || unsent === 'lacks files'

/** As it was typed, with what it refers to, but without the documents that the agent got with it. */
const historyEntry = perItem((message: AppMessage): PromptHistoryEntry => {
  const { prompt, chips } = readSentPrompt(message)
  return { id: message.id, prompt, chips }
})

/**
 * Empty prompts can be dropped only after the mapping, because readSentPrompt is what finds out
 * the text that was typed. A message that has none, for example one with just an attachment,
 * doesn't become an entry.
 */
const promptHistory = derive((messages: readonly AppMessage[]) =>
  messages
    .filter(({ role }) => role === 'user')
    .map(historyEntry)
    .filter(({ prompt }) => prompt),
)

/**
 * Translates between two shapes: chips are called contextChips in the composer, and both times are
 * filled from createdAtMs, so they are equal and updatedAtMs tells nothing about a later edit.
 */
const queuedTurn = perItem(
  ({ id, text, attachments, fileAttachments, chips, createdAtMs }: QueuedFollowUp): QueuedTurn => ({
    id,
    text,
    attachments,
    fileAttachments,
    contextChips: chips,
    createdAtMs,
    updatedAtMs: createdAtMs,
  }),
)

/**
 * The model keeps the follow-ups of several conversations in one list; only those of the shown one
 * go to the composer, in their order. The id is passed by itself rather than with the whole model,
 * so that unrelated changes don't touch this list.
 */
const queuedTurns = derive((followUps: readonly QueuedFollowUp[], conversationId: string) =>
  followUps.filter((followUp) => followUp.conversationId === conversationId).map(queuedTurn),
)
