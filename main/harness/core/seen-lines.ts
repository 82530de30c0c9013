import { readFile, stat } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { encodingOf } from '#platform/engine/index.ts'

/**
 * Whoever writes a file back has to have seen all of it. Of lines that no `read` has shown as a whole the ends are
 * remembered: an edit at a line's beginning shows no more of its end.
 */
export type UnseenEnds = readonly string[]

/** In bytes. */
const largestText = 10 * 1024 * 1024
const lengthOfEnd = 60

/** Without a pattern to split by, megabytes take a quarter of the time. */
export const linesOf = (text: string): readonly string[] => text.replaceAll('\r\n', '\n').split('\n')

/** The lines of a text file, however it is written; undefined for other files and for large ones. */
export async function readLines(file: string): Promise<readonly string[] | undefined> {
  try {
    const stats = await stat(file)
    if (!stats.isFile() || stats.size > largestText) return
    const bytes = await readFile(file)
    const lines = linesOf(new TextDecoder(encodingOf(bytes)).decode(bytes))
    // Whoever compares many lines needs a turn for that, too.
    await nextTurn()
    return lines
  } catch {
    return // gone meanwhile
  }
}

/** The lines in a result of `read`, by their numbers. */
export const shownLines = (result: string): ReadonlyMap<number, string> =>
  new Map(
    result.split('\n').flatMap((line) => {
      const [start, number] = /^(\d+)\| /.exec(line) ?? []
      return start ? [[Number(number), line.slice(start.length)] as const] : []
    }),
  )

/** What is still unseen of a file with these lines. `before`: what was until now, if anything was read of it. */
export function unseenEnds(
  lines: readonly string[],
  shown: ReadonlyMap<number, string>,
  before: UnseenEnds = lines.map(endOf),
): UnseenEnds {
  // A line that was cut isn't the same.
  const whole = [...shown].filter(([number, line]) => lines[number - 1] === line)
  const seen = new Set(whole.map(([, line]) => endOf(line)))
  return before.filter((end) => !seen.has(end))
}

/** The number of the first line that nobody has seen and that a new text of the file lacks; 0 for none. */
export function firstLostLine(lines: readonly string[], unseen: UnseenEnds, written: string): number {
  const kept = new Set(['', ...linesOf(written).map(endOf)])
  const lost = new Set(unseen.filter((end) => !kept.has(end)))
  return lines.findIndex((line) => lost.has(endOf(line))) + 1
}

const endOf = (line: string) => line.trimEnd().slice(-lengthOfEnd)
