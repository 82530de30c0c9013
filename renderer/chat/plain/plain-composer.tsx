/*
 * Binds the shared composer to the app model: state goes in as props, and its events come back out
 * as app messages. The helpers below reshape transcript and queue into what the composer takes,
 * for its prompt history and its queued turns. Loading a conversation counts as submitting, so the
 * composer is held back until the transcript is there.
 */
import { derive, type Here, perItem } from '#platform/page/index.ts'
import type { QueuedTurn } from '#shared/contracts/composer-payload.ts'
import { isSignedInOrLocal } from '../../app/model/account.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import type { QueuedFollowUp } from '../../app/model/composer-fields.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { VXComposer } from '../../composer/composer.tsx'

/** The composer, and what its events mean to the chat. */
export const PlainComposer = ({ model, send }: Pick<Here<AppShape>, 'model' | 'send'>) => (
  <VXComposer
    draftKey={model.authAccountId}
    autoFocus
    running={model.streaming}
    submitting={model.submitting || model.loadingConversationId !== ''}
    sendDisabled={!isSignedInOrLocal(model.authState)}
    dispatchMode={model.composerDispatchMode}
    queuedTurns={queuedTurns(model.queuedFollowUps, model.conversationId)}
    promptHistory={promptHistory(model.messages)}
    ariaLabel="Message"
    testId="app-composer-bar"
    textareaTestId="app-input"
    sendAriaLabel="Submit"
    sendTestId="app-submit"
    stopAriaLabel="Stop"
    stopTestId="app-stop"
    onSubmitted={(submitted) => send(AppMsg.SubmittedRichComposer(submitted))}
    onChangedDraft={({ prompt }) => send(AppMsg.DraftChanged({ value: prompt }))}
    onStopped={() => send(AppMsg.Interrupt())}
    onRequestedSendQueuedNow={({ id }) => send(AppMsg.RequestedSendQueuedNow({ id }))}
    onRequestedRemoveQueued={({ id }) => send(AppMsg.RequestedRemoveQueued({ id }))}
    onSavedQueuedEdit={({ prompt, ...edit }) => send(AppMsg.SavedQueuedEdit({ ...edit, text: prompt }))}
  />
)

/**
 * Chips aren't taken over: a recalled prompt is its trimmed text alone.
 */
const historyEntry = perItem(({ id, text }: AppMessage) => ({ id, prompt: text.trim(), chips: [] }))

/**
 * Replies and blank prompts are left out; the order of the transcript stays.
 */
const promptHistory = derive((messages: readonly AppMessage[]) =>
  messages.filter(({ role, text }) => role === 'user' && text.trim()).map(historyEntry),
)

/**
 * The queue's `chips` become `contextChips`, and the time of creation also serves as the time of
 * the last update.
 */
const queuedTurn = perItem(
  ({ id, text, attachments, fileAttachments, chips, createdAtMs }: QueuedFollowUp): QueuedTurn => ({
    ...{ id, text, attachments, fileAttachments, contextChips: chips },
    createdAtMs,
    updatedAtMs: createdAtMs,
  }),
)

/**
 * Follow-ups of other conversations stay in the model but aren't listed here.
 */
const queuedTurns = derive((followUps: readonly QueuedFollowUp[], conversationId: string) =>
  followUps.filter((followUp) => followUp.conversationId === conversationId).map(queuedTurn),
)
