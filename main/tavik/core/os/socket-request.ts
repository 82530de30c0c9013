import { connect, type Socket } from 'node:net'
import { type JsonRecord, parseRecord, recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { Environment } from './places.ts'

/** Of those who ask a service more than once. */
export interface SocketClientOptions {
  readonly socketPath?: string
  readonly timeoutMs?: number
  readonly env?: Environment
}

export const socketTimeoutMs = 3000

const mostReplyBytes = 524_288
const newline = 10

/** Sends a line of JSON to a service of this computer, over a connection of its own, and gives the line that comes back. */
export async function requestUnixSocketJson(
  socketPath: string,
  request: JsonRecord,
  timeoutMs: number,
): Promise<JsonRecord> {
  const limitMs = Math.min(60_000, Math.max(50, Math.floor(timeoutMs)))
  const tooLate = new Error(`Unix socket request to ${socketPath} timed out after ${limitMs}ms`)
  const socket = connect(socketPath)
  const timer = setTimeout(() => socket.destroy(tooLate), limitMs).unref()
  try {
    socket.write(`${JSON.stringify(request)}\n`)
    const { isLine, size, text } = await readReply(socket).catch((error) => {
      throw error === tooLate ? error : new Error(`Unix socket error on ${socketPath}: ${messageOf(error)}`)
    })
    if (size > mostReplyBytes) {
      throw new Error(`Unix socket reply from ${socketPath} exceeded ${mostReplyBytes} bytes`)
    }
    return isLine ? parseLine(text, socketPath) : parseRest(text, socketPath)
  } finally {
    clearTimeout(timer)
    socket.destroy()
  }
}

/** Up to the first line feed, or to the end. */
async function readReply(socket: Socket) {
  const read: Buffer[] = []
  let size = 0
  for await (const chunk of socket as AsyncIterable<Buffer>) {
    size += chunk.length
    const end = chunk.indexOf(newline)
    read.push(end < 0 ? chunk : chunk.subarray(0, end))
    if (end >= 0 || size > mostReplyBytes) return { size, isLine: end >= 0, text: textOf(read) }
  }
  return { size, isLine: false, text: textOf(read) }
}

const textOf = (read: readonly Buffer[]) => Buffer.concat(read).toString().trim()

function parseLine(line: string, socketPath: string): JsonRecord {
  let said: unknown
  try {
    said = JSON.parse(line)
  } catch (error) {
    throw new Error(`Invalid JSON reply from ${socketPath}: ${messageOf(error)}`)
  }
  const reply = recordOf(said)
  if (!reply) throw new Error(`Unix socket reply from ${socketPath} was not a JSON object`)
  return reply
}

/** Some services hang up instead of ending the line. */
function parseRest(text: string, socketPath: string): JsonRecord {
  const reply = parseRecord(text)
  if (!reply) throw new Error(`Unix socket ${socketPath} closed before sending a complete JSON line`)
  return reply
}
