import { statSync } from 'node:fs'
import { TextDiff } from 'effect'
import { readText } from './text-file.ts'

/** A file before and after a change. A text is null where there is no file, and undefined when it can't be read. */
export interface ChangedFile {
  /** As the model named it. */
  readonly path: string
  readonly movedFrom?: string
  readonly before: string | null | undefined
  readonly after: string | null
}

/** Characters. It is stored with the call, and goes to the page whole. */
const longestDiff = 30_000

/** To compare a longer text would hold everything else up. */
const longestText = 500_000
/** In bytes. */
const largestFile = 10 * 1024 * 1024

/** Beyond so many changes the diff still holds, but may tell them by more lines than it takes. */
const mostEdits = 200

/** What a call has changed, for people: the unified diffs of its files. None when there is nothing to see. */
export function diffOf(files: readonly ChangedFile[]): string | undefined {
  const room = Math.floor(longestDiff / files.length)
  return files.map((file) => fileDiff(file, room)).join('') || undefined
}

/** What a file holds before a change, if that can be read. */
export function peekText(path: string): ChangedFile['before'] {
  try {
    const stats = statSync(path, { throwIfNoEntry: false })
    if (!stats) return null
    return stats.isFile() && stats.size <= largestFile ? readText(path) : undefined
  } catch {
    return undefined
  }
}

function fileDiff({ path, movedFrom = path, before, after }: ChangedFile, room: number): string {
  const texts = [before ?? '', after ?? ''] as const
  const isShown = before !== undefined && texts.every(({ length }) => length <= longestText)
  if (!isShown || (before === after && movedFrom === path)) return ''
  const [a, b] = [`a/${movedFrom.replace(/^\/+/, '')}`, `b/${path.replace(/^\/+/, '')}`]
  const header = [
    `diff --git ${a} ${b}`,
    before === null && 'new file mode 100644',
    after === null && 'deleted file mode 100644',
    `--- ${before === null ? '/dev/null' : a}`,
    `+++ ${after === null ? '/dev/null' : b}`,
  ]
    .filter(Boolean)
    .join('\n')
  const changes = TextDiff.unified(TextDiff.lines(...texts, { maxEdits: mostEdits }))
  return `${header}\n${cut(changes, room - header.length)}`
}

/** The lines that there is room for. What is missing is counted in a line of its own. */
function cut(lines: string, room: number): string {
  if (lines.length <= room) return lines
  const end = lines.lastIndexOf('\n', room) + 1
  const missing = lines.slice(end).split('\n').slice(0, -1)
  const count = (sign: string) => missing.filter((line) => line.startsWith(sign)).length
  return `${lines.slice(0, end)}\\ ${missing.length} more lines: +${count('+')} −${count('-')}\n`
}
