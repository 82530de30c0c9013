import { CodeLine } from './code-text.tsx'
import type { DiffLine } from './diff.ts'
import { compactDisplayPath } from './display-path.ts'

/** What views of changes have in common. */

/** The path of a file, shortened, with its folder quieter than its name. */
export const DiffPath = ({ path, longest }: { path: string; longest?: number }) => {
  const shown = compactDisplayPath(path, longest)
  const nameStart = shown.lastIndexOf('/') + 1
  return (
    <span class="vx-diff-path-text" title={path} data-full-path={path} data-display-path={shown}>
      {nameStart > 0 && <span class="vx-diff-path-dir">{shown.slice(0, nameStart)}</span>}
      <span class="vx-diff-path-file">{shown.slice(nameStart)}</span>
    </span>
  )
}

export interface DiffCountsProps {
  readonly status?: string
  readonly additions: number
  readonly deletions: number
}

export const DiffCounts = ({ status, additions, deletions }: DiffCountsProps) => (
  <>
    {status && status !== 'modified' && <span class="vx-diff-status">{status}</span>}
    {additions > 0 && (
      <span class="vx-diff-count" data-kind="add">
        +{additions}
      </span>
    )}
    {deletions > 0 && (
      <span class="vx-diff-count" data-kind="del">
        −{deletions}
      </span>
    )}
  </>
)

/** The text of a line, its code in the colours of the file's language. */
export const DiffLineContent = ({ line: { kind, text }, path }: { line: DiffLine; path: string }) => {
  if (kind === 'hunk' || kind === 'meta') return <>{text}</>
  const hasPrefix = /^[-+ ]/.test(text)
  return (
    <>
      {hasPrefix && <span class="vx-diff-prefix">{text[0]}</span>}
      <CodeLine text={hasPrefix ? text.slice(1) : text} language={path} />
    </>
  )
}

/** The style of what holds these lines: their numbers need room. */
export const numbersStyle = (lines: readonly DiffLine[]) => {
  const highest = lines.reduce((most, { oldNum, newNum }) => Math.max(most, oldNum ?? 0, newNum ?? 0), 0)
  return { '--digits': String(highest).length }
}

/** In place of the lines of a file that was only renamed, or isn't a text. */
export const NoLines = () => <div class="vx-diff-note">No line changes.</div>
