/*
 * Renders one changed file as a card with a header and, unless it is collapsed, a body in one or
 * two columns. The card holds no state: clicks on the path and on the open button go out as
 * messages, and the new look comes back through the props. The bodies get the same props as the
 * card and pass most of them on to their rows.
 */
import type { RefObject } from 'preact'
import { memo } from '#platform/page/index.ts'
import type { DiffReviewComment } from '../../session/diff-comments.ts'
import type { DiffFile } from '../../session/workspace.ts'
import { DiffCounts, DiffPath, NoLines, numbersStyle } from '../../ui/code/diff-parts.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { linesOf, splitRowsOf } from './patch-lines.ts'
import type { DiffCommentDraft } from './review.ts'
import { Msg, type Send } from './shape.ts'
import { SplitRow } from './split-row.tsx'
import { UnifiedRow } from './unified-row.tsx'

export interface DiffFileCardProps {
  readonly file: DiffFile
  /**
   * Chooses between `SplitBody` and `UnifiedBody`.
   */
  readonly split: boolean
  /**
   * The body is then not rendered at all, and only the header remains.
   */
  readonly collapsed: boolean
  /** What is searched for, in small letters. */
  readonly wanted: string
  /** The line that the search has led to, when it is one of this file. */
  readonly activeMatch: number | null
  /** The comment that is being written, when it is on this file. */
  readonly draft: DiffCommentDraft | null
  /** Those of all files. */
  readonly comments: readonly DiffReviewComment[]
  /**
   * Handed down through the body to every row.
   */
  readonly commentRef: RefObject<HTMLTextAreaElement>
  readonly onMessage: Send
}

/** The changes of one file. */
export const DiffFileCard = memo((props: DiffFileCardProps) => {
  // The whole `props` are kept as well, because the bodies take them unchanged.
  const { file, split, collapsed, onMessage: send } = props
  const { path, status, additions, deletions, patch } = file
  return (
    <div class="vx-diff" data-testid="diff-file-card" data-file-path={path}>
      <div class="vx-diff-header">
        <button
          type="button"
          class="vx-diff-path vx-diff-path-btn"
          aria-expanded={!collapsed}
          title={path}
          onClick={() => send(Msg.ToggledFileCollapse({ path }))}
        >
          <Icon name={collapsed ? 'chevron-right' : 'chevron-down'} size={14} />
          <DiffPath path={path} />
        </button>
        <span class="vx-diff-stats">
          <DiffCounts status={status} additions={additions} deletions={deletions} />
          <Button
            className="vx-diff-ctrl-icon-btn"
            color="secondary"
            variant="ghost"
            size="2xs"
            uniform
            testId="diff-open-file-btn"
            attrs={{ 'aria-label': `Open ${path}` }}
            onClick={() => send(Msg.ClickedOpenFile({ path }))}
          >
            <Icon name="file-code" />
          </Button>
          <CopyButton copyValue={patch} size="2xs" uniform ariaLabel={`Copy diff for ${path}`} />
        </span>
      </div>
      {!collapsed && (split ? <SplitBody {...props} /> : <UnifiedBody {...props} />)}
    </div>
  )
})

/**
 * Takes out `activeMatch` and gives each row a plain yes or no instead. Each row also gets the
 * path beside the comments, which are those of all files.
 */
const UnifiedBody = ({ file, activeMatch, ...shared }: DiffFileCardProps) => {
  // `activeMatch` is compared with the index in this list, so it must count lines in the order of
  // `linesOf`. With 2, the third line is active; with null, none is.
  const lines = linesOf(file)
  return (
    <div class="vx-diff-body vx-diff-lines" style={numbersStyle(lines)}>
      {lines.length === 0 && <NoLines />}
      {lines.map((line, index) => (
        <UnifiedRow key={index} path={file.path} line={line} active={index === activeMatch} {...shared} />
      ))}
    </div>
  )
}

/**
 * Here `activeMatch` stays among the shared props and reaches the row as a number, as the index of
 * a row isn't compared with it.
 */
const SplitBody = ({ file, ...shared }: DiffFileCardProps) => {
  // The rows are for drawing only. The style for the line numbers is still worked out from
  // `linesOf`, as in the other body, and not from the rows.
  const rows = splitRowsOf(file)
  return (
    <div class="vx-diff-body vx-diff-split-body" style={numbersStyle(linesOf(file))} data-testid="diff-split-view">
      {rows.length === 0 && <NoLines />}
      {rows.map((row, index) => (
        <SplitRow key={index} path={file.path} row={row} {...shared} />
      ))}
    </div>
  )
}
