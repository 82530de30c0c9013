/*
 * Turns a line of text into a checked message, and a message into a line. `parseJsonRpcLine` first
 * makes sure of a JSON-RPC 2.0 object; whether that has a textual `method` then decides if
 * `readCall` or `readResponse` builds the frame. Malformed input comes back as an `invalid` value
 * with a reason instead of an exception, so the caller has to look at `kind`.
 */
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { JsonRpcError } from './errors.ts'

/** A message of JSON-RPC 2.0, told apart by what it is for. */
export type Frame =
  | { readonly kind: 'request'; readonly id: FrameId; readonly method: string; readonly params?: unknown }
  | { readonly kind: 'notification'; readonly method: string; readonly params?: unknown }
  | { readonly kind: 'result'; readonly id: FrameId; readonly result: unknown }
  /** Without an id when the other side couldn't even read it. */
  | { readonly kind: 'error'; readonly id: FrameId | null; readonly error: JsonRpcError }

/** 7 and "7" are two requests. */
export type FrameId = string | number

/** What a line holds: a message, a list of them, which this protocol doesn't know, or neither. */
export type Line = Frame | { readonly kind: 'batch' } | { readonly kind: 'invalid'; readonly reason: string }

export function parseJsonRpcLine(line: string): Line {
  let value: unknown
  try {
    value = JSON.parse(line)
  } catch (error) {
    return invalid(messageOf(error))
  }
  if (Array.isArray(value)) return { kind: 'batch' }
  const message = recordOf(value)
  if (!message) return invalid('JSON-RPC message must be a JSON object')
  if (message.jsonrpc !== '2.0') return invalid('JSON-RPC message must carry jsonrpc: "2.0"')
  const method = textOf(message.method)
  return method === undefined ? readResponse(message) : readCall(message, method)
}

/**
 * JSON escapes line breaks inside strings, so the one at the end is the only one and marks where
 * the message stops. Fields that are undefined drop out: a request without params carries no
 * `params` key.
 */
export const writeLine = (frame: Readonly<Record<string, unknown>>): string =>
  `${JSON.stringify({ jsonrpc: '2.0', ...frame })}\n`

function readCall(message: JsonRecord, method: string): Line {
  const call = { method, ...('params' in message && { params: message.params }) }
  // The key's presence counts, not its value: `id: null` makes no notification but an invalid
  // request.
  if (!('id' in message)) return { kind: 'notification', ...call }
  const { id } = message
  return isFrameId(id) ? { kind: 'request', id, ...call } : invalid('JSON-RPC request id must be a string or integer')
}

function readResponse(message: JsonRecord): Line {
  const { id, result } = message
  // Equal means both or neither. `{ id: 1, result: null }` passes, since a null result is still an
  // answer.
  if ('result' in message === 'error' in message) {
    return invalid("JSON-RPC response must contain exactly one of 'result' or 'error'")
  }
  if (id !== null && !isFrameId(id)) return invalid('JSON-RPC response id must be string, integer, or null')
  if ('result' in message) {
    // A null id is left to errors, as a result without an id couldn't be matched to its request.
    return id === null ? invalid('JSON-RPC success response id cannot be null') : { kind: 'result', id, result }
  }
  const error = recordOf(message.error)
  const text = textOf(error?.message)
  if (!error || text === undefined || !isInteger(error.code)) {
    return invalid("JSON-RPC error object must contain integer 'code' and string 'message'")
  }
  const data = 'data' in error && { data: error.data }
  return { kind: 'error', id, error: { code: error.code, message: text, ...data } }
}

const invalid = (reason: string) => ({ kind: 'invalid', reason }) as const

const isInteger = (value: unknown): value is number => Number.isInteger(value)

export const isFrameId = (value: unknown): value is FrameId => typeof value === 'string' || isInteger(value)
