/** Which lines a hunk of a unified diff covers, before and after the change. */
export interface HunkRange {
  oldStart: number
  oldCount: number
  newStart: number
  newCount: number
}

/** Reads `@@ -10,2 +12,3 @@`; a count that isn't written is 1. Null when the line is no hunk header. */
export function parseHunkHeader(line: string): HunkRange | null {
  const found = /^@@\s+-(\d+)(?:,(\d+))?\s+\+(\d+)(?:,(\d+))?\s+@@/.exec(line)
  if (!found) return null
  const [, oldStart, oldCount = '1', newStart, newCount = '1'] = found
  return {
    oldStart: Number(oldStart),
    oldCount: Number(oldCount),
    newStart: Number(newStart),
    newCount: Number(newCount),
  }
}
