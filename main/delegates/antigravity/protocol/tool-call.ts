import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { normalizeAcpModelId } from './session-config.ts'

/** What the agent does with a tool, as the transcript names it. */
export interface AcpToolClassification {
  readonly toolName: string
  readonly title: string
  /** What the agent has given, and for helpers also `prompt`, `description`, `subagent_type` and `model`. */
  readonly input: JsonRecord
  /** The agent starts helpers. */
  readonly isSubagentTask: boolean
  /** The server that the tool belongs to. */
  readonly mcpServer?: string
}

/** Reads a tool call by the agent's habits, which the protocol knows nothing of. */
export function classifyAcpToolCall(call: JsonRecord): AcpToolClassification {
  const input = toolInput(call)
  const name = trimmedTextOf(call.name) ?? ''
  const title = trimmedTextOf(call.title ?? call.name) ?? ''
  const [, mcpServer, tool] = /^run\s+mcp_([a-z\d-]+)_(.+)$/i.exec(title) ?? []
  if (mcpServer && tool) return { toolName: tool, title: tool, input, isSubagentTask: false, mcpServer }

  const words = [name || withoutRun(title), withoutRun(title)]
  const plain = { toolName: words[0] || 'Tool', title: title || name || 'Tool', input, isSubagentTask: false }
  const isInvocation = words.includes('invoke_subagent')
  const isDescribed = textOf(input.Prompt) !== undefined && (textOf(input.Role) ?? textOf(input.TypeName)) !== undefined
  if (isInvocation || isDescribed) return helper(input)
  const meta = recordOf(call._meta)
  const hint = recordOf((recordOf(meta?.antigravity) ?? recordOf(meta?.agy))?.swarm)
  const isSwarm = [...words, trimmedTextOf(hint?.tool)].includes('swarm')
  return isSwarm && trimmedTextOf(input.action)?.toLowerCase() === 'add' ? swarm(input) : plain
}

/** The agent's list of steps is a tool of its own, which is shown as a plan. */
export const isUpdateStepsToolCall = ({ name, title }: JsonRecord): boolean =>
  [name, title].some((word) => withoutRun(textOf(word) ?? '') === 'update_steps')

export const toolInput = ({ input, rawInput }: JsonRecord): JsonRecord => recordOf(rawInput) ?? recordOf(input) ?? {}

/** The file that a tool works on; agents have several names for it. */
export const targetPath = ({ Path, path, file_path: file, TargetFile }: JsonRecord): string =>
  trimmedTextOf(Path ?? path ?? file ?? TargetFile) ?? ''

/** Agents name files in the input of a tool, in its locations and in the changes that they show. */
export function touchedPaths(call: JsonRecord): string[] {
  const shown = listOf(call.content, recordOf)
    .map((item) => recordOf(item.content) ?? item)
    .flatMap((item) => [item, ...listOf(item.changes, recordOf)])
  const records = [...listOf(call.locations, recordOf), ...shown]
  const named = records.flatMap((record) => [record.path, record.oldPath])
  return [...new Set([targetPath(toolInput(call)), ...named].flatMap((name) => trimmedTextOf(name) ?? []))]
}

/** Titles say what is done: "Running update_steps". */
const withoutRun = (title: string) => title.trim().replace(/^(?:run|running)\s+([\w-]+)$/i, '$1')

function helper(input: JsonRecord): AcpToolClassification {
  const description = trimmedTextOf(input.Role ?? input.description) ?? 'Subagent task'
  const task = {
    prompt: trimmedTextOf(input.Prompt ?? input.prompt) ?? '',
    description,
    subagent_type: trimmedTextOf(input.TypeName ?? input.subagent_type) ?? 'self',
    ...modelOf(input.Model ?? input.model),
  }
  return { toolName: 'Task', title: description, input: { ...input, ...task }, isSubagentTask: true }
}

/** Several helpers with the same task. */
function swarm(input: JsonRecord): AcpToolClassification {
  const tasks = Array.isArray(input.tasks) ? input.tasks.length : 0
  const count = tasks || Math.max(1, Math.floor(numberOf(input.n) ?? 1))
  const name = trimmedTextOf(input.name)
  const many = name ? `Swarm @${name}-1..${count}` : `Swarm (${count} workers)`
  const title = count > 1 ? many : name ? `Swarm @${name}` : 'Swarm worker'
  const task = {
    prompt: trimmedTextOf(input.brief ?? input.prompt) ?? '',
    description: title,
    subagent_type: 'swarm',
    worker_count: count,
    ...(name && { swarm_name: name }),
    ...modelOf(input.model),
  }
  return { toolName: 'Task', title, input: { ...input, ...task }, isSubagentTask: true }
}

function modelOf(value: unknown) {
  const model = normalizeAcpModelId(value)
  return model && { model }
}
