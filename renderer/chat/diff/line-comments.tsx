/*
 * Puts comments under the lines of a diff and starts new ones from clicks. A click becomes a
 * message with the line's number, side and text; the panel turns it into a draft, which comes back
 * through the props and is drawn as a box below its last line. Saved comments are placed by the
 * same rule. Nothing is stored here, not even the text being typed.
 */
import type { RefObject } from 'preact'
import type { DiffReviewComment } from '../../session/diff-comments.ts'
import { Textarea } from '../../ui/controls/textarea.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type ClickedLine, type DiffCommentDraft, rangeLabel } from './review.ts'
import { Msg, type Send } from './shape.ts'

export interface LineCommentsProps {
  readonly path: string
  /**
   * May hold comments on other files as well; they are sorted out by path when a line is drawn.
   */
  readonly comments: readonly DiffReviewComment[]
  readonly draft: DiffCommentDraft | null
  readonly commentRef: RefObject<HTMLTextAreaElement>
  readonly onMessage: Send
}

/** A line by its number on each side; null where it isn't, or where it can't be commented on. */
export type LineNumbers = Readonly<Record<'old' | 'new', number | null>>

/** The comments that end at a line, and the one that is being written there. */
export const LineComments = ({ numbers, ...props }: LineCommentsProps & { numbers: LineNumbers }) => {
  const { path, comments, draft, commentRef, onMessage: send } = props
  const endsHere = (on: Pick<DiffReviewComment, 'path' | 'side' | 'endLine'>, side: 'old' | 'new') =>
    on.path === path && on.side === side && on.endLine === numbers[side]
  // Where a row has a number on both sides, comments on the old side come before those on the new.
  const saved = (['old', 'new'] as const).flatMap((side) => comments.filter((comment) => endsHere(comment, side)))
  return (
    <>
      {saved.map((comment) => (
        <SavedComment key={comment.id} comment={comment} send={send} />
      ))}
      {draft && endsHere(draft, draft.side) && <DraftBox draft={draft} fieldRef={commentRef} send={send} />}
    </>
  )
}

/** A click begins a comment on the line, but not the one that ends a selection: that text is to be copied. */
export const commentOnClick =
  (line: Omit<ClickedLine, 'shift'>, send: Send) =>
  ({ shiftKey: shift }: MouseEvent): void => {
    // Shift is let through first, because a Shift click itself makes the browser select text, and
    // the range could then never grow. Otherwise just a selection that really spans something
    // stops the click; a missing one doesn't.
    if (shift || getSelection()?.isCollapsed !== false) send(Msg.ClickedDiffLine({ ...line, shift }))
  }

/**
 * Doesn't compare paths, so the draft passed in must belong to the file being drawn; the panel
 * gives the other files null. Both ends count: a draft on 10 to 12 marks 10, 11 and 12.
 */
export const isDraftedOn = (draft: DiffCommentDraft | null, side: 'old' | 'new', line: number | null) =>
  draft?.side === side && line !== null && line >= draft.startLine && line <= draft.endLine

/**
 * Removing takes the comment out of the panel's list by its id; no event tells the parent.
 */
const SavedComment = ({ comment, send }: { comment: DiffReviewComment; send: Send }) => (
  <div class="vx-diff-comment-saved" data-testid="diff-comment-annotation">
    <Icon name="message-square" size={14} />
    <span>{rangeLabel(comment)}</span>
    <span class="vx-diff-comment-text" title={comment.comment}>
      {comment.comment}
    </span>
    <Button
      color="secondary"
      variant="ghost"
      size="3xs"
      uniform
      testId="diff-comment-remove"
      attrs={{ 'aria-label': 'Remove inline comment' }}
      onClick={() => send(Msg.RemovedSavedComment({ id: comment.id }))}
    >
      <Icon name="x" />
    </Button>
  </div>
)

interface DraftBoxProps {
  readonly draft: DiffCommentDraft
  readonly fieldRef: RefObject<HTMLTextAreaElement>
  readonly send: Send
}

/**
 * The text comes from the draft in the model and each input is sent back there. The Add button is
 * disabled for text of nothing but spaces, the same rule by which commentOf refuses a draft.
 */
const DraftBox = ({ draft, fieldRef, send }: DraftBoxProps) => (
  <div class="vx-diff-comment-box" data-testid="diff-comment-draft">
    <span>
      {draft.path}:{rangeLabel(draft)}
    </span>
    <Textarea
      className="vx-diff-comment-input"
      ref={fieldRef}
      rows={2}
      value={draft.text}
      placeholder="Comment"
      ariaLabel="Inline diff review comment"
      testId="diff-comment-input"
      onInput={(value) => send(Msg.UpdatedDraftText({ value }))}
      onKeyDown={({ key, ctrl, meta, composing }) => {
        // The result tells whether the key was acted on. Keys pressed during composition and a
        // plain Enter give false, so Enter alone doesn't submit.
        if (composing) return false
        if (key === 'Escape') send(Msg.CancelledDraft())
        else if (key === 'Enter' && (ctrl || meta)) send(Msg.SubmittedDraft())
        else return false
        return true
      }}
    />
    <div class="vx-diff-comment-actions">
      <Button
        color="secondary"
        variant="ghost"
        size="xs"
        testId="diff-comment-cancel"
        onClick={() => send(Msg.CancelledDraft())}
      >
        Cancel
      </Button>
      <Button
        size="xs"
        disabled={!draft.text.trim()}
        testId="diff-comment-submit"
        onClick={() => send(Msg.SubmittedDraft())}
      >
        Add
      </Button>
    </div>
  </div>
)
