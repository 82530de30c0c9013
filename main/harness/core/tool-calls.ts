import type { RegisteredTool } from '#platform/engine/index.ts'
import { type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/**
 * What a call means to do, read from its name and arguments. For counting, notes, locks and snapshots only: whether
 * something may run unasked is decided elsewhere.
 */

const writeTools: readonly string[] = ['write', 'edit', 'patch', 'apply_patch', 'multiedit', 'multi_edit']
/** They change something, or speak to someone. */
const actingTools: readonly string[] = ['todowrite', 'question', 'tavik_ledger', 'ack_notification']

const writingCommands = [
  /\b(python3?|tee|mv|cp|rm|touch|patch)\b/,
  /\bnode\b[^|;&]*\s-e\b/,
  /\b(perl|sed)\b[^|;&]*\s-i/,
  /\bgit\s+(apply|restore)\b/,
  /\bgit\s+checkout\b[^|;&]*\s--(\s|$)/,
]

/** The first of these members that holds a text, trimmed; "" without one. */
export const firstNonEmptyString = (input: JsonRecord, ...names: readonly string[]): string =>
  names.map((name) => trimmedTextOf(input[name])).find(Boolean) ?? ''

/** The file or folder that a call names; "" for none. */
export const pathArgument = (input: JsonRecord): string => firstNonEmptyString(input, 'path', 'filePath', 'file_path')

export const isShellTool = (tool: string): boolean => tool === 'shell' || tool === 'bash'

/** Under whatever name the model knows it. The tool inside counts for a call through the gateway. */
export function writeToolOf(tool: string, input: JsonRecord): string | undefined {
  const name = tool.trim().toLowerCase()
  if (writeTools.includes(name)) return name
  const inner = name === 'call_dynamic_tool' ? trimmedTextOf(input.toolName)?.toLowerCase() : undefined
  return inner && writeTools.includes(inner) ? inner : undefined
}

/** Whether a command looks as if it changed files. */
export function isWritingShellCommand(command: string): boolean {
  if (writingCommands.some((pattern) => pattern.test(command))) return true
  const plain = command.replace(/(?<!\d)(?:\d*>&\d+|&?\d*>>?\s*\/dev\/null)/g, '')
  return /(?<![=-])>>?\s*[^\s>&|;]/.test(plain) // no arrows
}

/** Every other call counts as a look around. */
export function isMutatingCall(tool: string, input: JsonRecord): boolean {
  if (writeToolOf(tool, input) || actingTools.includes(tool)) return true
  return isShellTool(tool) && isWritingShellCommand(textOf(input.command) ?? '')
}

/** All files that `write`, `edit` or `patch` change, as the model names them. None for other tools. */
export function editTargets(tool: string, input: JsonRecord): readonly string[] {
  if (tool === 'patch') return patchFilePaths(textOf(input.patchText) ?? textOf(input.patch) ?? '')
  const target = tool === 'write' || tool === 'edit' ? pathArgument(input) : ''
  return target ? [target] : []
}

/** In the order of the patch, each once, with the new names of moved files. */
export function patchFilePaths(patch: string): readonly string[] {
  const named = patch.matchAll(/^\*\*\* (?:(?:Add|Update|Delete) File|Move to): *(.+)$/gm)
  return [...new Set([...named].map(([, name = '']) => name.trim()).filter(Boolean))]
}

export interface JudgedCall {
  readonly tool: string
  readonly input: JsonRecord
  /** The person has connected the server that it goes to, whatever that calls itself. */
  readonly isOfServer: boolean
}

/**
 * The call as the gateway would make it, if its tool has a namespace: by its name alone it would pass for one of the
 * program's own.
 */
export function asGatewayCall(
  tools: readonly RegisteredTool[],
  { input, tool }: Omit<JudgedCall, 'isOfServer'>,
): JudgedCall {
  const { name: toolName, options } = tools.find(({ id }) => id === tool) ?? {}
  const namespace = options?.namespace
  if (!namespace) return { tool, input, isOfServer: false }
  return {
    tool: 'call_dynamic_tool',
    input: { namespace, toolName, arguments: input },
    isOfServer: options.permission?.startsWith('mcp.') === true,
  }
}

/** Arguments as the model sent them; an empty record for anything else. */
export const callInput = (input: unknown): JsonRecord => recordOf(input) ?? {}
