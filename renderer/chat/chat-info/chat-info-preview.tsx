/*
 * Shows one file inside the chat info panel, as an image, a patch or plain content, under a header
 * with line counts and buttons. The props decide everything: `ChatInfoPreview` draws the frame and
 * any image, and `PreviewContent` picks what else fills the body. `PatchLines` then sorts a patch
 * line by line through `lineKind`. Around it all, `ShowItself` scrolls the preview into view. Mode
 * changes, closing and revealing are left to the callbacks.
 */
import { memo, Port, port } from '#platform/page/index.ts'
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { ChatInfoPreviewState } from '../../app/model/chat-info.ts'
import { imageDataUrl } from '../../base/images.ts'
import { CodeText } from '../../ui/code/code-text.tsx'
import type { DiffLine } from '../../ui/code/diff.ts'
import { DiffCounts, DiffLineContent } from '../../ui/code/diff-parts.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing, StatusRing } from '../../ui/primitives/status-ring.tsx'

export interface ChatInfoPreviewProps extends ChatInfoPreviewState {
  /** Shown in place of a file. */
  readonly image?: ImageAttachment
  /**
   * Without it the button is named after the side it leads to: "File" while the diff is shown,
   * otherwise "Diff".
   */
  readonly switchModeLabel?: string
  readonly onClose: () => void
  /** Absent when there is no other side to show. */
  readonly onSwitchMode?: (mode: ChatInfoPreviewState['mode']) => void
  /** Shows it in the file manager. */
  readonly onReveal?: () => void
}

/** A file, or what has changed in it. */
export const ChatInfoPreview = memo((props: ChatInfoPreviewProps) => {
  const { path, name, mode, additions, deletions, onClose, onSwitchMode } = props
  // Decides the icon, unless there is an image, and also which mode the switch button asks for.
  const isDiff = mode === 'diff'
  return (
    <Port of={ShowItself} args={{ path, loading: props.loading }}>
      <section
        class="vx-diff vx-info-preview"
        aria-label={`Preview ${name}`}
        data-preview-mode={mode}
        data-testid="chat-info-inline-preview"
      >
        <div class="vx-diff-header">
          <span class="vx-diff-path" title={path}>
            <Icon name={props.image ? 'image' : isDiff ? 'diff' : 'file-code'} size={14} />
            <span class="vx-diff-path-text vx-diff-path-file" data-testid="chat-info-preview-title">
              {name}
            </span>
          </span>
          <span class="vx-diff-stats">
            <DiffCounts additions={additions ?? 0} deletions={deletions ?? 0} />
            {onSwitchMode && (
              <Button
                color="secondary"
                variant="ghost"
                size="2xs"
                testId="chat-info-preview-switch-mode"
                onClick={() => onSwitchMode(isDiff ? 'file' : 'diff')}
              >
                {props.switchModeLabel ?? (isDiff ? 'File' : 'Diff')}
              </Button>
            )}
            <Button
              color="secondary"
              variant="ghost"
              size="2xs"
              uniform
              testId="chat-info-preview-close"
              attrs={{ 'aria-label': 'Close preview' }}
              onClick={onClose}
            >
              <Icon name="x" />
            </Button>
          </span>
        </div>
        <div class="vx-diff-body" data-testid="chat-info-preview-body">
          {props.image ? (
            <img class="vx-info-image" src={imageDataUrl(props.image)} alt={name} />
          ) : (
            <PreviewContent {...props} />
          )}
          {props.truncated && <p class="vx-info-note">Showing truncated preview.</p>}
        </div>
      </section>
    </Port>
  )
})

/** The file may have been chosen far above, at the top of a long list. */
const ShowItself = port<never, { path: string; loading: boolean }>('chat/ShowItself', (preview) => {
  // The order matters: the preview is scrolled first, and the row of the open file is measured
  // afterwards, at its final place. `nearest` moves no further than needed, and not at all if the
  // element is in view already.
  const show = () => {
    preview.scrollIntoView({ block: 'nearest' })
    // In a low window it may cover the whole list.
    const file = preview.parentElement?.querySelector('.vx-info-file [aria-current]')
    // Covered means that the row ends below the top edge of the preview. With the preview's top at
    // 300, a row ending at 340 is scrolled into view, while one ending at 280 is left alone.
    // Without a current row this is falsy and nothing more happens.
    const isCovered = file && file.getBoundingClientRect().bottom > preview.getBoundingClientRect().top
    if (isCovered) file.scrollIntoView({ block: 'nearest' })
  }
  // Runs once at the start and is handed back as `change` too. It reads neither `path` nor
  // `loading`; these are passed along because another file, or content replacing the loading ring,
  // can alter the layout.
  show()
  return { change: show }
})

/**
 * The order of the cases sets their rank: loading hides an earlier error, and an error hides any
 * patch or content that is still there.
 */
const PreviewContent = ({ path, mode, loading, error, patch, content, canReveal, onReveal }: ChatInfoPreviewProps) => {
  if (loading) {
    return (
      <p class="vx-info-note">
        <LoadingRing label="Loading preview" />
      </p>
    )
  }
  if (error) {
    return (
      <div class="vx-info-note" role="alert" data-testid="chat-info-preview-error">
        <StatusRing state="semantic" tone="alert" decorative />
        {error}
        {canReveal && onReveal && (
          <Button color="secondary" variant="outline" size="xs" testId="chat-info-preview-reveal" onClick={onReveal}>
            Show in folder
          </Button>
        )}
      </div>
    )
  }
  // In diff mode without a patch the code goes on to `content`, so the file itself is shown if
  // there is one. The note about a missing patch appears when both are lacking.
  if (mode === 'diff' && patch) return <PatchLines patch={patch} path={path} />
  if (content) {
    return (
      <pre class="vx-info-text" data-testid="chat-info-file-content">
        <CodeText code={content} language={path} />
      </pre>
    )
  }
  const nothing = mode === 'diff' ? 'No diff patch available for this file.' : 'Preview unavailable.'
  return <p class="vx-info-note">{nothing}</p>
}

/** So many lines are coloured; a longer patch shows at once all the same. */
const MOST_COLOURED_LINES = 600

/**
 * Colouring is all or nothing: a patch of 600 lines is coloured throughout, one of 601 not at all.
 * Each row still gets its kind, so added and removed lines stay marked. A final line break in the
 * patch yields one more, empty row, which is filled with a space. Line numbers are passed as null
 * because they aren't worked out from the hunk headers.
 */
const PatchLines = ({ patch, path }: { patch: string; path: string }) => {
  const lines = patch.split('\n')
  const coloured = lines.length <= MOST_COLOURED_LINES
  return (
    <div class="vx-info-patch vx-diff-lines" data-testid="chat-info-diff-lines">
      {lines.map((text, index) => {
        const kind = lineKind(text)
        return (
          <div key={`dl-${index}`} class="vx-diff-line" data-kind={kind} data-line-kind={kind}>
            <code class="vx-diff-code">
              {text && coloured ? (
                <DiffLineContent line={{ kind, text, oldNum: null, newNum: null }} path={path} />
              ) : (
                text || ' '
              )}
            </code>
          </div>
        )
      })}
    </div>
  )
}

/**
 * The file headers `+++` and `---` have to be told from changed lines, which start with the same
 * signs. So `+New` is `add`, `+++ b/tide.md` is `ctx`, and `@@ -0,0 +1 @@` is `hunk`. Other lines,
 * such as `diff --git`, count as `ctx` too.
 */
function lineKind(line: string): DiffLine['kind'] {
  if (line.startsWith('@@')) return 'hunk'
  if (line.startsWith('+') && !line.startsWith('+++')) return 'add'
  return line.startsWith('-') && !line.startsWith('---') ? 'del' : 'ctx'
}
