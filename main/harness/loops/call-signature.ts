import { hash } from 'node:crypto'
import { listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isShellTool } from '../core/tool-calls.ts'

/** How much a model reads of an output, not what it asks for: `| head -n 40`, `2>&1` and the like. */
const readingEnds = [/ ?2>&1$/, / ?\| ?(head|tail)( -[nc] ?\d+| -\d+)?$/, / ?\| ?cat$/]

const gitShowSlice = /\bgit show ([^\s|;&'"]+:[^\s|;&'"]+) ?\| ?(?:sed -n|head|tail|awk)\b/i
const sedSlice = /^sed -n (?:'[^']*p'|"[^"]*p"|\d+,\d+p) ([^-\s|>'"][^\s|>'"]*)$/

/** Equal for calls that do the same, however their arguments are written. */
export function toolCallSignature(tool: string, input: unknown): string {
  if (isShellTool(nameOf(tool))) {
    const { workdir, cwd } = recordOf(input) ?? {}
    const folder = trimmedTextOf(workdir) ?? trimmedTextOf(cwd)
    const command = commandOf(input)
    if (command) return `${folder ? `${folder}::` : ''}${normalizeShellCommand(command)}`
  }
  return JSON.stringify(canonical(input ?? {})) ?? ''
}

/** 16 hex digits. */
export function toolCallSignatureHash(tool: string, input: unknown): string {
  const name = nameOf(tool)
  return hash('sha256', `${name === 'bash' ? 'shell' : name}|${toolCallSignature(tool, input)}`).slice(0, 16)
}

export function normalizeShellCommand(command: string): string {
  let rest = oneLine(command)
  for (;;) {
    const shorter = readingEnds.reduce((text, end) => text.replace(end, ''), rest).trim()
    if (shorter === rest) return rest
    rest = shorter
  }
}

/** Equal for commands that print parts of the same file. Undefined for any other call. */
export function shellSliceSignature(tool: string, input: unknown): string | undefined {
  if (!isShellTool(nameOf(tool))) return
  const command = oneLine(commandOf(input) ?? '')
  const shown = gitShowSlice.exec(command)?.[1]
  if (shown) return `git-show:${shown}`
  const file = /[;&]/.test(command) ? undefined : sedSlice.exec(command)?.[1]
  return file && `sed-slice:${file}`
}

const nameOf = (tool: string) => tool.trim().toLowerCase()
const commandOf = (input: unknown) => textOf(input) ?? trimmedTextOf(recordOf(input)?.command)
const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

function canonical(value: unknown): unknown {
  if (typeof value === 'string') return oneLine(value)
  if (Array.isArray(value)) return listOf(value, (item) => canonical(item) ?? null)
  const record = recordOf(value)
  if (!record) return value
  const names = Object.keys(record).sort()
  return Object.fromEntries(names.map((name) => [name, canonical(record[name])]))
}
