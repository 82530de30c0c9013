/*
 * Draws the prompt as a textarea that takes its text from `prompt` and hands each changed value
 * back through `onEvent`. Key presses first go through `readComposerKey`, and events of
 * `AttachPlainEditor` leave by the same way.
 */
import { Port } from '#platform/page/index.ts'
import { AutoResizeTextarea, autosizeSignature } from '../../../ui/headless/autosize.ts'
import { EditorEvent, type EditorProps } from '../handle.ts'
import { readComposerKey } from '../keys.ts'
import { AttachPlainEditor } from './attach-plain-editor.ts'

const MOST_ROWS = 8

/** The prompt as plain text. */
export const PlainEditor = ({ testId, prompt, placeholder, ariaLabel, autoFocus, keys, onEvent }: EditorProps) => (
  <Port of={AttachPlainEditor} args={{ testId, autoFocus }} on={onEvent}>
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
        onInput={({ currentTarget }) => onEvent(EditorEvent.UpdatedPrompt({ value: currentTarget.value }))}
        onKeyDown={(event) => {
          const { selectionStart, selectionEnd, value } = event.currentTarget
          // In an empty prompt both ends are 0, so the caret is at the edge and history can be
          // stepped through.
          const atEdge = selectionStart === selectionEnd && [0, value.length].includes(selectionStart)
          const meant = readComposerKey(event, keys, { atEdge, inCode: false })
          // Letters, Shift+Enter and keys of an input method give null and must keep what the
          // browser does with them.
          if (!meant) return
          event.preventDefault()
          onEvent(meant)
        }}
      />
    </Port>
  </Port>
)
