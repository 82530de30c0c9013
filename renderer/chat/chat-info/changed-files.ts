import type { ChatInfoDiffFile } from '../../app/model/chat-info.ts'
import { type ChatInfoOutputItem, fileKindForPath, fileNameOf, uniqueByName } from './output-item.ts'
import type { ChatInfoChanges } from './outputs-section.tsx'

/** The changed files of the working folder, then those that the transcript names besides. */
export function listedFiles(
  changed: readonly ChatInfoDiffFile[],
  outputs: readonly ChatInfoOutputItem[],
  folder: string,
): readonly ChatInfoOutputItem[] {
  return uniqueByName([
    ...changed.filter(isFile).map(changedFile),
    ...outputs.map((output) => ({ ...output, path: pathWithin(folder, output.path) })),
  ])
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

const changedFile = ({ path, additions, deletions }: ChatInfoDiffFile): ChatInfoOutputItem => ({
  id: `app-diff-${path}`,
  name: fileNameOf(path),
  kind: fileKindForPath(path),
  source: 'diff',
  path,
  additions,
  deletions,
})

/** Agents also name files by their whole path; the host wants it seen from the working folder. */
function pathWithin(folder: string, path: string): string {
  const isWithin = folder !== '' && path.startsWith(folder) && /^[/\\]/.test(path.slice(folder.length))
  return isWithin ? path.slice(folder.length + 1) : path
}
