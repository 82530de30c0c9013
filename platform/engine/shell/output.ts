import { isUtf8 } from 'node:buffer'
import { statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { stripVTControlCharacters } from 'node:util'
import { Effect } from 'effect'
import { encodingOf } from '../tools/text-encoding.ts'

/** In bytes. Of a longer output the model gets only the two ends; the rest stays in the file. */
const longestOutput = 64 * 1024

const lookEveryMs = 300
const lastLines = 20
/** In bytes. */
const longestLastLines = 4096

/** Reads `limit` bytes from `from` on, which counts from the end when it is negative. */
export async function readPart(file: string, from: number, limit: number) {
  const handle = await open(file)
  try {
    const { size } = await handle.stat()
    const start = from < 0 ? Math.max(0, size + from) : Math.min(from, size)
    const length = Math.max(0, Math.min(limit, size - start))
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, start)
    return { output: textOf(buffer.subarray(0, bytesRead), start > 0), size, truncated: start + bytesRead < size }
  } finally {
    await handle.close()
  }
}

/** Commands also print lines of old files. Where the beginning is cut off, half a sign may stand there. */
function textOf(bytes: Buffer, isCut: boolean): string {
  if (isUtf8(bytes)) return bytes.toString()
  const lines = bytes.toString('latin1').split('\n')
  const isOld = (line: string) => !isUtf8(Buffer.from(line, 'latin1'))
  const today = new TextDecoder()
  const oldLines = lines.filter((line, index) => isOld(line) && !(isCut && index === 0 && lines.length > 1))
  const old = new TextDecoder(encodingOf(Buffer.from(oldLines.join('\n'), 'latin1')))
  const read = (line: string) => (isOld(line) ? old : today).decode(Buffer.from(line, 'latin1'))
  return lines.map(read).join('\n')
}

/** In bytes; 0 without a file. */
export function sizeOf(file: string): number {
  try {
    return statSync(file).size
  } catch {
    return 0
  }
}

/** What a model is shown of a command's output. */
export async function readForModel(file: string): Promise<{ text: string; truncated: boolean }> {
  const { output, truncated } = await readPart(file, 0, longestOutput)
  if (!truncated) return { text: asSeen(output), truncated }
  const half = longestOutput / 2
  const note = `[full output saved to ${file}]`
  return { text: `${asSeen(output.slice(0, half)).toWellFormed()}\n${note}\n${await readEnd(file, half)}`, truncated }
}

/** The last characters of the output. */
export async function readEnd(file: string, length: number): Promise<string> {
  const longestCharacter = 4
  const { output } = await readPart(file, -length * longestCharacter, length * longestCharacter)
  return asSeen(output).slice(-length).toWellFormed()
}

/**
 * Tells of the last lines whenever the output has grown, at most every 300 ms. Goes on until it is interrupted.
 */
export const followOutput = Effect.fnUntraced(function* (
  file: string,
  tell: (lines: string) => Effect.Effect<void>,
): Effect.fn.Return<never> {
  let told = 0
  for (;;) {
    yield* Effect.sleep(lookEveryMs)
    const { output, size } = yield* Effect.promise(() =>
      readPart(file, -longestLastLines, longestLastLines).catch(() => ({ output: '', size: told })),
    )
    if (size === told) continue
    told = size
    const seen = asSeen(output)
    const isCut = size > longestLastLines && seen.includes('\n')
    const lines = isCut ? seen.slice(seen.indexOf('\n') + 1) : seen.toWellFormed()
    yield* tell(lines.trimEnd().split('\n').slice(-lastLines).join('\n'))
  }
})

/** Requests to a terminal's keyboard, which Node's function leaves half there: `ESC [ > 4 ; 2 m`. */
const keyboardModes = new RegExp(`${String.fromCharCode(27)}\\[[<=>][\\d;]*[a-z]`, 'gi')

/** What a terminal would show: no colours, and only the last state of a line that was written over and over. */
function asSeen(output: string): string {
  const lines = stripVTControlCharacters(output.replace(keyboardModes, '')).replaceAll('\0', '').split('\n')
  return lines.map(lastState).join('\n')
}

function lastState(line: string): string {
  let end = line.length
  while (line[end - 1] === '\r') end--
  return end === 0 ? line : line.slice(line.lastIndexOf('\r', end - 1) + 1)
}
