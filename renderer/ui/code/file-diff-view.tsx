/*
 * Draws a file's patch as a header with its path, counts and copy button, above numbered and
 * coloured lines. The patch is parsed into lines, and computeVirtualRows picks those to draw: up
 * to 600 all of them, beyond that a window. The view keeps no scroll position itself; its owner
 * passes `scrollTop` and learns the new one from `onScrolled`.
 */
import { derive, memo } from '#platform/page/index.ts'
import { Icon } from '../icons/icon.tsx'
import { CopyButton } from '../primitives/copy-button.tsx'
import { type DiffLine, parseUnifiedDiff } from './diff.ts'
import { DiffCounts, type DiffCountsProps, DiffLineContent, DiffPath, NoLines, numbersStyle } from './diff-parts.tsx'
import { computeVirtualRows } from './row-window.ts'

export interface FileDiffViewProps extends DiffCountsProps {
  readonly path: string
  /** The unified diff of this file. */
  readonly patch: string
  readonly keyPrefix?: string
  readonly testId?: string
  /** Where the lines are scrolled to. Without it a very long diff ends after its first lines, and says so. */
  readonly scrollTop?: number
  /**
   * In pixels. It decides how many rows count as in sight, and limits the height of the body when
   * `scrollTop` is given.
   */
  readonly viewportHeight?: number
  readonly onScrolled?: (scrollTop: number) => void
}

/** The changes of one file. */
export const FileDiffView = memo((props: FileDiffViewProps) => {
  const { path, patch, scrollTop, viewportHeight = 800, onScrolled } = props
  // numbersStyle gets all of these, not just the drawn ones, so the digits it makes room for don't
  // change while scrolling.
  const lines = linesOf(patch)
  // Rows count as 20px high. Of 1000 lines at `scrollTop` 2000 and height 800, those at index 76
  // to 163 are drawn, with 1520px above and 16720px below; without `scrollTop` it is the first 64.
  const shown = computeVirtualRows(lines, { scrollTop: scrollTop ?? 0, viewportHeight })
  // Zero is a position too, so the test is for undefined: a list at its top still gets its
  // spacers.
  const scrolls = scrollTop !== undefined
  return (
    <div class="vx-diff" data-testid={props.testId}>
      <div class="vx-diff-header">
        <span class="vx-diff-path">
          <Icon name="file-text" size={14} />
          <DiffPath path={path} />
        </span>
        <span class="vx-diff-stats">
          <DiffCounts status={props.status} additions={props.additions} deletions={props.deletions} />
          <CopyButton
            key={props.keyPrefix ? `${props.keyPrefix}-copy` : `diff-copy-${path}`}
            copyValue={patch}
            size="2xs"
            uniform
            ariaLabel={`Copy diff for ${path}`}
          />
        </span>
      </div>
      <div
        class="vx-diff-body vx-diff-lines"
        style={{ ...numbersStyle(lines), ...(scrolls && { maxHeight: `${viewportHeight}px` }) }}
        onScroll={onScrolled && ((event) => onScrolled(event.currentTarget.scrollTop))}
      >
        {lines.length === 0 && <NoLines />}
        {shown.isPartial && !scrolls && (
          <div class="vx-diff-note" data-testid="diff-virtualized-banner">
            Virtualized large diff: showing lines {shown.start + 1}–{shown.end} of {lines.length}
          </div>
        )}
        {scrolls && <div style={{ height: `${shown.spaceAbove}px` }} />}
        {shown.rows.map((line, index) => (
          <DiffRow key={`${shown.start + index}-${line.kind}`} line={line} path={path} />
        ))}
        {scrolls && <div style={{ height: `${shown.spaceBelow}px` }} />}
      </div>
    </div>
  )
})

const linesOf = derive(parseUnifiedDiff)

const DiffRow = memo(({ line, path }: { line: DiffLine; path: string }) => (
  <div class="vx-diff-line" data-kind={line.kind}>
    <span class="vx-diff-ln">{line.oldNum}</span>
    <span class="vx-diff-ln">{line.newNum}</span>
    <code class="vx-diff-code">
      <DiffLineContent line={line} path={path} />
    </code>
  </div>
))
