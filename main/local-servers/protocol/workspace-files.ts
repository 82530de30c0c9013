import { listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { truncateUtf8Bytes, utf8Bytes } from '#shared/text/bytes.ts'

/** A file that an agent has just worked on. */
export interface WorkspaceFileTouch {
  readonly path: string
  readonly action: 'read' | 'edit' | 'write'
  readonly content: string
  readonly updatedAtMs: number
}

/** A tool call that has ended well. */
export interface CompletedToolCall {
  readonly tool: string
  readonly input: Readonly<Record<string, unknown>>
  readonly result?: unknown
}

export const mostFiles = 12
const fileBytes = 24_576
const largestBody = 65_536
/** A file of which only less would fit is left out. */
const smallestFile = 32

/** What a call of a file tool tells of its file. Null for all others. */
export function extractWorkspaceFileTouch({ tool, input, result }: CompletedToolCall): WorkspaceFileTouch | null {
  const action = actions[tool.trim().toLowerCase()]
  const path = [input.path, input.filePath, input.file_path].map(trimmedTextOf).find(Boolean)
  if (!action || !path) return null
  const content = contents[action](input, result)
  return content.trim()
    ? { path, action, content: truncateUtf8Bytes(content, fileBytes), updatedAtMs: Date.now() }
    : null
}

const actions: Readonly<Record<string, WorkspaceFileTouch['action']>> = {
  read: 'read',
  write: 'write',
  edit: 'edit',
  multi_edit: 'edit',
  multiedit: 'edit',
}

type ReadContent = (input: CompletedToolCall['input'], result: unknown) => string

const contents: Readonly<Record<WorkspaceFileTouch['action'], ReadContent>> = {
  read: (_, result) => {
    const { content, output } = recordOf(result) ?? {}
    if (!Array.isArray(content)) return textOf(content) ?? textOf(output) ?? ''
    return listOf(content, (part) => (recordOf(part)?.type === 'text' ? textOf(recordOf(part)?.text) : null)).join('\n')
  },
  write: ({ content }) => textOf(content) ?? '',
  // The old text is gone, and of no use to anybody.
  edit: (input) => [...newTexts(input), ...listOf(input.edits, (edit) => newTexts(edit)[0])].join('\n'),
}

function newTexts(edit: unknown): string[] {
  const { newString, new_string, replacement, Replacement } = recordOf(edit) ?? {}
  return listOf([newString, new_string, replacement, Replacement], (text) =>
    trimmedTextOf(text) ? textOf(text) : null,
  )
}

/** The text of a file in the output of the tool that has read it. */
export function cleanReadContentForContext(output: string): string {
  const text = output
    .replace(/\[Quorlix Read Window:[^\]]*\]/g, '')
    .replace(/<system-reminder>[\s\S]*?<\/system-reminder>/gi, '')
    .trim()
  const lines = text.split('\n')
  const number = /^\s*\d+\s*[|:\t] ?/
  const first = lines.slice(0, 8)
  const isNumbered = first.filter((line) => number.test(line)).length >= Math.ceil(first.length * 0.6)
  return isNumbered
    ? lines
        .map((line) => line.replace(number, ''))
        .join('\n')
        .trim()
    : text
}

/** The newest files as the server takes them. Null when there is nothing to send. */
export function buildWorkspaceContextPayload(touches: readonly WorkspaceFileTouch[]): string | null {
  const files: string[] = []
  let size = utf8Bytes(bodyOf(files)).length
  for (const { path, action, content } of newestFiles(touches)) {
    const room = largestBody - size - 64
    if (room < 64) break
    const text = action === 'read' ? cleanReadContentForContext(content) : content.trim()
    const entryOf = (content: string) => JSON.stringify({ path, action, content })
    const sizeOf = (part: string) => Math.sign(files.length) + utf8Bytes(entryOf(part)).length // with its comma
    const part = fittingPart(text, room, (part) => size + sizeOf(part) - largestBody)
    if (!part) continue
    size += sizeOf(part)
    files.push(entryOf(part))
  }
  return files.length > 0 ? bodyOf(files) : null
}

const bodyOf = (files: readonly string[]) => `{"files":[${files}]}`

/** Quotes and line breaks take more room in JSON than in the file, so a beginning may have to be cut again. */
function fittingPart(text: string, room: number, excessOf: (part: string) => number): string {
  let part = truncateUtf8Bytes(text, Math.min(fileBytes, room))
  for (let excess = excessOf(part); excess > 0; excess = excessOf(part)) {
    const length = utf8Bytes(part).length - Math.max(excess + 16, 64)
    if (length < smallestFile) return ''
    part = truncateUtf8Bytes(part, length)
  }
  return part
}

/** Each path once. */
function newestFiles(touches: readonly WorkspaceFileTouch[]): WorkspaceFileTouch[] {
  const filled = touches.filter(({ path, content }) => path.trim() && content.trim())
  const oldestFirst = filled.toSorted((a, b) => a.updatedAtMs - b.updatedAtMs)
  const byPath = new Map(oldestFirst.map((touch) => [touch.path.trim(), touch]))
  return [...byPath.values()].sort((a, b) => b.updatedAtMs - a.updatedAtMs).slice(0, mostFiles)
}
