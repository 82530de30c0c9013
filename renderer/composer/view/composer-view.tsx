/*
 * Draws the composer from its model and props: the queued turns on top, then the area above the
 * field, then the field with its popover, editor and buttons. It keeps no state here. What a
 * person does leaves through send as a message, and the result shows with the next draw. The ghost
 * text and the popover are worked out anew on each draw and handed on to keysOf, which tells the
 * editor what its keys may do at that moment.
 */
import { type Here, Port } from '#platform/page/index.ts'
import { MOST_IMAGES } from '../../base/images.ts'
import { MOST_FILES } from '../../session/drafts.ts'
import { WordSwitcher } from '../../ui/controls/word-switcher.tsx'
import { visuallyHiddenStyle } from '../../ui/headless/parts.ts'
import type { ComposerKeys } from '../editor/keys.ts'
import { ComposerTextarea } from '../editor/plain/composer-textarea.tsx'
import { RichEditor } from '../editor/rich/rich-editor.tsx'
import { PasteDrop } from '../intake/paste-drop.ts'
import { type ComposerModel, type ComposerProps, type ComposerShape, editorTestId, Msg } from '../model.ts'
import { MentionPopover } from '../suggest/mention-popover.tsx'
import { ghostSuggestion } from '../update/ghost-suggestion.ts'
import { openPopover, type Popover } from '../update/popover.ts'
import { isWalking } from '../update/suggestions.ts'
import { ComposerAboveArea } from './above-area.tsx'
import { ComposerActions } from './actions.tsx'
import { ComposerAttachControl } from './attach-control.tsx'
import { QueuedRunsBar } from './queued-runs-bar.tsx'
import { ComposerVoiceButton } from './voice.tsx'
import './composer.css'

export const ComposerView = ({ model, props, send }: Here<ComposerShape>) => {
  // A caller may leave both out: no list counts as an empty one and draws no bar.
  const { queuedTurns = [], running = false } = props
  // While there is a ghost the placeholder is blank, because both would stand in the same place.
  const ghost = ghostSuggestion(model, props)
  // Null means that nobody dictates; an empty string means that dictation runs but nothing was
  // heard yet. The placeholder therefore stays until the first words arrive.
  const dictated = props.voiceState === 'dictating' ? (props.voicePartial ?? '') : null
  // Worked out once for three uses: the label told to screen readers, the list that is drawn, and
  // the keys. They would contradict each other if they came from different states.
  const popover = openPopover(model, props)
  // Without a choice it is the rich editor. Both get the same props, so what one needs the other
  // has to accept too.
  const Editor = props.editorEngine === 'textarea' ? ComposerTextarea : RichEditor
  // PasteDrop wraps the host only, so the queue and the area above lie outside of it. A
  // placeholder from the props wins over "Edit follow-up", and a given reason for disabled
  // attaching wins over the one about the limit.
  return (
    <div
      class="vx-composer-shell"
      data-testid={props.testId ?? 'vx-composer'}
      data-running={running ? 'true' : undefined}
    >
      {queuedTurns.length > 0 && (
        <QueuedRunsBar
          key="queued-runs-bar"
          items={queuedTurns}
          editingId={model.editing?.id}
          running={running}
          onRequestedSendNow={({ id }) => send(Msg.ClickedSendQueuedNow({ id }))}
          onRequestedEdit={({ id }) => send(Msg.StartedEditingQueued({ id }))}
          onRequestedCancelEdit={() => send(Msg.CancelledEditingQueued())}
          onRequestedRemove={({ id }) => send(Msg.ClickedRemoveQueued({ id }))}
        />
      )}
      <ComposerAboveArea model={model} props={props} send={send} />
      <Port of={PasteDrop} on={send}>
        <div class="vx-composer-host" data-dragging={model.draggingFiles ? 'true' : undefined}>
          {/* The focus stays in the text, so screen readers have to be told. They hear only of a change in a region that stays. */}
          <span role="status" style={visuallyHiddenStyle}>
            {popover?.items[popover.index]?.label}
          </span>
          {popover && (
            <MentionPopover
              {...popover}
              editor={editorTestId(props)}
              onPick={(index) => send(Msg.PickedMentionIndex({ index }))}
            />
          )}
          <div class="vx-composer-main" data-text={sizeOf(model.prompt)}>
            <ComposerAttachControl
              title={props.attachDisabledReason ?? (isFull(model) ? 'Attachment limit reached' : undefined)}
              disabled={props.submitting || isFull(model)}
              allowFolder={props.allowFolderAttach}
              onChoseFiles={({ files }) => send(Msg.ChoseFiles({ files }))}
              onRequestedFolder={() => send(Msg.ClickedEnvironments())}
            />
            <div class="vx-composer-editor-wrap">
              {ghost && (
                <div
                  class="vx-composer-ghost-overlay"
                  aria-hidden="true"
                  data-testid="vx-prompt-suggestion-ghost"
                  data-suggestion-index={ghost.index}
                  data-suggestion-count={ghost.count}
                >
                  {ghost.text}
                </div>
              )}
              <Editor
                testId={editorTestId(props)}
                chat={model.chat}
                prompt={model.prompt}
                promptSyncVersion={model.promptSyncVersion}
                chips={model.chips}
                placeholder={
                  ghost || dictated ? '' : (props.placeholder ?? (model.editing ? 'Edit follow-up' : 'Ask anything'))
                }
                ariaLabel={props.ariaLabel ?? 'Prompt input'}
                autoFocus={props.autoFocus ?? false}
                dictated={dictated}
                keys={keysOf(model, props, popover, ghost?.count ?? 0)}
                onEvent={send}
              />
            </div>
            {props.showModeSwitcher && (
              <WordSwitcher
                label="Vantrel mode"
                words={modes}
                value={props.vantrelMode ?? 'local'}
                needsPress // without an account, "Cloud" leads to the login
                testId="vx-composer-mode"
                onSelect={(mode) => send(Msg.SelectedVantrelMode({ mode: mode === 'cloud' ? mode : 'local' }))}
              />
            )}
            {props.voiceState && <ComposerVoiceButton props={props} send={send} />}
            <ComposerActions model={model} props={props} send={send} />
          </div>
        </div>
      </Port>
    </div>
  )
}

/** In characters: what fits between the buttons of a narrow field, and of a wide one. */
const [shortText, longestLine] = [14, 44]

/**
 * Sorts the prompt by length for the data-text attribute. 14 characters give no attribute, 15 to
 * 44 give "phrase", and 45 give "long".
 */
const sizeOf = (prompt: string) => {
  // A line break makes even a prompt of three characters long, since it needs a second line.
  if (prompt.length > longestLine || prompt.includes('\n')) return 'long'
  return prompt.length > shortText ? 'phrase' : undefined
}

/**
 * The values are those of the vantrelMode prop. If that is unset, "local" is shown as chosen.
 */
const modes = [
  { value: 'local', word: 'Local', title: 'Without an account: chats are kept on this computer only' },
  {
    value: 'cloud',
    word: 'Cloud',
    title: 'With your account: chats are on all your devices. The model is chosen below',
  },
] as const

/**
 * One button takes images and other files, so it is full only when both limits are reached. With
 * room left for either kind it stays enabled.
 */
const isFull = ({ attachments, fileAttachments }: ComposerModel) =>
  attachments.length >= MOST_IMAGES && fileAttachments.length >= MOST_FILES

/**
 * Tells the editor what its keys would find in the composer as it is drawn now. It has to be made
 * again with each draw, or a key would act on a popover or ghost that is gone.
 */
function keysOf(model: ComposerModel, props: ComposerProps, popover: Popover | null, ghosts: number): ComposerKeys {
  const { promptHistory = [], earlierHistory = '', queuedTurns = [], running = false } = props
  // Going forward in the history needs a prompt that still equals the recalled one; after an edit,
  // or with no position, it is false. Escape is claimed if at least one of four things holds: an
  // open popover, a running turn, an edited follow-up or a ghost.
  return {
    popover: popover !== null,
    enterPicks: popover?.enterPicks ?? false,
    ghosts,
    historyBack: (promptHistory.length > 0 || earlierHistory !== '') && isWalking(model),
    historyForward: model.historyPosition?.recalled === model.prompt,
    hasQueued: queuedTurns.length > 0,
    escape: popover !== null || running || model.editing !== null || ghosts > 0,
  }
}
