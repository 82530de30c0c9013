import { hash } from 'node:crypto'
import type { EngineToolError, EngineToolResult } from '#platform/engine/index.ts'
import { type JsonRecord, textOf } from '#shared/json/fields.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { toolResultText } from '../core/tool-results.ts'

/** What an ended call has given to the model. */
export interface CallResult {
  readonly tool: string
  readonly input: JsonRecord
  readonly result?: EngineToolResult
  readonly error?: EngineToolError
}

const readOfError = 220
/** What is longer is compared as it is: to look for times in it would take long. */
const longestSearched = 256 * 1024

/** A command says these anew each time: how long it took, when, and where its whole output lies. The exit code depends on what reads on. */
const passingWords = [
  /^[^\w\n]*(?:start(?:ed)?(?: at)?|duration|time)\b.*$/gim,
  /\bduration_ms:? [\d.]+/g,
  /\b\d+(?:[.:]\d+){0,3}\s?(?:ms|[µun]s|s|m|min|sec(?:ond)?s?|minutes?)\b/g,
  /\b\d{1,2}:\d\d(?::\d\d)?(?:\.\d+)?\b/g,
  /\[full output saved to [^\]\n]*\]/g,
  /\n?\[exit code: \d+\]$/,
]

export const callText = ({ error, result }: CallResult): string =>
  error?.message ?? (result ? toolResultText(result) : '')

/** 16 hex digits, equal for results that say the same. What was asked for doesn't count: "No files match …" is nothing new. */
export function resultHash(call: CallResult): string {
  let text = callText(call)
  if (text.length <= longestSearched) {
    for (const value of Object.values(call.input)) text = text.replaceAll(textOf(value) || '\0', '')
    for (const words of isShellTool(call.tool) ? passingWords : []) text = text.replace(words, '')
  }
  const content = call.result?.content
  const files = typeof content === 'object' ? content.flatMap((part) => (part.type === 'file' ? part.uri : [])) : []
  return shortHash([text, ...files].join('\0'))
}

/** Equal for failures that look the same; numbers differ even then. */
export function failureHash(call: CallResult): string {
  const lines = callText(call)
    .split('\n')
    .filter((line) => line.trim())
  const line =
    lines.find((text) => /error|exception|failed|not found|denied|mismatch/i.test(text)) ?? lines[0] ?? 'empty'
  const plain = line.replace(/\d+/g, '').replace(/\s+/g, ' ').trim().slice(0, readOfError)
  return shortHash(`${call.tool}|${plain}`)
}

const shortHash = (text: string) => hash('sha256', text).slice(0, 16)
