import type { ChatInfoDiffFile } from '../../app/model/chat-info.ts'
import { withoutReversal } from '../../base/hidden-characters.ts'
import { type ChatInfoOutputItem, fileKindForPath, fileNameOf } from './output-item.ts'
import type { ChatInfoChanges } from './outputs-section.tsx'

/** All changed files of the working folder, then those that the transcript names besides. */
export function listedFiles(
  changed: readonly ChatInfoDiffFile[],
  outputs: readonly ChatInfoOutputItem[],
  folder: string,
): readonly ChatInfoOutputItem[] {
  const files = changed.filter(isFile)
  const isChanged = new Set(files.map(({ path }) => fileNameOf(path).toLowerCase()))
  return [
    ...namedApart(files.map(changedFile)),
    ...outputs
      .filter(({ name }) => !isChanged.has(name.toLowerCase()))
      .map((output) => ({ ...output, path: pathWithin(folder, output.path) })),
  ]
}

/** Files that share a name get as much of their folder in front of it as tells them apart. */
function namedApart(files: readonly ChatInfoOutputItem[]): readonly ChatInfoOutputItem[] {
  const ends = files.map(({ path }) => endsOf(path))
  const uses = Map.groupBy(ends.flat(), (end) => end.toLowerCase())
  return files.map((file, index) => {
    const name = ends[index]!.find((end) => uses.get(end.toLowerCase())?.length === 1)
    return { ...file, name: name ?? ends[index]!.at(-1)! }
  })
}

/** "c.ts", "b/c.ts" and "a/b/c.ts" for "a/b/c.ts". */
function endsOf(path: string): string[] {
  const parts = withoutReversal(path).trim().split('/')
  return parts.map((_, index) => parts.slice(-1 - index).join('/'))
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
