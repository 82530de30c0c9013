/** What the harness does, and a few limits. Every part of it can be switched off. */
export interface HarnessConfig {
  /** False: the harness registers nothing. */
  readonly enabled: boolean
  readonly compactPreserve: boolean
  readonly memTrace: boolean
  readonly postCompactRestore: boolean
  readonly knowledgeRecall: boolean
  readonly obsMask: boolean
  /** What voiding the model's cache costs, in percent. From 100 on there is none to lose. */
  readonly obsMaskCacheCPct: number
  readonly editGround: boolean
  readonly depSync: boolean
  readonly toolPulse: boolean
  readonly pmCoder: boolean
  readonly faithCheck: boolean
  readonly memoryTools: boolean
  /** Without it the ledger's usual place. */
  readonly memoryLogPath?: string
  readonly tccGuard: boolean
  readonly multiRepoDiscovery: boolean
  readonly gitSnapshot: boolean
  readonly workspaceIndex: boolean
  /** For a session whose provider tells none. */
  readonly contextWindowTokens: number
  /** Of one turn; 0 or less is no limit. */
  readonly maxTurnSteps: number
  readonly dynamicTools: boolean
  readonly prefixFreeze: boolean
  readonly ackNotification: boolean
  readonly diskToolSpill: boolean
  readonly persistentStores: boolean
  readonly conversationSearch: boolean
  readonly toolEfficiencyPrompt: boolean
  readonly streamLoopGuard: boolean
  /** Reasoning of one step above which the model is reminded; 0 or less never. */
  readonly longReasoningThresholdTokens: number
  readonly longReasoningDelayCalls: number
  readonly fileOperationLocks: boolean
  readonly tieredModelRouting: boolean
  readonly fastModelId?: string
  readonly degenerateQuestionGuard: boolean
  readonly mcpTwoStepApproval: boolean
  readonly situationalRoutingPrompt: boolean
  readonly lspTools: boolean
  readonly programmaticBatchTool: boolean
  readonly hostShellSandbox: boolean
  /** In bytes. */
  readonly maxShellOutputBytes: number
  readonly brevletSidecarMode: 'off' | 'shadow' | 'active'
  /** How full the window is when Agent Tavik opens a new epoch. */
  readonly tavikEpochPressureRatio: number
  readonly tavikStepZeroProbes: boolean
}

type Environment = Readonly<Record<string, string | undefined>>
type FieldOf<Value> = {
  [Name in keyof HarnessConfig]-?: HarnessConfig[Name] extends Value ? Name : never
}[keyof HarnessConfig]

type Switch = Exclude<FieldOf<boolean>, 'enabled'>
type Limit = Exclude<FieldOf<number>, 'tavikEpochPressureRatio'>

/** Switches with their variable and what they are without it. */
const switches: Readonly<Record<Switch, readonly [variable: string, usual: boolean]>> = {
  compactPreserve: ['VX_EXP_COMPACT_PRESERVE', true],
  memTrace: ['VX_EXP_MEMTRACE', true],
  postCompactRestore: ['VX_POST_COMPACT_RESTORE', true],
  knowledgeRecall: ['VX_KNOWLEDGE_RECALL', true],
  obsMask: ['VX_EXP_OBS_MASK', true],
  editGround: ['VX_EXP_EDIT_GROUND', true],
  depSync: ['VX_EXP_DEP_SYNC', true],
  toolPulse: ['VX_EXP_TOOLPULSE', true],
  pmCoder: ['VX_EXP_PMCODER', true],
  faithCheck: ['VX_EXP_FAITH_CHECK', true],
  memoryTools: ['VX_MEMORY_TOOLS', true],
  tccGuard: ['VX_TCC_GUARD', true],
  multiRepoDiscovery: ['', true],
  gitSnapshot: ['', true],
  workspaceIndex: ['VX_WORKSPACE_INDEX', false],
  dynamicTools: ['VX_DYNAMIC_TOOLS', true],
  prefixFreeze: ['VX_PREFIX_FREEZE', true],
  ackNotification: ['VX_ACK_NOTIFICATION', true],
  diskToolSpill: ['VX_DISK_TOOL_SPILL', true],
  persistentStores: ['VX_PERSISTENT_STORES', true],
  conversationSearch: ['VX_CONVERSATION_SEARCH', true],
  toolEfficiencyPrompt: ['VX_TOOL_EFFICIENCY_PROMPT', true],
  streamLoopGuard: ['VX_STREAM_LOOP_GUARD', true],
  fileOperationLocks: ['VX_FILE_OPERATION_LOCKS', true],
  tieredModelRouting: ['VX_TIERED_MODEL_ROUTING', true],
  degenerateQuestionGuard: ['VX_DEGENERATE_QUESTION_GUARD', true],
  mcpTwoStepApproval: ['VX_MCP_TWO_STEP_APPROVAL', true],
  situationalRoutingPrompt: ['VX_SITUATIONAL_ROUTING_PROMPT', true],
  lspTools: ['VX_LSP_TOOLS', true],
  programmaticBatchTool: ['VX_PROGRAMMATIC_BATCH_TOOL', true],
  hostShellSandbox: ['VX_HOST_SHELL_SANDBOX', false],
  tavikStepZeroProbes: ['VX_TAVIK_STEP_ZERO', true],
}

const limits: Readonly<Record<Limit, readonly [string, number]>> = {
  obsMaskCacheCPct: ['VX_EXP_OBS_MASK_C_PCT', 10],
  contextWindowTokens: ['', 200_000],
  maxTurnSteps: ['VX_HARNESS_MAX_TURN_STEPS', 80],
  longReasoningThresholdTokens: ['VX_LONG_REASONING_THRESHOLD_TOKENS', 8000],
  longReasoningDelayCalls: ['VX_LONG_REASONING_DELAY_CALLS', 1],
  maxShellOutputBytes: ['VX_MAX_SHELL_OUTPUT_BYTES', 2 ** 31],
}

const usualPressure = 0.75

/** An option goes before its variable. Whatever is resolved already stays as it is. */
export function resolveHarnessConfig(
  options: Partial<HarnessConfig> = {},
  environment: Environment = process.env,
): HarnessConfig {
  const fastModelId = options.fastModelId ?? environment.VX_FAST_MODEL_ID?.trim()
  const sidecar = environment.VX_BREVLET_SIDECAR_MODE?.trim().toLowerCase() === 'off' ? 'off' : 'shadow'
  const pressure = options.tavikEpochPressureRatio
  return {
    enabled: options.enabled ?? !readBooleanFlag(environment, 'VX_HARNESS_DISABLE_ALL', false),
    ...resolveAll<Switch, boolean>(switches, options, (variable, usual) =>
      readBooleanFlag(environment, variable, usual),
    ),
    ...resolveAll<Limit, number>(limits, options, (variable, usual) => readIntegerFlag(environment, variable, usual)),
    ...(options.memoryLogPath !== undefined && { memoryLogPath: options.memoryLogPath }),
    ...((fastModelId || options.fastModelId !== undefined) && { fastModelId }),
    brevletSidecarMode: options.brevletSidecarMode ?? sidecar,
    tavikEpochPressureRatio: pressure !== undefined && pressure >= 0.05 && pressure <= 0.95 ? pressure : usualPressure,
  }
}

function resolveAll<Name extends string, Value>(
  fields: Readonly<Record<Name, readonly [variable: string, usual: Value]>>,
  options: Partial<Record<Name, Value>>,
  read: (variable: string, usual: Value) => Value,
): Record<Name, Value> {
  const names = Object.keys(fields) as Name[]
  return Object.fromEntries(
    names.map((name) => [name, options[name] ?? read(fields[name][0], fields[name][1])]),
  ) as Record<Name, Value>
}

export function readBooleanFlag(environment: Environment, name: string, usual: boolean): boolean {
  const value = environment[name]?.trim().toLowerCase() ?? ''
  if (['1', 'true', 'yes', 'on'].includes(value)) return true
  return ['0', 'false', 'no', 'off'].includes(value) ? false : usual
}

/** The number that the text begins with. */
export function readIntegerFlag(environment: Environment, name: string, usual: number): number {
  const value = Number.parseInt(environment[name] ?? '', 10)
  return Number.isNaN(value) ? usual : value
}
