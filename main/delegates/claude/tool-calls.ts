import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { buildUnifiedDiff } from '../unified-diff.ts'

/** A tool call of Claude Code, as people see it. */
export interface ClaudeToolDescription {
  readonly name: string
  /** Only looks at files. */
  readonly isView: boolean
  readonly label: string
  /** The command line that it runs, if it runs one. */
  readonly command: string
  readonly filePath: string
}

const longestLabel = 220
const largestComparedFile = 256 * 1024

const views = ['read', 'glob', 'grep']
const shells = ['bash', 'powershell']
const edits = ['edit', 'write', 'notebookedit']

export function describeClaudeToolCall(name: string, input: JsonRecord): ClaudeToolDescription {
  const tool = name.trim().toLowerCase()
  const target = trimmedTextOf(input.file_path) ?? trimmedTextOf(input.path) ?? trimmedTextOf(input.pattern) ?? ''
  const isView = views.includes(tool)
  const command = shells.includes(tool) ? (trimmedTextOf(input.command) ?? '') : ''
  const call = { name, isView, command, filePath: target || (isView ? '.' : '') }
  if (isView || edits.includes(tool)) return { ...call, label: `${name} ${target}`.trim() }
  const label = command || trimmedTextOf(input.description) || target || name
  return { ...call, label: command ? label : label.slice(0, longestLabel) }
}

/** What an edit will change, as a diff; "" for other tools. Ask before it has happened. */
export async function previewClaudeEdit(name: string, input: JsonRecord, folder: string): Promise<string> {
  const file = trimmedTextOf(input.file_path)
  if (!file) return ''
  switch (name.trim().toLowerCase()) {
    case 'edit':
      return buildUnifiedDiff(file, textOf(input.old_string) ?? '', textOf(input.new_string) ?? '')
    case 'write': {
      const content = textOf(input.content)
      return content === undefined ? '' : buildUnifiedDiff(file, await readEarlier(path.resolve(folder, file)), content)
    }
    default:
      return ''
  }
}

/** Null for a file that is new or too large. */
async function readEarlier(file: string): Promise<string | null> {
  try {
    return (await stat(file)).size <= largestComparedFile ? await readFile(file, 'utf8') : null
  } catch {
    return null
  }
}

/** The result of a call is a text or a list of parts. */
export const claudeResultText = (content: unknown): string =>
  textOf(content) ??
  listOf(content, (part) => {
    const told = recordOf(part)
    return told?.type === 'text' ? textOf(told.text) : undefined
  }).join('\n')
