import { type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { buildUnifiedDiff } from '../../unified-diff.ts'

/** What a tool call has brought, read from an update of it. */
export interface ToolOutput {
  /** As it came, piece by piece. */
  readonly raw: string
  /** For people. */
  readonly text: string
  /** Of all files; empty when the agent shows none. */
  readonly diff: string
  /** The first file that it shows. */
  readonly filePath: string
}

export function collectAcpToolDiffs(content: unknown, rawOutput?: unknown): ToolOutput {
  const texts: string[] = []
  const diffs: string[] = []
  let filePath = ''
  for (const item of [content].flat()) {
    const record = recordOf(item)
    const inner = recordOf(record?.content) ?? record
    if (inner?.type === 'diff') {
      const file = trimmedTextOf(inner.path ?? record?.path) ?? ''
      filePath ||= file
      diffs.push(diffOf(inner, file))
    } else texts.push(textOf(item) ?? textOf(inner?.text) ?? '')
  }
  const said = texts.filter(Boolean)
  if (said.length === 0) {
    const output = recordOf(rawOutput)
    said.push(textOf(rawOutput ?? '') ?? textOf(output?.output ?? output?.stdout) ?? '')
  }
  const text = withoutBanner(said.join('\n').trim())
  return { raw: said.join(''), text, diff: diffs.filter(Boolean).join('\n').trim(), filePath }
}

export interface ToolEnd {
  readonly hasFailed: boolean
  readonly exitCode?: number
  readonly errorMessage?: string
}

/** Some failures stand only in the output: the agent then calls the tool completed. */
export function extractToolEnd(
  update: JsonRecord,
  tool: { readonly name: string; readonly kind: string },
  text: string,
): ToolEnd {
  const output = recordOf(update.rawOutput)
  const meta = recordOf(update._meta)
  const own = recordOf(meta?.antigravity) ?? recordOf(meta?.agy)
  const told = numberOf(output?.exitCode ?? output?.exit_code ?? own?.exitCode ?? own?.exit_code)
  const [, said] = /^Command exited with code (-?\d+)\.\r?$/m.exec(text) ?? []
  const exitCode = told === undefined ? (said === undefined ? undefined : Number(said)) : Math.trunc(told)
  const end = { ...(exitCode !== undefined && { exitCode }) }
  if (exitCode) return { hasFailed: true, ...end }

  const error = trimmedTextOf(output?.error)
  if (output?.isError === true || error) return { hasFailed: true, ...end, ...(error && { errorMessage: error }) }
  const isEdit = tool.kind.toLowerCase() === 'edit' || /^(?:edit|write)(?:_file)?$/i.test(tool.name)
  if (isEdit && failedEdit.test(text)) return { hasFailed: true, ...end, errorMessage: text.trim() }
  return { hasFailed: textOf(update.status)?.trim().toLowerCase() === 'failed', ...end }
}

const failedEdit =
  /Encountered error in tool execution:|target content not found in the file|Failed to (?:edit|write) file/i

const mostOutputBytes = 1_310_720

/** Leaves out the middle of a long output, and says how much. */
export function truncateMiddleUtf8(text: string): string {
  if (text.length * 3 <= mostOutputBytes) return text
  const bytes = Buffer.from(text)
  if (bytes.length <= mostOutputBytes) return text
  const marker = (left: number) => `\n...[truncated ${left} bytes]...\n`
  const room = mostOutputBytes - marker(bytes.length).length
  let head = Math.floor(room / 2)
  let tail = bytes.length - (room - head)
  // No character is cut in two.
  while (isContinuation(bytes[head])) head--
  while (isContinuation(bytes[tail])) tail++
  return bytes.toString('utf8', 0, head) + marker(tail - head) + bytes.toString('utf8', tail)
}

const isContinuation = (byte = 0) => (byte & 0xc0) === 0x80

function diffOf(inner: JsonRecord, file: string): string {
  const patch = textOf(inner.patch) || textOf(inner.diff)
  const newText = textOf(inner.newText)
  if (patch || newText === undefined) return patch ?? ''
  return buildUnifiedDiff(file || 'file', textOf(inner.oldText) ?? null, newText)
}

/** What the agent writes above the output of every tool. */
const withoutBanner = (text: string) =>
  text
    .replace(/^Created At: .*\r?\nCompleted At: .*\r?\n/, '')
    .replace(/^Command exited with code 0\.\r?\n\r?\nCommand output:\r?\n/, '')
