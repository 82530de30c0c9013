/*
 * Shows the model what stands at a path: the entries of a folder, an image or PDF as a data URL,
 * or numbered lines of text. `read` decides by the kind of file and by its first bytes, never by
 * the file's extension. Folders and texts both go through `show`, which applies the window of
 * lines and the limits on length. Text streams in from `linesOf` in batches, so reading stops once
 * the window is full, and a huge file is never held as a whole.
 */
import { createReadStream } from 'node:fs'
import { open, readdir, readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { Effect, Schema } from 'effect'
import type { EngineToolResult, ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { type FileAccess, openPath, withFile } from './file-access.ts'
import { refusal } from './refusal.ts'
import { encodingOf, examinedBytes, isBinary } from './text-encoding.ts'

const defaultLimit = 2000
/** In characters: no single line, and no single call, shall fill a model's window. A paragraph is one line, too. */
const longestLine = 20_000
/**
 * Checked before a line is added, so the last line may go beyond it. Line numbers don't count.
 */
const longestText = 200_000
/** Nobody reads the data of a picture. So much of it is shown, and nothing behind it. */
const longestCode = 2000
/** In bytes. */
const largestMedia = 20 * 1024 * 1024

const Input = Schema.Struct({
  path: Schema.String.annotate({ description: 'A file or folder, relative to the working folder or absolute.' }),
  offset: Schema.optional(Schema.Int.annotate({ description: 'The first line to read, counted from 1.' })),
  limit: Schema.optional(
    Schema.Int.annotate({ description: `How many lines to read; ${defaultLimit} when left out.` }),
  ),
})

export const readTool = (needs: FileAccess): ToolDefinition => ({
  name: 'read',
  description: 'Reads a text file with line numbers, an image, a PDF, or the entries of a folder.',
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* ({ path: given, offset, limit }: typeof Input.Type, context: ToolContext) {
    const path = yield* openPath(needs, context, 'read', given)
    // Zero and negative numbers become 1, so a call asks for at least one line.
    const window = { offset: Math.max(1, offset ?? 1), limit: Math.max(1, limit ?? defaultLimit) }
    return yield* withFile(given, () => read(path, given, window))
  }),
})

interface Window {
  readonly offset: number
  readonly limit: number
}

async function read(path: string, given: string, window: Window): Promise<EngineToolResult> {
  const stats = await stat(path)
  if (stats.isDirectory()) return show([await entriesOf(path)], window)
  // A pipe or a device may never end.
  if (!stats.isFile()) throw refusal(`${given} is no regular file.`)
  const start = await firstBytes(path, Math.min(stats.size, examinedBytes))
  // Must come before the check for binary files, which would otherwise get to judge images, too.
  const mime = mediaTypeOf(start)
  if (mime) {
    // Checked by size before the file is loaded, as all of it goes into the answer.
    if (stats.size > largestMedia) throw refusal(`${given} is too large to be shown.`)
    const uri = `data:${mime};base64,${await readFile(path, 'base64')}`
    const about = { type: 'text' as const, text: `${mime}, ${stats.size} bytes` }
    return { content: [about, { type: 'file', uri, mime, name: basename(path) }], metadata: { truncated: false } }
  }
  if (isBinary(start)) throw refusal(`${given} is a binary file.`)
  // Only lines of a file get numbers; the entries of a folder are shown bare.
  return show(linesOf(path, encodingOf(start)), window, (line, number) => `${number}| ${line}`)
}

/**
 * Takes lines `offset` to `offset + limit - 1` out of the batches, and ends with notes on what was
 * cut or left.
 */
async function show(
  batches: Iterable<readonly string[]> | AsyncIterable<readonly string[]>,
  { offset, limit }: Window,
  format = (line: string, _number: number) => line,
): Promise<EngineToolResult> {
  const shown: string[] = []
  const cut: number[] = []
  // Counts skipped lines, too, so it is the number of the current line in the file.
  let passed = 0
  let characters = 0
  const result = (note: string, truncated = false) => ({
    content: [...shown, ...(cut.length > 0 ? [cutNote(cut)] : []), ...(note ? [note] : [])].join('\n'),
    metadata: { truncated },
  })
  for await (const lines of batches) {
    for (const line of lines) {
      passed++
      if (passed < offset) continue
      if (shown.length === limit || characters > longestText) {
        return result(`(More lines follow. Go on with offset ${passed}.)`, true)
      }
      const length = shownLength(line)
      // A cut may split a surrogate pair; `toWellFormed` replaces the half that is left.
      const text = length < line.length ? `${line.slice(0, length)}...`.toWellFormed() : line
      if (text !== line) cut.push(passed)
      characters += text.length
      shown.push(format(text, passed))
    }
  }
  // An offset behind the end is told apart from an empty file: five lines read from offset 9 give
  // "(There are only 5 lines.)".
  return result(shown.length > 0 ? '' : passed > 0 ? `(There are only ${passed} lines.)` : '(Empty.)')
}

/**
 * How many characters of a line to show. A run of more than 2,000 printable ASCII characters
 * without a blank counts as data, and the line ends 2,000 characters into it: a run that begins at
 * index 100 cuts the line at 2,100. Shorter lines can't hold such a run, so they skip the search.
 */
function shownLength(line: string): number {
  if (line.length <= longestCode) return line.length
  const code = line.matchAll(/[!-~]+/g).find(([run]) => run.length > longestCode)
  return Math.min(line.length, longestLine, code ? code.index + longestCode : longestLine)
}

const cutNote = (lines: readonly number[]) =>
  lines.length === 1
    ? `(Line ${lines[0]} is longer than shown. A command can show its end.)`
    : `(Lines ${lines.join(', ')} are longer than shown. A command can show their ends.)`

/** The lines of a file without their ends, in the batches that the disk gives. Of a very long one only the beginning. */
async function* linesOf(path: string, encoding: string): AsyncGenerator<readonly string[]> {
  const decoder = new TextDecoder(encoding)
  // The line still unfinished at the end of the last batch.
  let begun = ''
  for await (const bytes of createReadStream(path)) {
    const text = decoder.decode(bytes, { stream: true })
    // Once the unfinished line is longer than can be shown, the rest of it is thrown away up to
    // the next line feed. What is kept still exceeds `longestLine`, so `show` notices the cut.
    const end = begun.length > longestLine ? text.indexOf('\n') : 0
    if (end < 0) continue
    // Joined before the split, so "\r\n" is recognised even when it falls between two batches.
    const lines = (begun + text.slice(end)).split(/\r?\n/)
    begun = lines.pop()!
    yield lines
  }
  // A line end at the end of the file leaves nothing here, so no empty line is added.
  if (begun) yield [begun]
}

async function entriesOf(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  // A link to a folder gets no slash, since the entry describes the link itself.
  return entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort()
}

async function firstBytes(path: string, length: number): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    // A read may give fewer bytes than asked for, and the zeros behind them are no part of the
    // file.
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** By content: a wrong type would make every later request of the conversation fail. */
function mediaTypeOf(start: Buffer): string | undefined {
  // In latin1 each byte is one character, so signatures compare as strings. Twelve bytes are just
  // enough for WebP, whose name stands at bytes 8 to 11.
  const text = start.toString('latin1', 0, 12)
  if (text.startsWith('\x89PNG\r\n')) return 'image/png'
  if (text.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (text.startsWith('GIF8')) return 'image/gif'
  if (text.startsWith('RIFF') && text.endsWith('WEBP')) return 'image/webp'
  if (text.startsWith('%PDF-')) return 'application/pdf'
  return undefined
}
