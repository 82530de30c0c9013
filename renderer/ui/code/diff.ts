import { parseHunkHeader } from '#shared/text/hunk-header.ts'

/** A line of a patch, as it stands there, with its numbers before and after the change. */
export interface DiffLine {
  readonly kind: 'hunk' | 'meta' | 'add' | 'del' | 'ctx'
  readonly oldNum: number | null
  readonly newNum: number | null
  readonly text: string
}

/** What a unified diff says, without the headers of its files. */
export function parseUnifiedDiff(patch: string): readonly DiffLine[] {
  const lines: DiffLine[] = []
  let [oldNum, newNum] = [0, 0]
  let isInHunk = false
  for (const text of patch.split('\n')) {
    const add = (kind: DiffLine['kind'], numbers: Partial<DiffLine> = {}) =>
      lines.push({ kind, oldNum: null, newNum: null, text, ...numbers })

    if (text.startsWith('diff --git ')) isInHunk = false
    else if (text.startsWith('@@')) {
      const range = parseHunkHeader(text)
      if (range) [oldNum, newNum] = [range.oldStart, range.newStart]
      isInHunk = true
      add('hunk')
    } else if (text === '' || (!isInHunk && fileHeader.test(text))) continue
    else if (text.startsWith('\\ ')) add('meta')
    else {
      isInHunk = true
      if (text.startsWith('+')) add('add', { newNum: newNum++ })
      else if (text.startsWith('-')) add('del', { oldNum: oldNum++ })
      else add('ctx', { oldNum: oldNum++, newNum: newNum++ })
    }
  }
  return lines
}

const fileHeader =
  /^(?:index |---(?: |$)|\+\+\+(?: |$)|(?:new file|deleted file|old|new) mode |(?:dis)?similarity index |(?:rename|copy) (?:from|to) )/

/** A row of the view that shows both sides beside each other. */
export type SplitDiffRow =
  | { readonly kind: 'hunk' | 'meta'; readonly text: string; readonly left: null; readonly right: null }
  | { readonly kind: 'pair'; readonly left: DiffLine | null; readonly right: DiffLine | null }

/** The lines of a patch in pairs: what was deleted beside what was added in its place. */
export function pairSplitRows(patch: string): readonly SplitDiffRow[] {
  const lines = parseUnifiedDiff(patch)
  const rows: SplitDiffRow[] = []
  let at = 0
  const takeRun = (kind: DiffLine['kind']) => {
    const start = at
    while (lines[at]?.kind === kind) at++
    return lines.slice(start, at)
  }
  while (at < lines.length) {
    const line = lines[at]!
    if (line.kind === 'hunk' || line.kind === 'meta') {
      rows.push({ kind: line.kind, text: line.text, left: null, right: null })
      at++
    } else if (line.kind === 'ctx') {
      rows.push({ kind: 'pair', left: line, right: line })
      at++
    } else {
      const [deleted, added] = [takeRun('del'), takeRun('add')]
      for (let index = 0; index < Math.max(deleted.length, added.length); index++) {
        rows.push({ kind: 'pair', left: deleted[index] ?? null, right: added[index] ?? null })
      }
    }
  }
  return rows
}
