import type { DiffReviewComment } from '../../session/diff-comments.ts'

/** A comment that is being written, on lines of one side of a file. */
export interface DiffCommentDraft extends Pick<DiffReviewComment, 'path' | 'startLine' | 'endLine' | 'side'> {
  /** The text of the lines. */
  readonly codeSnippet: string
  readonly text: string
}

export interface ClickedLine {
  readonly path: string
  readonly lineNum: number
  readonly side: 'old' | 'new'
  readonly shift: boolean
  readonly snippet: string
}

/** With Shift the draft grows to the clicked line; otherwise a new one begins there. */
export function draftOn(
  { path, lineNum, side, shift, snippet }: ClickedLine,
  draft: DiffCommentDraft | null,
): DiffCommentDraft {
  if (!shift || draft?.path !== path || draft.side !== side) {
    return { path, side, startLine: lineNum, endLine: lineNum, codeSnippet: snippet, text: '' }
  }
  return {
    ...draft,
    startLine: Math.min(draft.startLine, lineNum),
    endLine: Math.max(draft.endLine, lineNum),
    codeSnippet: draft.codeSnippet.includes(snippet) ? draft.codeSnippet : `${draft.codeSnippet}\n${snippet}`,
  }
}

/** Null for a draft without a word. */
export function commentOf(draft: DiffCommentDraft, id: string): DiffReviewComment | null {
  const { path, startLine, endLine, side } = draft
  const [comment, codeSnippet] = [draft.text.trim(), draft.codeSnippet.trim()]
  return comment ? { id, path, startLine, endLine, side, comment, ...(codeSnippet && { codeSnippet }) } : null
}

export const rangeLabel = ({ startLine, endLine }: Pick<DiffReviewComment, 'startLine' | 'endLine'>) =>
  startLine === endLine ? `L${startLine}` : `L${startLine}-L${endLine}`
