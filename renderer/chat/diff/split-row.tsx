/*
 * Draws one row of the side-by-side view, with the old line on the left and the new one on the
 * right. Each half can be clicked to comment on its own side, and the comments of both sides
 * follow below the row at full width. The props for comments are passed on unchanged to the cells
 * and to that list.
 */
import type { DiffLine, SplitDiffRow } from '../../ui/code/diff.ts'
import { DiffLineContent } from '../../ui/code/diff-parts.tsx'
import { presentAttr } from '../../ui/headless/parts.ts'
import { commentOnClick, isDraftedOn, LineComments, type LineCommentsProps } from './line-comments.tsx'
import { containsText } from './patch-lines.ts'

export interface SplitRowProps extends LineCommentsProps {
  readonly row: SplitDiffRow
  /**
   * Expected trimmed and in lower case, since containsText lowers just the line.
   */
  readonly wanted: string
}

/** What a line was, beside what it is now. */
export const SplitRow = ({ row, wanted, ...shared }: SplitRowProps) => {
  // Rows that aren't pairs have one text for both sides and take neither clicks nor comments.
  if (row.kind !== 'pair') {
    return (
      <div class="vx-diff-line vx-diff-split-full" data-kind={row.kind}>
        <code class="vx-diff-code">{row.text}</code>
      </div>
    )
  }
  // A side without a line gets null, so no comment or draft can match it.
  const numbers = { old: row.left?.oldNum ?? null, new: row.right?.newNum ?? null }
  return (
    <>
      <div class="vx-diff-split-row">
        <Cell side="old" line={row.left} number={numbers.old} wanted={wanted} {...shared} />
        <Cell side="new" line={row.right} number={numbers.new} wanted={wanted} {...shared} />
      </div>
      <LineComments numbers={numbers} {...shared} />
    </>
  )
}

interface CellProps extends LineCommentsProps {
  readonly side: 'old' | 'new'
  readonly line: DiffLine | null
  readonly number: number | null
  readonly wanted: string
}

/**
 * A cell without a line stays as an empty half to keep the columns level, and has no click
 * handler.
 */
const Cell = ({ side, line, number, wanted, path, draft, onMessage: send }: CellProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: a button for each of thousands of lines would be in the way
  // biome-ignore lint/a11y/useKeyWithClickEvents: the same
  <div
    class="vx-diff-split-cell"
    data-kind={line?.kind ?? 'empty'}
    data-match={presentAttr(line !== null && containsText(line.text, wanted))}
    data-selected={presentAttr(isDraftedOn(draft, side, number))}
    onClick={
      line && number !== null ? commentOnClick({ path, lineNum: number, side, snippet: line.text }, send) : undefined
    }
  >
    <span class="vx-diff-ln">{number}</span>
    <code class="vx-diff-code">{line && <DiffLineContent line={line} path={path} />}</code>
  </div>
)
