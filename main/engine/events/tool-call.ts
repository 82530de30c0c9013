import { foldToolName, type ResultPart, toldOfRunning } from '#platform/engine/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { notRun } from '#shared/text/not-run.ts'
import { textForPeople } from '../../harness/core/tool-results.ts'
import type { EngineHostContext, TrackedToolCall } from '../context.ts'

/** What a tool call is about, in words for people. */
export interface ToolCallDescription {
  readonly name: string
  readonly command: string
  readonly filePath: string
  /** The task, when the call starts a subagent; `sessionId` is filled in once somebody works on it. */
  readonly subagent?: { agent: string; description: string; prompt: string; sessionId: string }
}

/** How a call is worded: a verb, and the argument that says most. Calls without one are worded by `bare`. */
const wordings: Record<string, { verb: string; about?: string; bare?: string }> = {
  read: { verb: 'Read' },
  edit: { verb: 'Edit' },
  write: { verb: 'Write' },
  patch: { verb: 'Patch', bare: 'Apply patch' },
  glob: { verb: 'Glob', about: 'pattern' },
  grep: { verb: 'Grep', about: 'pattern' },
  websearch: { verb: 'WebSearch', about: 'query' },
  webfetch: { verb: 'WebFetch', about: 'url' },
  memory_remember: { verb: 'memory_remember', about: 'key' },
}

export function describeToolCall(called: string, input: JsonRecord): ToolCallDescription {
  const name = foldToolName(called)
  if (name === 'call_dynamic_tool') return describeGatewayCall(input)
  const field = (...keys: string[]) => keys.map((key) => trimmedTextOf(input[key])).find(Boolean) ?? ''
  const filePath = field('filePath', 'file_path', 'path', 'directory')
  const wording = wordings[name]
  if (wording) {
    const { verb, about, bare = verb } = wording
    const object = about ? field(about) : filePath
    return { name, filePath, command: object ? `${verb} ${object}` : bare }
  }
  if (name === 'shell' || name === 'bash') return { name, filePath: '', command: field('command') || 'shell' }
  const about = filePath || field('query', 'url', 'description')
  const command = [name, about].filter(Boolean).join(' ')
  if (name !== 'subagent')
    return { name, filePath, command: [command, ...argumentLines(name, input, about)].join('\n') }
  const task = { agent: field('agent') || 'general', description: field('description') || 'Subagent' }
  return { name, filePath, command, subagent: { ...task, prompt: field('prompt'), sessionId: '' } }
}

/** The page has words for these, and knows them by a command that says nothing more. */
const wordedByPage =
  /^(?:question|todowrite|read_pdf|tavik_ledger|memory_\w+|search_conversations|(?:\w+_)?delegate_\w+)$/

const longestArgument = 2000

/** What else was sent. Whoever has allowed a tool for good can see it only here. */
function argumentLines(name: string, input: JsonRecord, told: string): string[] {
  if (wordedByPage.test(name)) return []
  return Object.entries(input).flatMap(([key, value]) => {
    if (value === undefined || (told && trimmedTextOf(value) === told)) return []
    const text = textOf(value)?.slice(0, longestArgument)
    const line = `${key}: ${text === undefined || text.includes('\n') ? JSON.stringify(text ?? value) : text}`
    return line.length > longestArgument ? `${line.slice(0, longestArgument - 1)}…` : line
  })
}

/** Tools that the model isn't told of at once are called through another one, which people needn't know of. */
function describeGatewayCall(input: JsonRecord): ToolCallDescription {
  const gateway = 'call_dynamic_tool'
  const tool = trimmedTextOf(input.toolName)
  if (!tool || tool === gateway) return { name: gateway, command: gateway, filePath: '' }
  const { namespace, toolName: _, ...others } = input
  const called = describeToolCall(tool, recordOf(input.arguments) ?? others)
  if (called.subagent) return called
  const server = trimmedTextOf(namespace)
  return { ...called, name: gateway, command: server ? `${server}.${called.command}` : called.command }
}

export interface ToolCallEnd {
  readonly ok: boolean
  /** Somebody has refused it, and the output says why. */
  readonly isRefused: boolean
  readonly exit: number
  readonly timedOut: boolean
  /** What the tool said or, when it has changed files, the diff. */
  readonly output: string
  /** The session of the subagent that the call has started. */
  readonly sessionId: string
}

export function toolCallEnd({
  content = [],
  metadata = {},
  error,
}: {
  readonly content?: readonly ResultPart[]
  readonly metadata?: JsonRecord
  readonly error?: { readonly message: string }
}): ToolCallEnd {
  const exit = numberOf(metadata.exit) ?? 0
  // It is told beside the output.
  const refusal = refusalForPeople(error?.message, textOf(metadata.refusedBy))
  const said =
    planIn(metadata) ??
    textForPeople(textIn(content), metadata)
      .replace(new RegExp(`(?:^|\\n)\\[exit code: ${exit}\\]$`), '')
      .replace(toldOfRunning, startedInBackground)
  return {
    ok: !error,
    isRefused: refusal !== undefined,
    exit: error ? 1 : exit,
    timedOut: metadata.timeout === true,
    output:
      refusal ||
      cutOutput(textOf(metadata.diff) || said) ||
      (error ? textForPeople(error.message, metadata) || 'Tool failed.' : ''),
    sessionId: trimmedTextOf(metadata.sessionID) ?? '',
  }
}

const startedInBackground = 'Started in the background. The chat info shows and stops it, under “Active Work”.'

/** Why a call didn't run at all; nothing for one that has failed. What the model reads would tell people little. */
function refusalForPeople(message: string | undefined, refusedBy: string | undefined): string | undefined {
  if (message === undefined || !refusedBy) return
  const isForReaders = refusedBy === 'role' || /^Permission denied: (?:edit|write|patch|shell)\b/.test(message)
  if (refusedBy === 'user') return notRun + message.replace('The user rejected this action.', 'You said no.')
  if (isForReaders) return `${notRun}The agent may only read.`
  return refusedBy === 'rule' ? notRun + message : `${notRun}The agent has to find another way.\n\n${message}`
}

/** The steps that the agent has planned, and how far it is with them. */
function planIn({ todos }: JsonRecord): string | undefined {
  const steps = listOf(todos, recordOf)
  if (steps.length === 0) return
  const done = steps.filter(({ status }) => status === 'completed').length
  const lines = steps.map(({ content, status }) => `${planMarks[textOf(status) ?? ''] ?? '○'} ${textOf(content)}`)
  return [`${done} of ${steps.length} done`, '', ...lines].join('\n')
}

const planMarks: Record<string, string> = { completed: '✓', in_progress: '→', cancelled: '✗' }

const longestOutput = 32_768

const textIn = (content: readonly ResultPart[]): string =>
  content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')

const cutOutput = (text: string): string =>
  text.length > longestOutput ? `${text.slice(0, longestOutput)}\n…(truncated)` : text

/** A call as one entry of a timeline; without an end it still runs. */
export function toolCallItem(
  { id, name, command, filePath, subagent }: ToolCallDescription & { readonly id: string },
  end: ToolCallEnd | undefined,
  time: Pick<ActivityItem, 'startedAtMs' | 'durationMs'>,
): ActivityItem {
  const item = { id, running: !end, ...time }
  if (name === 'read' && !end?.isRefused)
    return {
      ...item,
      kind: 'view',
      path: filePath || 'file',
      found: end?.ok ?? true,
      ...(end?.ok === false && { output: end.output }),
    }
  const output = end?.output ?? ''
  if (subagent) {
    const { agent, description } = subagent
    const status = !end ? 'running' : end.ok ? 'completed' : 'failed'
    return { ...item, kind: 'subagent', agent, description, status, output, subagentId: end?.sessionId || undefined }
  }
  return { ...item, kind: 'command', command, exit: end?.exit ?? null, timedOut: end?.timedOut ?? false, output }
}

interface CallEvent {
  readonly id: string
  readonly name: string
  readonly input?: JsonRecord
}

/** Remembers a call until its end, which doesn't repeat what it is about. */
export function beginToolCall(
  ctx: EngineHostContext,
  calls: Map<string, TrackedToolCall>,
  { id, name, input = {} }: CallEvent,
): TrackedToolCall {
  const call = { id, ticket: ctx.nextTicket++, startedAtMs: Date.now(), ...describeToolCall(name, input) }
  calls.set(id, call)
  return call
}

/** A call whose arguments can't be read ends without having begun. */
export function endToolCall(
  ctx: EngineHostContext,
  calls: Map<string, TrackedToolCall>,
  event: CallEvent,
): TrackedToolCall {
  const call = calls.get(event.id) ?? beginToolCall(ctx, calls, event)
  calls.delete(event.id)
  return call
}
