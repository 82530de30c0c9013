import { perItem } from '#platform/page/index.ts'
import type { DiffFile } from '../../session/workspace.ts'
import { type DiffLine, pairSplitRows, parseUnifiedDiff, type SplitDiffRow } from '../../ui/code/diff.ts'

/** The lines of a file's patch, read once. */
export const linesOf = perItem(({ patch }: DiffFile): readonly DiffLine[] => parseUnifiedDiff(patch))
export const splitRowsOf = perItem(({ patch }: DiffFile): readonly SplitDiffRow[] => pairSplitRows(patch))

export interface FindMatch {
  readonly path: string
  /** Among the lines of its file. */
  readonly index: number
}

/** The lines that contain a text, in whatever case. */
export function diffFindMatches(files: readonly DiffFile[], query: string): readonly FindMatch[] {
  const wanted = searchedText(query)
  if (!wanted) return []
  return files.flatMap((file) =>
    linesOf(file).flatMap(({ text }, index) => (containsText(text, wanted) ? [{ path: file.path, index }] : [])),
  )
}

export const searchedText = (query: string) => query.trim().toLowerCase()
export const containsText = (line: string, wanted: string) => wanted !== '' && line.toLowerCase().includes(wanted)
