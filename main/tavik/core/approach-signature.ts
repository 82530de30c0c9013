import { createHash } from 'node:crypto'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { firstNonEmptyString, isShellTool, pathArgument } from '../../harness/core/tool-calls.ts'
import { delegateModeOf, isDelegateTool } from './delegate-calls.ts'

const longest = { command: 200, content: 140, text: 160, input: 180 }

/**
 * The same for calls that try the same thing. What has failed isn't tried again by it, and what a person has allowed once
 * is found by it.
 */
export function approachSignatureForToolCall(toolName: string, given: unknown): string {
  const tool = toolName.trim().toLowerCase()
  const input = recordOf(given)
  if (!input) return `${tool}:${shortened(String(given ?? '').trim(), longest.text)}`
  if (isShellTool(tool)) return `shell:${shortened(oneLine(textOf(input.command)), longest.command)}`
  if (tool === 'edit' || tool === 'write' || tool === 'patch') {
    const content = ['newString', 'new_string', 'content', 'patchText'].map((name) => textOf(input[name])).find(Boolean)
    return `${tool}:${pathArgument(input)}:${shortened(oneLine(content), longest.content)}`
  }
  if (isDelegateTool(tool)) return delegationSignature(tool, input)
  const members = Object.keys(input)
    .toSorted()
    .map((name) => `${name}=${JSON.stringify(input[name])}`)
  return `${tool}:${shortened(members.join('&'), longest.input)}`
}

function delegationSignature(tool: string, input: JsonRecord): string {
  const target = firstNonEmptyString(input, 'target').toLowerCase() || (/antigravity|claude/.exec(tool)?.[0] ?? '')
  const prompt = shortened(oneLine(firstNonEmptyString(input, 'prompt', 'description')), longest.content)
  return `delegate:${target}:${delegateModeOf(input)}:${prompt}`
}

const oneLine = (text = '') => text.replace(/\s+/g, ' ').trim()

/** Long texts often begin alike: a few digits tell them apart, so that a yes for one is none for another. */
function shortened(text: string, length: number): string {
  if (text.length <= length) return text
  return `${text.slice(0, length)}#${createHash('sha256').update(text).digest('hex').slice(0, 8)}`
}
