/*
 * Decides which tools an agent gets and how its prompt, results and compaction are limited, from
 * its role, provider, model and context window. resolveAgentProfile first settles the window and
 * the spill budget, then takes the first that fits: a specialist role, the local provider, or else
 * a cloud model. A specialist role therefore wins over the local provider, and only its spill
 * budget still follows provider and window.
 */
import { smallWindow } from '#shared/models/small-window.ts'
import type { SpillBudget } from '../core/tool-results.ts'
import { agentTavikProvider, isAgentTavikIdentity, localProvider } from './model-label.ts'

/** What an agent gets, by its role and by how much its model can bear. */
export interface AgentProfile {
  readonly profileId:
    | 'coordinator_leader'
    | 'fast_subagent_scout'
    | 'cloud_frontier_standard'
    | 'cloud_patch_family'
    | 'local_quorlix_constrained'
    | 'local_quorlix_medium'
  /**
   * With dynamic tools enabled, the two gateway tools must be in here as well, or the agent could
   * not reach the others.
   */
  readonly staticToolAllowlist: ReadonlySet<string>
  readonly enableDynamicTools: boolean
  /** In bytes; null for no limit. */
  readonly systemPromptMaxBytes: number | null
  /**
   * `exemptRead` is true for every provider but the local one.
   */
  readonly spillBudget: SpillBudget & { readonly exemptRead: boolean }
  /** After so many steps that only look around the agent is told to act; 0 for never. */
  readonly readOnlySpinSteps: number
  readonly compactionMode: 'speculative' | 'sync_tight' | 'single_pass'
  readonly includeNoRevertsPrompt: boolean
}

export interface ProfileRequest {
  readonly providerID: string
  readonly modelID: string
  readonly contextTokens: number
  readonly agentRole?: string
  readonly dynamicToolsEnabled?: boolean
  readonly diskToolSpill?: boolean
}

/**
 * Taken when the request gives no positive window.
 */
const usualWindow = 200_000
const tinyWindow = 8192

/** Roles that do one thing, with the tools for it. Every other role works as its model does. */
const specialists: Readonly<
  Record<string, Pick<AgentProfile, 'profileId' | 'systemPromptMaxBytes' | 'compactionMode'> & { tools: string }>
> = {
  coordinator: {
    profileId: 'coordinator_leader',
    tools: 'subagent question todowrite read glob grep',
    systemPromptMaxBytes: null,
    compactionMode: 'speculative',
  },
  explore: {
    profileId: 'fast_subagent_scout',
    tools: 'read glob grep',
    systemPromptMaxBytes: 3200,
    compactionMode: 'single_pass',
  },
  past_chat: {
    profileId: 'fast_subagent_scout',
    tools: 'search_conversations read grep',
    systemPromptMaxBytes: 3200,
    compactionMode: 'single_pass',
  },
  verify: {
    profileId: 'cloud_frontier_standard',
    tools: 'read glob grep shell',
    systemPromptMaxBytes: null,
    compactionMode: 'speculative',
  },
}

/**
 * For example, `verify` on the local provider gets "read glob grep shell" and no prompt limit, but
 * the short spill budget of its local window.
 */
export function resolveAgentProfile(request: ProfileRequest): AgentProfile {
  const { agentRole = 'build', contextTokens, dynamicToolsEnabled = true, diskToolSpill = true } = request
  const providerID = request.providerID.trim().toLowerCase()
  const modelID = request.modelID.trim()
  // Zero, negative numbers and NaN all fail this comparison and become 200,000, which gives a
  // local model the widest of the local spill limits.
  const window = contextTokens > 0 ? contextTokens : usualWindow
  const isLocal = providerID === localProvider
  const spillBudget = { ...toolOutputSpillBudgetFor(providerID, window, diskToolSpill), exemptRead: !isLocal }

  const role = agentRole.trim().toLowerCase()
  // Roles come in as free text. Without the check for own keys, a role called "constructor" would
  // find an inherited property and pass for a specialist.
  const specialist = Object.hasOwn(specialists, role) ? specialists[role] : undefined
  if (specialist) {
    // `tools` is a string of names and no field of a profile, so it is taken out before the rest
    // is spread.
    const { tools, ...profile } = specialist
    return {
      ...profile,
      staticToolAllowlist: namesIn(tools),
      enableDynamicTools: false,
      spillBudget,
      readOnlySpinSteps: 0,
      includeNoRevertsPrompt: false,
    }
  }
  if (isLocal) return localProfile(window, spillBudget)

  const usesPatch = isPatchFamilyModel(modelID)
  const editTools = usesPatch ? 'patch read' : 'read edit write'
  // The blank in front belongs to the string: it is appended directly to the last name, and
  // namesIn splits at blanks.
  const gateway = dynamicToolsEnabled ? ' get_dynamic_tools call_dynamic_tool' : ''
  return {
    profileId: usesPatch ? 'cloud_patch_family' : 'cloud_frontier_standard',
    staticToolAllowlist: namesIn(`${editTools} glob grep shell question ack_notification${gateway}`),
    enableDynamicTools: dynamicToolsEnabled,
    systemPromptMaxBytes: null,
    spillBudget,
    readOnlySpinSteps: cloudSpinSteps(window, providerID === agentTavikProvider || isAgentTavikIdentity(modelID)),
    compactionMode: 'speculative',
    includeNoRevertsPrompt: !usesPatch && (providerID === 'vantrel' || /gemini|neon/i.test(modelID)),
  }
}

function localProfile(window: number, spillBudget: AgentProfile['spillBudget']): AgentProfile {
  const tools = 'read edit write glob grep shell'
  const common = { enableDynamicTools: false, includeNoRevertsPrompt: false }
  // Here the prompt shrinks to 1400 bytes and the memory tools are left out. At 8192 tokens or
  // fewer `question` goes too.
  if (window <= smallWindow) {
    return {
      ...common,
      profileId: 'local_quorlix_constrained',
      staticToolAllowlist: namesIn(window > tinyWindow ? `${tools} question` : tools),
      systemPromptMaxBytes: 1400,
      spillBudget,
      readOnlySpinSteps: 12,
      compactionMode: 'sync_tight',
    }
  }
  const memoryTools = 'memory_remember memory_revise memory_forget memory_search'
  // A window of exactly 32,768 still compacts with "sync_tight"; speculative compaction begins
  // above it.
  return {
    ...common,
    profileId: 'local_quorlix_medium',
    staticToolAllowlist: namesIn(`${tools} question ${memoryTools}`),
    systemPromptMaxBytes: 2200,
    spillBudget,
    readOnlySpinSteps: 18,
    compactionMode: window > 32_768 ? 'speculative' : 'sync_tight',
  }
}

function cloudSpinSteps(window: number, isTavik: boolean): number {
  // The window is looked at before the model, so a small one gives 12 steps even to a Tavik model.
  if (window <= smallWindow) return 12
  if (isTavik) return 14
  return window <= 65_536 ? 18 : 24
}

/** Such models are better at patches than at single edits. */
export function isPatchFamilyModel(modelID: string): boolean {
  const id = modelID.toLowerCase()
  // `gpt-` may stand anywhere in the name, so a prefix does no harm. Names with `gpt-4` or `oss`
  // are taken out again.
  return id.includes('gpt-') && !id.includes('oss') && !id.includes('gpt-4')
}

/** How long a result may be, and what is left of a longer one. With `diskToolSpill` the whole of it lies in a file. */
export function toolOutputSpillBudgetFor(
  providerID: string,
  contextTokens: number,
  diskToolSpill = false,
): SpillBudget {
  const [thresholdChars, thresholdLines, targetChars, targetLines] = spillLimits(providerID, contextTokens)
  const isShort = thresholdChars < 32_000
  // With the whole result on disk, 40,000 characters are cut to 12,000 instead of 36,000. Short
  // limits keep their own target, since 12,000 would lie above a threshold such as 8000.
  return diskToolSpill && !isShort
    ? { thresholdChars, thresholdLines, targetChars: 12_000, targetLines: 600 }
    : { thresholdChars, thresholdLines, targetChars, targetLines }
}

function spillLimits(providerID: string, window: number): readonly [number, number, number, number] {
  // The provider is compared as it comes, so callers pass it trimmed and in lower case, as
  // resolveAgentProfile does. For other providers the window plays no part.
  if (providerID !== localProvider) return [40_000, 1800, 36_000, 1500]
  if (window >= 131_072) return [32_000, 1400, 24_000, 1000]
  if (window <= tinyWindow) return [2500, 120, 1800, 80]
  return window <= smallWindow ? [4000, 200, 3000, 130] : [8000, 350, 6000, 240]
}

/**
 * Exactly one blank must part two names; a second one would put an empty name into the set.
 */
const namesIn = (names: string): ReadonlySet<string> => new Set(names.split(' '))
