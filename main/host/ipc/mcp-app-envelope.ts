/*
 * Turns a posted text into a checked envelope, or into a reason for refusing it. Type, emptiness
 * and size are settled on the raw text, so that nothing over the limit gets parsed. The parsed
 * value then goes to `readEnvelope`, which gives nothing when a field has the wrong form.
 */
import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'

/** The longest message between a panel and its page, in bytes of UTF-8. */
export const longestPanelMessage = 256 * 1024

const longestMethod = 128

/** A message of JSON-RPC 2.0. */
export interface McpAppEnvelope {
  jsonrpc: '2.0'
  id?: string | number
  method: string
  params?: Readonly<Record<string, unknown>>
}

export type McpAppVerdict =
  { ok: true; byteLength: number; envelope: McpAppEnvelope } | { ok: false; byteLength: number; reason: McpAppRefusal }

export type McpAppRefusal =
  'non_string_payload' | 'empty_payload' | 'payload_exceeds_256kib' | 'invalid_json' | 'schema_validation_failed'

/** Checks what a panel of an MCP server has posted to its page. */
export function validateMcpAppEnvelope(payload: unknown): McpAppVerdict {
  if (typeof payload !== 'string') return { ok: false, reason: 'non_string_payload', byteLength: 0 }
  // Counts bytes, since `length` would count an `é` once though it takes two.
  const byteLength = Buffer.byteLength(payload)
  const refuse = (reason: McpAppRefusal): McpAppVerdict => ({ ok: false, reason, byteLength })
  if (!payload.trim()) return refuse('empty_payload')
  if (byteLength > longestPanelMessage) return refuse('payload_exceeds_256kib')
  try {
    const envelope = readEnvelope(JSON.parse(payload))
    return envelope ? { ok: true, byteLength, envelope } : refuse('schema_validation_failed')
  } catch {
    return refuse('invalid_json')
  }
}

function readEnvelope(message: unknown): McpAppEnvelope | undefined {
  const { jsonrpc, id, method, params } = recordOf(message) ?? {}
  const [knownId, knownMethod, knownParams] = [textOf(id) ?? numberOf(id), textOf(method), recordOf(params)]
  // A field may be absent, but one that is present in an unusable form spoils the message: `id:
  // null` is refused, a missing id is not.
  const isWhole = (value: unknown, known: unknown) => value === undefined || known !== undefined
  if (jsonrpc !== '2.0' || !isWhole(id, knownId) || !isWhole(params, knownParams)) return
  if (!knownMethod?.trim() || knownMethod.length > longestMethod) return
  // Built anew, so that fields beyond these four are dropped and absent ones leave no key behind.
  return {
    jsonrpc,
    method: knownMethod,
    ...(knownId !== undefined && { id: knownId }),
    ...(knownParams && { params: knownParams }),
  }
}
