/*
 * Turns the outside coding agents that are enabled into tools that a model can call, and connects
 * or disconnects them as one namespace. Each tool pairs a schema with an `execute` that reads the
 * loosely typed input into a task, hands it to the agent's manager together with the call's abort
 * signal, and waits for the run to end. The result then goes back as JSON text with a little
 * metadata. Nothing is kept between calls: a change of settings reaches the registry only when the
 * sync runs again.
 */
import type { JsonSchema } from '#platform/engine/index.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import { booleanOf, type JsonRecord, numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { DynamicNamespace, DynamicTool, DynamicToolRegistry } from '../tools/dynamic-tools.ts'
import type { ClaudeDelegateRunResult, ClaudeDelegateTaskInput } from './claude/claude-delegate.ts'
import type { DelegateManager, DelegateResult, DelegateTask } from './manager.ts'

/** Those that this computer may have. */
export interface ExternalAgents {
  /**
   * A manager that is absent counts the same as one whose config has `enabled` off: no tool is
   * built for it.
   */
  readonly claude?: DelegateManager<ClaudeDelegateTaskInput, ClaudeDelegateRunResult>
  readonly antigravity?: DelegateManager<AntigravityToolTask, AntigravityToolResult>
}

/**
 * Adds to the common task what only this agent's tool passes on. The types come from the lists
 * below, so a new word there reaches the type, the schema and the check of the input together.
 */
interface AntigravityToolTask extends DelegateTask {
  readonly effort?: (typeof efforts)[number]
  readonly executionMode?: (typeof executionModes)[number]
}
interface AntigravityToolResult extends DelegateResult {
  readonly outputTokens?: number
  readonly thoughtTokens?: number
}

/**
 * Order matters to nobody but the reader of the schema; spelling does, since input is compared
 * with these words exactly.
 */
const efforts = ['low', 'medium', 'high', 'xhigh', 'max'] as const
const executionModes = ['default', 'accept-edits', 'auto', 'plan'] as const
const permissionModes = ['default', 'acceptEdits', 'plan'] as const

/** Offers models the agents that are switched on, each with a tool of its own, and nothing when none is. */
export async function syncExternalDelegateTools(
  registry: Pick<DynamicToolRegistry, 'connectNamespace' | 'disconnectNamespace'>,
  agents: ExternalAgents,
): Promise<void> {
  // The config is read afresh here, so this has to run again after an agent is switched on or off.
  const tools = buildExternalAgentsNamespace(agents)
  // Connecting and disconnecting must use the same namespace name, or tools of agents since
  // switched off would stay on offer.
  if (tools) await registry.connectNamespace(tools)
  else await registry.disconnectNamespace(EXTERNAL_AGENTS)
}

export function buildExternalAgentsNamespace({ antigravity, claude }: ExternalAgents): DynamicNamespace | undefined {
  const offered = [
    ...(claude?.getConfig().enabled ? [{ title: 'Claude Code', tool: claudeTool(claude) }] : []),
    ...(antigravity?.getConfig().enabled ? [{ title: 'Google Antigravity', tool: antigravityTool(antigravity) }] : []),
  ]
  // Gives undefined and not a namespace with an empty tool list, because the sync above takes
  // undefined as the sign to disconnect.
  if (offered.length === 0) return
  // With only Antigravity enabled this gives `external_agents.delegate_antigravity (Google
  // Antigravity)`; with both, Claude Code comes first and a comma parts them.
  const list = offered.map(({ title, tool }) => `${EXTERNAL_AGENTS}.${tool.name} (${title})`).join(', ')
  return {
    namespace: EXTERNAL_AGENTS,
    description: 'Opt-in local external coding agent delegates (Claude Code and/or Google Antigravity).',
    instructions: `Available external coding delegates: ${list}. Pass a self-contained prompt and optional worktree: true for isolated git worktree mutations.`,
    requireApprovalByDefault: false,
    tools: offered.map(({ tool }) => tool),
  }
}

const claudeTool = (claude: NonNullable<ExternalAgents['claude']>): DynamicTool => ({
  name: 'delegate_claude',
  description:
    "Delegate a scoped coding or analysis task to local Claude Code via the Claude Agent SDK. Streams live progress into Desktop's Subagent Drawer and bridges tool approvals to the user.",
  inputSchema: schemaOf('Claude', 'Claude Code', 'ext_claude_*', {
    model: text("Optional Claude model override (e.g. 'claude-sonnet-4-6' or 'claude-opus-4-6')."),
    maxBudgetUsd: { type: 'number', description: 'Optional per-task USD spend cap override.' },
    maxTurns: { type: 'number', description: 'Optional maximum agentic turn cap override.' },
    permissionMode: choice(permissionModes, "Optional permission mode override ('default', 'acceptEdits', or 'plan')."),
  }),
  // Rejects when the prompt is blank or the run can't begin. A run that began and failed still
  // resolves, with `ok` false and its error in the answer.
  async execute(input, { cwd, sessionID, signal }) {
    // The folder and the parent session come from the call, not from the model's input. Fields of
    // the input that aren't picked by name here or in `readTask` never reach the manager, so a new
    // option must be added both to the schema and to this reading.
    const task = {
      ...readTask('delegate_claude', 'Claude Code delegate', input),
      cwd,
      parentSessionId: sessionID,
      maxBudgetUsd: numberOf(input.maxBudgetUsd),
      maxTurns: numberOf(input.maxTurns),
      permissionMode: oneOf(permissionModes, input.permissionMode),
    }
    // Takes the session id out under the name that the model will see, and parts cost and turns
    // from the rest, since `answer` expects them as figures of their own.
    const { agentSessionId: claudeSessionId, costUsd, turns, ...result } = await claude.runTask(task, signal)
    return answer(result, 'claude-sdk', { claudeSessionId }, { costUsd, turns })
  },
})

const antigravityTool = (antigravity: NonNullable<ExternalAgents['antigravity']>): DynamicTool => ({
  name: 'delegate_antigravity',
  description:
    "Delegate a scoped coding, verification, or debugging task to local Google Antigravity (`agy acp`). Streams live progress into Desktop's Subagent Drawer and bridges approvals and questions.",
  inputSchema: schemaOf('Antigravity', 'Google Antigravity', 'ext_agy_*', {
    model: text("Optional Antigravity model override (e.g. 'gemini-4-neon', 'gemini-4-carbon', 'orchestrator')."),
    effort: choice(efforts, "Optional reasoning effort ('low', 'medium', 'high', 'xhigh', or 'max')."),
    executionMode: choice(
      executionModes,
      "Optional execution mode override ('default', 'accept-edits', 'auto', or 'plan').",
    ),
  }),
  async execute(input, { cwd, sessionID, signal }) {
    // An effort or mode that isn't in its list becomes undefined and doesn't fail the call.
    const task = {
      ...readTask('delegate_antigravity', 'Antigravity delegate', input),
      cwd,
      parentSessionId: sessionID,
      effort: oneOf(efforts, input.effort),
      executionMode: oneOf(executionModes, input.executionMode),
    }
    const { agentSessionId: agySessionId, ...result } = await antigravity.runTask(task, signal)
    // The two counts also stay in `result`, which does no harm: `answer` picks its fields by name,
    // so they are told only once.
    const { outputTokens, thoughtTokens } = result
    return answer(result, 'antigravity-acp', { agySessionId }, { outputTokens, thoughtTokens })
  },
})

const text = (description: string) => ({ type: 'string', description }) as const
/**
 * Copies the list, so that the schema holds an array of its own and not the shared readonly one.
 */
const choice = (values: readonly string[], description: string) => ({ ...text(description), enum: [...values] })
/**
 * Returns the matching entry of the list and not the input, which gives the narrow type without a
 * cast. `xhigh` is found, `XHIGH` or a number gives undefined.
 */
const oneOf = <Value extends string>(values: readonly Value[], given: unknown) =>
  values.find((value) => value === given)

const schemaOf = (
  short: string,
  name: string,
  ids: string,
  more: Readonly<Record<string, JsonSchema>>,
): JsonSchema => ({
  type: 'object',
  required: ['description', 'prompt'],
  additionalProperties: false,
  properties: {
    description: text(`Short 3-8 word summary of the task delegated to ${name}.`),
    prompt: text(`Full self-contained instructions, acceptance criteria, and file pointers for ${name}.`),
    worktree: {
      oneOf: [{ type: 'boolean' }, { type: 'string' }],
      description: `Set true (or a branch name) to isolate ${short}'s edits inside a dedicated git worktree.`,
    },
    sessionId: text(`Optional existing ${ids} subagent ID to resume an earlier ${short} delegate session.`),
    ...more,
  },
})

/** What has the wrong type counts as not said. */
function readTask(tool: string, title: string, input: JsonRecord) {
  // Blank text is refused like a missing prompt, before any run is started.
  const prompt = trimmedTextOf(input.prompt)
  if (!prompt) throw new Error(`${tool} requires a non-empty \`prompt\`.`)
  // The description falls back to the tool's title although the schema requires one, as a model
  // may leave it out. For `worktree`, the text `false` gives false, `tidy` stays as a branch name,
  // and 1 gives undefined, which leaves the choice to the agent's settings.
  return {
    prompt,
    description: trimmedTextOf(input.description) ?? title,
    model: textOf(input.model),
    sessionId: textOf(input.sessionId),
    worktree: flagOrText(input.worktree),
  }
}

/** Small models write a flag as text. Nobody calls a branch so. */
const flagOrText = (value: unknown) =>
  value === 'true' || (value === 'false' ? false : (booleanOf(value) ?? textOf(value)))

/** What isn't known is left out. */
function answer(
  { cwd, error, ok, reply, status, subagentId, worktreePath }: Omit<DelegateResult, 'agentSessionId'>,
  runtime: string,
  session: JsonRecord,
  figures: JsonRecord,
) {
  // The order of keys here is their order in the text. `JSON.stringify` drops those that are
  // undefined, such as a missing worktree path, but keeps null, so an unknown agent session shows
  // as null. An empty error is turned into undefined to drop out too; an empty reply stays.
  const told = { ok, subagentId, ...session, status, cwd, worktreePath, ...figures, reply, error: error || undefined }
  // The model reads the whole result as text indented by two spaces; the metadata repeats only the
  // run's id and status and names the runtime.
  return { text: JSON.stringify(told, null, 2), metadata: { subagentId, status, runtime } }
}
