/*
 * Lists the modules of the agent with their rights, tools and dependencies, and gives the schemas
 * by which profiles choose among them. Short specs pass through `defineTavikModule`, which settles
 * each open field from role and tier, and the default ids are then filtered from the result. All
 * this happens on import, so a spec that breaks the rules of its role stops the import instead of
 * failing later. The profile schemas check shape only and don't look ids up in the list.
 */
import { Schema } from 'effect'

/** What a module may do within a step. Only controllers grant or refuse anything, and judges change nothing. */
export type TavikStepRole = 'Operation' | 'Judgment' | 'Session' | 'Controller'

/**
 * How a module is loaded: as part of the agent's loop, as a tool that the model always has, as one behind the gateway, only
 * when it is switched on, or as part of the pages.
 */
export type TavikTier = 'Core' | 'Tier1' | 'Tier2' | 'OptIn' | 'Surface'

/**
 * A module with nothing left open. `defineTavikModule` builds it from a spec, so readers needn't
 * handle absent fields.
 */
export interface TavikModuleDescriptor {
  /**
   * Other modules name it in `dependsOn`, and profiles and overrides list it, so a renamed id has
   * to change there too.
   */
  readonly id: string
  /**
   * `OptIn` turns the default of `defaultEnabled` to false; `Surface` keeps a module out of the
   * default ids even when that flag is true.
   */
  readonly tier: TavikTier
  readonly stepRole: TavikStepRole
  readonly description: string
  /** Tokens that it may add to the prompt. */
  readonly tokenBudget: number
  /**
   * False unless the spec claims it, so a module that says nothing counts as one that writes.
   */
  readonly isReadOnly: boolean
  readonly isConcurrencySafe: boolean
  /**
   * Never true for a judge. Operations and sessions have it unless they decline, controllers only
   * when they ask for it.
   */
  readonly canExecuteEffects: boolean
  /**
   * True only for controllers, which have it unless their spec says false.
   */
  readonly canAuthorizePolicy: boolean
  /**
   * Ids, not descriptors. `defineTavikModule` doesn't check that they exist, so a misspelt one
   * passes here.
   */
  readonly dependsOn: readonly string[]
  /**
   * Tools the module itself brings, unlike `referencedTools`: the prompt assembler refers to
   * `shell`, but `tavik.tools.shell` offers it.
   */
  readonly offeredTools: readonly string[]
  readonly referencedTools: readonly string[]
  readonly defaultEnabled: boolean
}

/**
 * The four picked fields stay required although `Partial` covers them too, because the
 * intersection keeps the stricter side.
 */
type TavikModuleSpec = Pick<TavikModuleDescriptor, 'id' | 'tier' | 'stepRole' | 'description'> &
  Partial<TavikModuleDescriptor>

/** Fills in what a module leaves open. Fails when it claims more than its role may do. */
export function defineTavikModule(spec: TavikModuleSpec): TavikModuleDescriptor {
  const { id, stepRole, tier } = spec
  const isController = stepRole === 'Controller'
  const isJudge = stepRole === 'Judgment'
  // Comes before the general check because a judge isn't a controller either: one claiming policy
  // would otherwise get the less exact message below.
  if (isJudge && (spec.canExecuteEffects || spec.canAuthorizePolicy)) {
    throw new Error(`[TavikStepRole Violation] Judgment plugin "${id}" cannot execute effects or authorize policy.`)
  }
  // Only a claim of true fails. An explicit false passes for every role.
  if (!isController && spec.canAuthorizePolicy) {
    throw new Error(`[TavikStepRole Violation] Non-Controller plugin "${id}" (${stepRole}) cannot authorize policy.`)
  }
  // Budgets become whole and not negative: 12.7 gives 12, -3 gives 0. The lists are copied, so
  // modules built from a shared constant such as `fileTools` don't share one array. The `!isJudge`
  // and `isController` conditions hold the limits of the role even where the spec is silent.
  return {
    id,
    tier,
    stepRole,
    description: spec.description,
    tokenBudget: Math.max(0, Math.floor(spec.tokenBudget ?? 0)),
    isReadOnly: spec.isReadOnly ?? false,
    isConcurrencySafe: spec.isConcurrencySafe ?? false,
    canExecuteEffects: !isJudge && (spec.canExecuteEffects ?? !isController),
    canAuthorizePolicy: isController && (spec.canAuthorizePolicy ?? true),
    dependsOn: [...(spec.dependsOn ?? [])],
    offeredTools: [...(spec.offeredTools ?? [])],
    referencedTools: [...(spec.referencedTools ?? [])],
    defaultEnabled: spec.defaultEnabled ?? tier !== 'OptIn',
  }
}

/**
 * For modules that only look. It leaves `canExecuteEffects` alone, which still follows from the
 * role, so an Operation spread with this has it true.
 */
const looksOn = { isReadOnly: true, isConcurrencySafe: true }
/**
 * `as const` keeps `tier` the literal `Tier2`; widened to string it wouldn't fit `TavikTier`. An
 * entry that adds its own `dependsOn` after this spread replaces the gateway dependency, so it has
 * to repeat it.
 */
const behindGateway = { tier: 'Tier2', dependsOn: ['tavik.tools.dynamic-gateway'] } as const
/**
 * Shared by the assembler that refers to these tools and the module that offers them, so the two
 * lists can't drift apart.
 */
const fileTools = ['read', 'edit', 'write', 'glob', 'grep']

/**
 * The order here is kept in `tavikModules` and in the default ids. A module switched on by default
 * should depend only on others that are, which the tests check. Entries without a `tier` of their
 * own get it from `behindGateway`.
 */
const specs: readonly TavikModuleSpec[] = [
  {
    id: 'tavik.loop.driver',
    tier: 'Core',
    stepRole: 'Controller',
    ...looksOn,
    description: 'tool_use-keyed step/turn state machine, concurrent-read / serial-write batching, <5ms steer',
    dependsOn: ['tavik.prompt.assembler', 'tavik.inference.quorlix-qwen4'],
  },
  {
    id: 'tavik.prompt.assembler',
    tier: 'Core',
    stepRole: 'Operation',
    ...looksOn,
    tokenBudget: 420,
    description: 'Partition-sorted [Tier-1 tools] -> [frozen system[]] -> [messages[]] -> [tail <context_delta>]',
    referencedTools: [...fileTools, 'shell'],
  },
  {
    id: 'tavik.inference.quorlix-qwen4',
    tier: 'Core',
    stepRole: 'Session',
    ...looksOn,
    description: 'Local quorlix-qwen4-serve lifecycle, Snapshot A/B, SlotBook affinity, $0.00 default',
  },
  {
    id: 'tavik.drafter.workspace-ngram',
    tier: 'Core',
    stepRole: 'Operation',
    ...looksOn,
    description: 'Streams active read/edit buffers into Quorlix O(1) 3/4-gram drafter',
    dependsOn: ['tavik.inference.quorlix-qwen4'],
  },
  {
    id: 'tavik.fastpath.router',
    tier: 'Core',
    stepRole: 'Operation',
    ...looksOn,
    description:
      'Tiered <5ms reflex & <150ms read-only lookup fast-path router with #authority admission and background Snapshot A prewarm',
  },
  {
    id: 'tavik.probe.step-zero',
    tier: 'Core',
    stepRole: 'Operation',
    ...looksOn,
    tokenBudget: 320,
    description: 'Parallel <250ms deterministic repo/git/symbol/toolchain Step-0 briefing',
  },
  {
    id: 'tavik.sidecar.brevlet',
    tier: 'OptIn',
    stepRole: 'Judgment',
    ...looksOn,
    description: 'Local 275M-1.4B Brevlet sidecars (chunk relevance, goal-drift score, compaction draft)',
  },
  {
    id: 'tavik.exec.class-e-router',
    tier: 'Core',
    stepRole: 'Operation',
    ...looksOn,
    tokenBudget: 180,
    description: '<exec_call>/<exec_return> router to Class-E weight modules with Ch 234 SHA-256 receipts',
  },
  {
    id: 'tavik.tools.fs',
    tier: 'Tier1',
    stepRole: 'Operation',
    tokenBudget: 1350,
    description: 'read, edit, write, glob, grep with FIFO FileOperationLockManager',
    offeredTools: fileTools,
  },
  {
    id: 'tavik.tools.shell',
    tier: 'Tier1',
    stepRole: 'Operation',
    tokenBudget: 640,
    description: 'AST-guarded shell tool with mandatory timeouts and ShellOutputWatchdog',
    offeredTools: ['shell'],
  },
  {
    id: 'tavik.tools.wakeup-ack',
    tier: 'Tier1',
    stepRole: 'Operation',
    ...looksOn,
    tokenBudget: 95,
    description: 'Zero-arg ack_notification for quiet termination of no-op async wakeups',
    offeredTools: ['ack_notification'],
  },
  {
    id: 'tavik.tools.dynamic-gateway',
    tier: 'Tier1',
    stepRole: 'Operation',
    ...looksOn,
    tokenBudget: 260,
    description: 'get_dynamic_tools + call_dynamic_tool zero-idle-token Tier-2 gateway',
    offeredTools: ['get_dynamic_tools', 'call_dynamic_tool'],
  },
  {
    id: 'tavik.tools.lsp',
    stepRole: 'Operation',
    ...looksOn,
    ...behindGateway,
    description: 'Lazy diagnostics, definition, references, symbols (TS + Vesk)',
    offeredTools: ['lsp.diagnostics', 'lsp.definition', 'lsp.references', 'lsp.symbols'],
  },
  {
    id: 'tavik.tools.workspace-map',
    stepRole: 'Operation',
    ...looksOn,
    ...behindGateway,
    description: 'On-demand <600ms Merkle + 256-bit SimHash architectural landmark map',
    offeredTools: ['workspace.map'],
  },
  {
    id: 'tavik.tools.worktree',
    stepRole: 'Operation',
    ...behindGateway,
    description: 'APFS CoW / git worktree lifecycle with neutralized git filters/hooks',
    offeredTools: ['worktree.create', 'worktree.remove'],
  },
  {
    id: 'tavik.spill.local',
    tier: 'Core',
    stepRole: 'Operation',
    isConcurrencySafe: true,
    description: 'Short sequential out-0001-<tool>.txt spills + 50 MiB LRU quota',
  },
  {
    id: 'tavik.compaction.three-stage',
    tier: 'Core',
    stepRole: 'Operation',
    description: 'toolResultPruner -> ObsMask -> TavikSymbolicStateLedger speculative compaction with crash-safe lock',
  },
  {
    id: 'tavik.guard.thinking-cap',
    tier: 'Core',
    stepRole: 'Controller',
    ...looksOn,
    description: 'Sampler-level hard max_thinking_tokens + retry budget step-down',
  },
  {
    id: 'tavik.guard.hypothesis-check',
    tier: 'Core',
    stepRole: 'Controller',
    ...looksOn,
    description: 'Predict-Before-Verify calibration, counterexample dead-end block, distinguishing probes',
  },
  {
    id: 'tavik.guard.landmarks',
    tier: 'Core',
    stepRole: 'Controller',
    ...looksOn,
    description: 'Monotonic subgoal landmarks & 4-tier reversibility lattice',
  },
  {
    id: 'tavik.guard.taint-and-ssrf',
    tier: 'Core',
    stepRole: 'Controller',
    ...looksOn,
    description: 'Dynamic clean->tainted grant narrowing + IPv6/DNS-rebinding SSRF wall',
  },
  {
    id: 'tavik.security.pq-verify',
    tier: 'Core',
    stepRole: 'Controller',
    ...looksOn,
    description: 'Hybrid executor-release.v2 (BIP-340 + SLH-DSA / ML-DSA) + sealed-file.v2 (X25519 + ML-KEM-768)',
  },
  {
    id: 'tavik.subagent.specialists',
    stepRole: 'Session',
    isConcurrencySafe: true,
    ...behindGateway,
    description: 'explore, past_chat, verify, worker specialist subagents',
    offeredTools: ['subagent.spawn', 'subagent.fork'],
  },
  {
    id: 'tavik.delegate.sovereign',
    tier: 'OptIn',
    stepRole: 'Session',
    tokenBudget: 175,
    description: 'Sovereign external delegation (Antigravity, Codex, Claude) behind LoopbackProviderProxy',
    offeredTools: ['delegate_agent'],
  },
  {
    id: 'tavik.ui.slots',
    tier: 'Surface',
    stepRole: 'Operation',
    ...looksOn,
    description: 'Typed slot contributions of page components across Desktop, Web and Mobile',
  },
]

/** What Agent Tavik is made of. */
export const tavikModules: readonly TavikModuleDescriptor[] = specs.map(defineTavikModule)

/** Those that a profile has unless it says otherwise. */
export const defaultTavikModuleIds: readonly string[] = tavikModules
  .filter(({ defaultEnabled, tier }) => defaultEnabled && tier !== 'Surface')
  .map(({ id }) => id)

/**
 * Any strings pass, also unknown or repeated ids and an empty list.
 */
const moduleIds = Schema.Array(Schema.String)

/** Agent Tavik for one surrounding. */
export const TavikProfile = Schema.Struct({
  profileId: Schema.Literals([
    'tavik-desktop',
    'tavik-web',
    'tavik-cli',
    'tavik-headless-eval',
    'tavik-sdk-minimal',
    'tavik-acp-server',
  ]),
  description: Schema.String,
  /** Where its tools work. */
  executionWorldId: Schema.String,
  enabledPluginIds: moduleIds,
})
/**
 * Bears the name of the schema, so one import serves both for decoding and as the type.
 */
export interface TavikProfile extends Schema.Schema.Type<typeof TavikProfile> {}

/** What somebody wants otherwise than a profile has it. */
export const TavikProfileOverride = Schema.Struct({
  name: Schema.String,
  enablePlugins: Schema.optional(moduleIds),
  disablePlugins: Schema.optional(moduleIds),
  executionWorldId: Schema.optional(Schema.String),
  maxTier1TokensOverride: Schema.optional(Schema.Number),
})
/**
 * Only `name` is required. An id in both the enable and the disable list still decodes, so whoever
 * applies an override has to settle which one wins.
 */
export interface TavikProfileOverride extends Schema.Schema.Type<typeof TavikProfileOverride> {}
