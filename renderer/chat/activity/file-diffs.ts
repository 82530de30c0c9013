import { parseUnifiedDiff } from '../../ui/code/diff.ts'

/** The changes of one file. */
export interface FileDiff {
  /** Empty when the diff doesn't name it. */
  readonly path: string
  readonly status: 'added' | 'deleted' | 'modified'
  readonly additions: number
  readonly deletions: number
  readonly patch: string
}

/** Takes a diff apart, file by file. A file may hold other line ends, behind which nothing of it may get lost. */
export const readFileDiffs = (diff: string): readonly FileDiff[] =>
  diff.split(/(?<=\n)(?=diff --git )/).map(readFileDiff)

function readFileDiff(patch: string): FileDiff {
  const header = patch.split(/^@@/m, 1)[0] ?? ''
  const nameAfter = (mark: string) =>
    header
      .split('\n')
      .find((line) => line.startsWith(`${mark} `))
      ?.slice(mark.length + 1)
  const [old, now] = [nameAfter('---'), nameAfter('+++')]
  const name = now === '/dev/null' ? old : now
  const lines = parseUnifiedDiff(patch)
  // A long diff ends with what it leaves out.
  const [, added = 0, removed = 0] = /^\\ \d+ more lines: \+(\d+) −(\d+)$/m.exec(patch) ?? []
  const count = (wanted: string) => lines.filter(({ kind }) => kind === wanted).length
  return {
    path: name?.replace(/^[ab]\//, '') ?? '',
    status: old === '/dev/null' ? 'added' : now === '/dev/null' ? 'deleted' : 'modified',
    additions: count('add') + Number(added),
    deletions: count('del') + Number(removed),
    patch,
  }
}
