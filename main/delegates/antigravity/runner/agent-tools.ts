import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { projectAcpPlanSteps } from '../protocol/plan.ts'
import { normalizeAcpModelId } from '../protocol/session-config.ts'
import {
  type AcpToolClassification,
  classifyAcpToolCall,
  isUpdateStepsToolCall,
  targetPath,
  toolInput,
  touchedPaths,
} from '../protocol/tool-call.ts'
import { collectAcpToolDiffs, extractToolEnd, truncateMiddleUtf8 } from '../protocol/tool-output.ts'
import { readAntigravityTranscript } from '../protocol/transcript-model.ts'
import type { WorkspaceFiles } from '../protocol/workspace-files.ts'
import type { AcpPlanProjection, AcpToolActivity } from '../runner-events.ts'

export interface AgentToolsOptions {
  readonly onTool: (tool: AcpToolActivity) => void
  readonly onPlan: (plan: AcpPlanProjection) => void
  readonly files: Pick<WorkspaceFiles, 'takeDiff'>
  /** Where the agent keeps its own logs, if that is known. */
  readonly home?: string
}

interface OpenTool {
  /** All that the agent has told of the call. */
  call: JsonRecord
  readonly about: Omit<AcpToolActivity, 'status' | 'outputText' | 'diffText'>
  /** The agent's list of steps isn't shown as a tool. */
  readonly isSteps: boolean
  /** The turn that it ends with; null for what may go on. */
  readonly turn: number | null
  output: string
  /** The session of the helper that does the work. */
  helper?: string
}

type FinalStatus = Exclude<AcpToolActivity['status'], 'started' | 'progress'>

/** The tools that an agent has in hand. */
export class AgentTools {
  readonly #options: AgentToolsOptions
  readonly #tools = new Map<string, OpenTool>()
  #count = 0
  #lastPlan = ''

  constructor(options: AgentToolsOptions) {
    this.#options = options
  }

  /** Whether any may outlive its turn. */
  get goOn(): boolean {
    return [...this.#tools.values()].some(({ turn }) => turn === null)
  }

  /** What the agent has told of a call that is open. */
  findCall(toolCallId: string): JsonRecord | undefined {
    return this.#tools.get(toolCallId)?.call
  }

  start(call: JsonRecord, turn: number | null): void {
    const toolCallId = trimmedTextOf(call.toolCallId) ?? `agy_tool_${++this.#count}`
    const { input, ...found } = classifyAcpToolCall(call)
    const executedModel = normalizeAcpModelId(input.model ?? input.Model)
    // A message to a helper that has finished sets it to work again.
    const recipient = found.toolName === 'send_message' ? trimmedTextOf(input.Recipient ?? input.recipient) : undefined
    const revived = recipient && !this.#findHelper(recipient) ? recipient : undefined
    const about = revived ? revivedHelper(revived) : { ...found, label: describeCall(call, { input, ...found }) }
    const isSteps = isUpdateStepsToolCall(call)
    const tool: OpenTool = {
      call,
      isSteps,
      output: '',
      helper: revived,
      about: { toolCallId, ...about, ...(executedModel && { executedModel }) },
      turn: about.isSubagentTask ? null : turn,
    }
    this.#tools.set(toolCallId, tool)
    if (isSteps) this.showPlan(call)
    else this.#tell(tool, 'started')
    // Of a quick one the agent tells beginning and end at once.
    if (finalStatus(call.status)) this.update({ ...call, toolCallId, sessionUpdate: 'tool_call_update' })
  }

  update(update: JsonRecord): void {
    const tool = this.#tools.get(trimmedTextOf(update.toolCallId) ?? '')
    if (!tool) return // it has ended
    const told = Object.entries(update).filter(([, value]) => value !== undefined && value !== null)
    tool.call = { ...tool.call, ...Object.fromEntries(told) }
    const status = finalStatus(update.status)
    if (tool.isSteps) {
      this.showPlan(tool.call)
      if (status) this.#tools.delete(tool.about.toolCallId)
      return
    }
    const found = collectAcpToolDiffs(update.content ?? update.chunk, update.rawOutput ?? update.data)
    const kind = textOf(tool.call.kind) ?? ''
    const { errorMessage, exitCode, hasFailed } = extractToolEnd(update, { name: tool.about.toolName, kind }, found.raw)
    const isWhole = update.sessionUpdate === 'tool_call_update'
    tool.output = truncateMiddleUtf8(isWhole ? found.text || errorMessage || tool.output : tool.output + found.raw)
    tool.helper = helperIn(update) ?? tool.helper
    if (!status && !hasFailed) {
      this.#tell(tool, 'progress', { diffText: found.diff })
      return
    }
    const written = this.#options.files.takeDiff(found.filePath || targetPath(toolInput(tool.call)))
    const diffText = hasFailed ? '' : found.diff || written
    this.#close(tool, hasFailed ? 'failed' : (status ?? 'completed'), { diffText, exitCode })
  }

  /** A helper has told something of itself. */
  updateHelper(update: JsonRecord): void {
    const id = trimmedTextOf(update.conversationId ?? update.conversation_id ?? update.subagentId ?? update.sessionId)
    const tool = id ? this.#findHelper(id) : undefined
    const state = recordOf(update.state)
    const rest = state?.state === 'idle' ? (state.stopReason ?? 'completed') : undefined
    const status = finalStatus(update.status ?? rest)
    if (!tool || !(status || update.sessionUpdate === 'subagent_completed')) return
    tool.output = textOf(update.reply ?? update.output) ?? tool.output
    this.#close(tool, status ?? 'completed')
  }

  /** Closes those that the agent has left open, in one turn or at all. `reason` stands in for output that never came. */
  settle(status: FinalStatus, { turn, reason = '' }: { readonly turn?: number; readonly reason?: string } = {}): void {
    for (const tool of this.#tools.values()) {
      if (turn !== undefined && tool.turn !== turn) continue
      tool.output ||= reason
      this.#close(tool, status)
    }
  }

  showPlan(update: JsonRecord): void {
    const plan = projectAcpPlanSteps(update)
    if (!plan || plan.signature === this.#lastPlan) return
    this.#lastPlan = plan.signature
    this.#options.onPlan(plan)
  }

  #close(tool: OpenTool, status: FinalStatus, more?: Partial<AcpToolActivity>): void {
    this.#tools.delete(tool.about.toolCallId)
    if (tool.isSteps) return
    const executedModel = tool.helper && readAntigravityTranscript(this.#options.home, tool.helper)
    this.#tell(tool, status, { ...more, ...(executedModel && { executedModel }) })
  }

  #tell({ about, helper, output }: OpenTool, status: AcpToolActivity['status'], more?: Partial<AcpToolActivity>): void {
    const outputText = truncateMiddleUtf8(output)
    this.#options.onTool({ ...about, status, outputText, diffText: '', childSessionId: helper, ...more })
  }

  #findHelper(id: string): OpenTool | undefined {
    return [...this.#tools.values()].find(({ helper }) => helper === id)
  }
}

const revivedHelper = (id: string) => ({
  toolName: 'Task',
  title: `Revived subagent (${id.slice(0, 12)})`,
  label: `Task revive: ${id}`,
  isSubagentTask: true,
  revived: true as const,
})

/** Agents have names of their own for what people know by these. */
const knownKinds: Readonly<Record<string, string>> = { edit: 'Edit', read: 'Read' }

function describeCall(call: JsonRecord, { input, isSubagentTask, toolName }: AcpToolClassification): string {
  if (isSubagentTask) return `${toolName} ${textOf(input.subagent_type)}: ${textOf(input.description)}`
  const command = trimmedTextOf(input.CommandLine ?? input.command)
  if (command) return call.kind === 'execute' ? command : `${toolName} ${command}`
  const [file] = touchedPaths(call)
  if (file) return `${knownKinds[textOf(call.kind) ?? ''] ?? toolName} ${file}`
  return Object.keys(input).length > 0 ? `${toolName} ${JSON.stringify(input)}` : toolName
}

/** The session of the helper that an update names. */
function helperIn({ content, rawOutput }: JsonRecord): string | undefined {
  const output = recordOf(rawOutput)
  const shown = listOf([content].flat(), recordOf).find(({ type }) => type === 'session')
  return trimmedTextOf(output?.conversation_id ?? output?.conversationId ?? output?.subagentId ?? shown?.sessionId)
}

const finalStatus = (status: unknown): FinalStatus | undefined =>
  finalStatuses[textOf(status)?.trim().toLowerCase() ?? '']

const finalStatuses: Readonly<Record<string, FinalStatus>> = {
  completed: 'completed',
  done: 'completed',
  end_turn: 'completed',
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
}
