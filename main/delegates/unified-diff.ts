/** Unchanged lines that are shown before and after the changed ones. */
const CONTEXT = 3

/**
 * Shows a change of one file as a unified diff with a single hunk, from the first changed line to the last. It does not
 * look for the smallest change. Without an old text the file is new. Empty when nothing has changed; cut after `maxLines`.
 */
export function buildUnifiedDiff(path: string, oldText: string | null, newText: string, maxLines = 400): string {
  if (oldText === newText) return ''
  const oldLines = oldText === null ? [] : linesOf(oldText)
  const newLines = linesOf(newText)
  const shorter = Math.min(oldLines.length, newLines.length)
  const before = countWhile(shorter, (index) => oldLines[index] === newLines[index])
  const after = countWhile(shorter - before, (index) => oldLines.at(-1 - index) === newLines.at(-1 - index))

  const start = Math.max(0, before - CONTEXT)
  const trailing = Math.min(after, CONTEXT)
  const oldChanged = oldLines.slice(before, oldLines.length - after)
  const newChanged = newLines.slice(before, newLines.length - after)
  const leading = newLines.slice(start, before)
  const count = (changed: readonly string[]) => leading.length + changed.length + trailing

  const name = path.replace(/^\/+/, '') || 'file'
  const oldRange = oldText === null ? '0,0' : `${start + 1},${count(oldChanged)}`
  return [
    `--- ${oldText === null ? '/dev/null' : `a/${name}`}`,
    `+++ b/${name}`,
    `@@ -${oldRange} +${start + 1},${count(newChanged)} @@`,
    ...leading.map((line) => ` ${line}`),
    ...oldChanged.map((line) => `-${line}`),
    ...newChanged.map((line) => `+${line}`),
    ...newLines
      .slice(newLines.length - after)
      .slice(0, trailing)
      .map((line) => ` ${line}`),
  ]
    .slice(0, maxLines)
    .join('\n')
}

const linesOf = (text: string) => text.split(/\r?\n/)

function countWhile(most: number, holds: (index: number) => boolean): number {
  let count = 0
  while (count < most && holds(count)) count++
  return count
}
