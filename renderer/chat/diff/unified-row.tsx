import type { DiffLine } from '../../ui/code/diff.ts'
import { DiffLineContent } from '../../ui/code/diff-parts.tsx'
import { presentAttr } from '../../ui/headless/parts.ts'
import { commentOnClick, isDraftedOn, LineComments, type LineCommentsProps } from './line-comments.tsx'
import { containsText } from './patch-lines.ts'

export interface UnifiedRowProps extends LineCommentsProps {
  readonly line: DiffLine
  readonly wanted: string
  /** The search has led to it. */
  readonly active: boolean
}

/** A line of a patch, below the one before it. */
export const UnifiedRow = ({ line, wanted, active, ...shared }: UnifiedRowProps) => {
  const { path, draft, onMessage: send } = shared
  const { kind, oldNum, newNum, text } = line
  const number = newNum ?? oldNum
  const side = kind === 'del' ? 'old' : 'new'
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a button for each of thousands of lines would be in the way */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div
        class="vx-diff-line vx-diff-line-interactive"
        data-kind={kind}
        data-selected={presentAttr(isDraftedOn(draft, side, number))}
        data-match={presentAttr(containsText(text, wanted))}
        data-active-match={presentAttr(active)}
        data-line-num={number ?? undefined}
        data-testid={number === null ? undefined : 'diff-line-selectable'}
        onClick={number === null ? undefined : commentOnClick({ path, lineNum: number, side, snippet: text }, send)}
      >
        <span class="vx-diff-ln">{oldNum}</span>
        <span class="vx-diff-ln">{newNum}</span>
        <code class="vx-diff-code">
          <DiffLineContent line={line} path={path} />
        </code>
      </div>
      {number !== null && <LineComments numbers={{ old: null, new: null, [side]: number }} {...shared} />}
    </>
  )
}
