import { readFile, stat } from 'node:fs/promises'
import { decodeToRead } from '#platform/engine/index.ts'
import { makeGiveWay } from '../../base/give-way.ts'

/**
 * Whoever writes a file back has to have seen all of it. Which lines are missing is found only then: a long file has
 * millions. They are known by their ends, since an edit at a line's beginning shows no more of its end.
 */
export interface SeenLines {
  /** What the file held when the agent first read of it. */
  readonly text: string
  /** Ends of the lines that it was shown as a whole. */
  readonly ends: ReadonlySet<string>
}

export const allSeen: SeenLines = { text: '', ends: new Set() }

/** In bytes. */
const largestText = 10 * 1024 * 1024
const lengthOfEnd = 60
/** In characters. */
const batchLength = 50_000

/** Without a pattern to split by, megabytes take a quarter of the time. */
export const linesOf = (text: string): readonly string[] => withPlainEnds(text).split('\n')

const withPlainEnds = (text: string) => text.replaceAll('\r\n', '\n')

/** A text file with plain line ends, however it is written; undefined for other files and for large ones. */
export async function readPlainText(file: string): Promise<string | undefined> {
  try {
    const stats = await stat(file)
    if (!stats.isFile() || stats.size > largestText) return
    return withPlainEnds(decodeToRead(await readFile(file)))
  } catch {
    return // gone meanwhile
  }
}

/** All lines of a text, some at a time. Others have their turn between. */
async function* lineBatches(text: string): AsyncGenerator<readonly string[]> {
  const giveWay = makeGiveWay()
  for (let start = 0; start <= text.length; ) {
    const found = text.indexOf('\n', start + batchLength)
    const end = found < 0 ? text.length : found
    yield text.slice(start, end).split('\n')
    await giveWay()
    start = end + 1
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

/** What an agent that was shown these lines of a file has seen of it. */
export async function seenOf(text: string, shown: ReadonlyMap<number, string>): Promise<SeenLines> {
  const ends = new Set<string>()
  const last = [...shown.keys()].at(-1) ?? 0
  let number = 0
  let isAll = true
  for await (const lines of lineBatches(text)) {
    for (const line of lines) {
      number += 1
      const given = shown.get(number)
      // A line that was cut isn't the same. A part of the file's own text would keep all of it in memory.
      if (given === line) ends.add(endOf(given))
      else isAll &&= line === ''
    }
    if (!isAll && number >= last) break
  }
  return isAll ? allSeen : { text, ends }
}

/** With what was seen before, of the same file. */
export function seenTogether(now: SeenLines, before: SeenLines | undefined): SeenLines {
  if (!before || now === allSeen) return now
  return before === allSeen ? allSeen : { text: before.text, ends: before.ends.union(now.ends) }
}

/** The number of the first line that the agent has never seen and that its new text of the file lacks; 0 for none. */
export async function firstLostLine(file: string, { ends, text }: SeenLines, written: string): Promise<number> {
  const known = new Set(['', ...linesOf(written).map(endOf)]).union(ends)
  // What has come into the file since is the agent's own.
  const old = new Set<string>()
  if (file !== text) for await (const lines of lineBatches(text)) for (const line of lines) old.add(endOf(line))
  const isLost = (line: string) => !known.has(endOf(line)) && (file === text || old.has(endOf(line)))
  let passed = 0
  for await (const lines of lineBatches(file)) {
    const index = lines.findIndex(isLost)
    if (index >= 0) return passed + index + 1
    passed += lines.length
  }
  return 0
}

const endOf = (line: string) => line.trimEnd().slice(-lengthOfEnd)
