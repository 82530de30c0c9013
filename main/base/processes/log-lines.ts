import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'

/** Logs grow for ever, and their last lines are never far from the end. */
const tailBytes = 64 * 1024

/** The last lines that a log holds after a position, without blank ones; none when it can't be read. */
export async function readLogTail(file: string, count = 5, from = 0): Promise<string[]> {
  const { size } = await stat(file).catch(() => ({ size: 0 }))
  return linesOf(await readFrom(file, Math.max(from, size - tailBytes))).slice(-count)
}

/** Makes a function that gives the lines that have come since its last call. */
export function followLog(file: string, from: number): () => Promise<string[]> {
  let position = from
  return async () => {
    const news = await readFrom(file, position)
    const whole = news.subarray(0, news.lastIndexOf('\n') + 1)
    position += whole.length
    return linesOf(whole)
  }
}

const readFrom = (file: string, start: number) => buffer(createReadStream(file, { start })).catch(() => Buffer.of())

const linesOf = (text: Buffer) =>
  text
    .toString()
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
