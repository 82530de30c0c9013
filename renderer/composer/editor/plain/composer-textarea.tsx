/*
 * Shows the prompt in a textarea and reports what happens there through one `onEvent`. Input sends
 * the whole new value, a key with a meaning for the composer sends that meaning, and
 * `TextareaEditorPort` sends what comes of pastes.
 */
import { Port } from '#platform/page/index.ts'
import { AutoResizeTextarea, autosizeSignature } from '../../../ui/headless/autosize.ts'
import { EditorPortEvent, type EditorProps } from '../handle.ts'
import { readComposerKey } from '../keys.ts'
import { TextareaEditorPort } from './textarea-editor-port.ts'

const MOST_ROWS = 8

/** The prompt as plain text. */
export const ComposerTextarea = ({ testId, prompt, placeholder, ariaLabel, autoFocus, keys, onEvent }: EditorProps) => (
  <Port of={TextareaEditorPort} args={{ testId, autoFocus }} on={onEvent}>
    <Port of={AutoResizeTextarea}>
      <textarea
        class="vx-composer-textarea"
        rows={1}
        value={prompt}
        placeholder={placeholder}
        aria-label={ariaLabel}
        data-vx-editor="textarea"
        data-autosize-sig={autosizeSignature(prompt)}
        data-autosize-min-rows="1"
        data-autosize-max-rows={MOST_ROWS}
        onInput={({ currentTarget }) => onEvent(EditorPortEvent.UpdatedPrompt({ value: currentTarget.value }))}
        onKeyDown={(event) => {
          const { selectionStart, selectionEnd, value } = event.currentTarget
          // With `abc`, a caret at 0 or 3 is at the edge, at 1 it isn't; a selected range never
          // is.
          const atEdge = selectionStart === selectionEnd && [0, value.length].includes(selectionStart)
          const meant = readComposerKey(event, keys, { atEdge, inCode: false })
          if (!meant) return
          // Without this, Enter would also break the line in the field while the prompt is
          // submitted.
          event.preventDefault()
          onEvent(meant)
        }}
      />
    </Port>
  </Port>
)
