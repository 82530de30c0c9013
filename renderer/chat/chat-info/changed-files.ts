/*
 * Merges the files of a diff with those gathered from the transcript into one list, and sums up
 * the diff for display. Both exported functions pass the diff through `isFile` first, so that
 * folder entries are neither listed nor add to the line sums. Changed files come first and win
 * over an output of the same name.
 */
import type { ChatInfoDiffFile } from '../../app/model/chat-info.ts'
import { pathWithin } from '../../app/model/chat-info-preview.ts'
import { fileNameOf, namesApart } from '../../base/file-names.ts'
import { type ChatInfoOutputItem, fileKindForPath, nameKey } from './output-item.ts'
import type { ChatInfoChanges } from './outputs-section.tsx'

/** All changed files of the working folder, then those that the transcript names besides. */
export function listedFiles(
  changed: readonly ChatInfoDiffFile[],
  outputs: readonly ChatInfoOutputItem[],
  folder: string,
): readonly ChatInfoOutputItem[] {
  // Filtering comes before naming because `names[index]` below relies on both arrays having the
  // same order and length.
  const files = changed.filter(isFile)
  const names = namesApart(files.map(({ path }) => path))
  // Compares by file name, not by path: an output is dropped if a changed file in another folder
  // has the same name key.
  const isChanged = new Set(files.map(({ path }) => nameKey(fileNameOf(path))))
  return [
    ...files.map((file, index) => changedFile(file, names[index]!)),
    ...outputs
      .filter(({ name }) => !isChanged.has(nameKey(name)))
      .map((output) => ({ ...output, path: pathWithin(folder, output.path) })),
  ]
}

/** Folders count as changed too, but nobody knows what has changed in them. */
export function sumOfChanges(changed: readonly ChatInfoDiffFile[]): ChatInfoChanges {
  const files = changed.filter(isFile)
  return {
    additions: files.reduce((sum, { additions }) => sum + additions, 0),
    deletions: files.reduce((sum, { deletions }) => sum + deletions, 0),
    changedFileCount: changed.length,
  }
}

const isFile = ({ path }: ChatInfoDiffFile) => path.trim() !== '' && !path.endsWith('/')

/**
 * The name is handed in because it depends on the other files listed. The id uses the path, which
 * still differs where names are alike.
 */
const changedFile = ({ path, additions, deletions }: ChatInfoDiffFile, name: string): ChatInfoOutputItem => ({
  id: `app-diff-${path}`,
  name,
  kind: fileKindForPath(path),
  source: 'diff',
  path,
  additions,
  deletions,
})
