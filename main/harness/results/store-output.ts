import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import {
  countLineFeeds,
  countLines,
  readToolOutputFile,
  type SpillBudget,
  type SpillFacts,
} from '../core/tool-results.ts'

/** Long texts are handled in a thread, so everything here is plain data. */
export interface LongOutput {
  /** What the tool said; perhaps only the ends of what the file holds. */
  readonly text: string
  readonly file?: string
  readonly budget: SpillBudget
  /** Takes the whole output. */
  readonly spill?: { readonly file: string; readonly maxBytes: number }
}

export interface ShapedOutput extends SpillFacts {
  readonly text: string
  /** Of the spill file. */
  readonly storedBytes?: number
}

/** Short budgets leave no room for long explanations. */
const compactBelow = 6000
const shortestKept = 128
const shortestEnd = 48
const headShare = 0.4

/** The engine keeps this line when it has to shorten a result still further. */
const savedAt = (file: string) => `[full output saved to ${file}]`
const savedElsewhere = /^\[full output saved to .+\]$/m

/** Stores the whole of a long output and gives its two ends. */
export async function shapeToolOutputText({ text, file, budget, spill }: LongOutput): Promise<ShapedOutput> {
  const whole = file && (await readToolOutputFile({ content: '', metadata: { file } }))
  // A file that holds less than was said is another one's.
  const output = whole && whole.length >= text.length ? whole : text
  const unsaid = output.length - text.length
  const bytes = Buffer.from(output)
  const facts = { originalBytes: bytes.length, originalLines: countLines(output) }
  // A tool that has shortened its output itself has put the whole of it somewhere, too large to be copied.
  const isWhole = output !== text || !savedElsewhere.test(text)
  const stored = bytes.subarray(0, spill?.maxBytes)
  // The disk may be full: then the ends have to do.
  const isStored = isWhole && spill && (await writeFileAtomic(spill.file, stored).then(isDone, hasFailed))
  const place = isStored ? { spilledPath: spill.file, storedBytes: stored.length } : {}
  // What the tool has said is fit to be read, unlike the bytes of a terminal, and tells how the command ended.
  return { text: trimToolOutputLines(text, budget, { ...facts, ...place }, unsaid), ...facts, ...place }
}

const isDone = () => true
const hasFailed = () => false

/**
 * The beginning and the end of a text, and between them what is missing and where it is. `unsaid` characters were missing
 * in the middle before.
 */
export function trimToolOutputLines(
  text: string,
  { targetChars, targetLines }: Pick<SpillBudget, 'targetChars' | 'targetLines'>,
  { spilledPath, originalBytes = Buffer.byteLength(text), originalLines = countLines(text) }: SpillFacts = {},
  unsaid = 0,
): string {
  const size = `${count(originalBytes)} bytes, ${count(originalLines)} lines`
  const markerFor = (characters: number, from: number, to: number) => {
    const omitted = `omitted ${count(characters)} chars / ${count(to - from + 1)} lines, lines ${from}..${to}`
    if (!spilledPath) return `\n... [trimmed tool output: ${omitted} (${size} total)] ...\n`
    const advice =
      targetChars > compactBelow
        ? '; use `grep` or `read` (offset/limit) on that path without re-running the command'
        : ''
    return `\n... [trimmed tool output: ${omitted} (${size} total)${advice}] ...\n${savedAt(spilledPath)}\n`
  }

  const longestMarker = markerFor(text.length, originalLines, 2 * originalLines)
  // Limits are made for English. Characters that take more bytes take more tokens, too.
  const charactersPerByte = text.length / Math.max(1, Buffer.byteLength(text))
  const kept = Math.max(shortestKept, Math.floor((targetChars - longestMarker.length) * charactersPerByte))
  const headChars = Math.max(shortestEnd, Math.floor(kept * headShare))
  const headLines = Math.floor(targetLines * headShare)
  const isLong = text.length > kept
  const hasManyLines = countLines(text) > targetLines
  if (!isLong && !hasManyLines) return spilledPath ? `${text}\n${savedAt(spilledPath)}` : text

  const headEnd = Math.min(isLong ? headChars : text.length, hasManyLines ? endOfLine(text, headLines) : text.length)
  const tailStart = Math.max(
    isLong ? text.length - (kept - headChars) : 0,
    hasManyLines ? startOfLastLines(text, targetLines - headLines) : 0,
  )
  const [head, tail] = [text.slice(0, headEnd), text.slice(tailStart)]
  const from = countLineFeeds(head) + (text[headEnd] === '\n' ? 2 : 1)
  const to = originalLines - countLines(tail) + (text[tailStart - 1] === '\n' ? 0 : 1)
  const elsewhere = spilledPath ? undefined : savedElsewhere.exec(text.slice(headEnd, tailStart))
  const marker = markerFor(tailStart - headEnd + unsaid, from, to) + (elsewhere ? `${elsewhere}\n` : '')
  return `${head}${marker}${tail}`.toWellFormed()
}

const count = (number: number) => number.toLocaleString('en-US')

/** Of the line with this number. */
function endOfLine(text: string, number: number): number {
  let end = -1
  for (let line = 0; line < number; line++) end = text.indexOf('\n', end + 1)
  return end
}

function startOfLastLines(text: string, lines: number): number {
  let start = text.endsWith('\n') ? text.length - 1 : text.length
  for (let line = 0; line < lines; line++) start = text.lastIndexOf('\n', start - 1)
  return start + 1
}
