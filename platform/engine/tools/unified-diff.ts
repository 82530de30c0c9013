import * as TextDiff from 'effect/TextDiff'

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

/** To compare larger texts takes more than a second. */
const longestText = 4_000_000
const mostLines = 150_000

/** Beyond so many changes the diff still holds, but may tell them by more lines than it takes. */
const mostEdits = 200

/** Characters. Of a longer line only the place that differs is shown, with so much before it that one needn't scroll. */
const longestLine = 2000
const shownBefore = 30
const shownAfter = 100

/** The unified diffs of all these files, for people. None when there is nothing to see. */
export function unifiedDiff(files: readonly ChangedFile[]): string | undefined {
  const room = Math.floor(longestDiff / files.length)
  return files.map((file) => fileDiff(file, room)).join('') || undefined
}

function fileDiff({ path, movedFrom = path, before, after }: ChangedFile, room: number): string {
  const texts = [before ?? '', after ?? ''] as const
  const isShown = before !== undefined && texts.every(isComparable)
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
  const changes = TextDiff.unified(withShortLines(TextDiff.lines(...texts, { maxEdits: mostEdits })))
  return `${header}\n${cut(changes, room - header.length)}`
}

function isComparable(text: string): boolean {
  if (text.length > longestText) return false
  let lines = 1
  for (let end = text.indexOf('\n'); end >= 0 && lines <= mostLines; end = text.indexOf('\n', end + 1)) lines++
  return lines <= mostLines
}

type Edits = ReturnType<typeof TextDiff.lines>

/** A changed line is compared with the one in whose place it stands. */
const withShortLines = (edits: Edits): Edits =>
  edits.map((edit, at) => {
    const { _tag: kind, items } = edit
    if (kind === 'Equal') return { ...edit, items: items.map((line) => shownPart(line, 0, 0)) }
    const other = kind === 'Delete' ? edits[at + 1] : edits[at - 1]
    const others = other && other._tag !== 'Equal' ? other.items : []
    return { ...edit, items: items.map((line, index) => changedPart(line, others[index] ?? '')) }
  })

function changedPart(line: string, other: string): string {
  if (line.length <= longestLine) return line
  const [text, otherText] = [withoutEnd(line), withoutEnd(other)]
  const shorter = Math.min(text.length, otherText.length)
  let start = 0
  while (start < shorter && text[start] === otherText[start]) start++
  let same = 0
  while (same < shorter - start && text.at(-1 - same) === otherText.at(-1 - same)) same++
  return shownPart(line, start, text.length - same)
}

/** Of a long line, what stands between two places, with a little around it. Of much, the two ends. */
function shownPart(line: string, start: number, end: number): string {
  if (line.length <= longestLine) return line
  const text = withoutEnd(line)
  const [from, to] = [Math.max(0, start - shownBefore), Math.min(text.length, end + shownAfter)]
  const half = longestLine / 2
  const shown =
    to - from > longestLine ? `${text.slice(from, from + half)} … ${text.slice(to - half, to)}` : text.slice(from, to)
  const lineEnd = line.slice(text.length)
  return `${from > 0 ? '…' : ''}${shown}${to < text.length ? '…' : ''}${lineEnd}`.toWellFormed()
}

const withoutEnd = (line: string) => line.replace(/\n$/, '')

/** The lines that there is room for. What is missing is counted in a line of its own. */
function cut(lines: string, room: number): string {
  if (lines.length <= room) return lines
  const end = lines.lastIndexOf('\n', room) + 1
  const missing = lines.slice(end).split('\n').slice(0, -1)
  const count = (sign: string) => missing.filter((line) => line.startsWith(sign)).length
  return `${lines.slice(0, end)}\\ ${missing.length} more lines: +${count('+')} −${count('-')}\n`
}
