/*
 * Builds the system prompt and the tool list of a model's request, and puts them together as a
 * prefix that can be read before a session has begun. promptPrefix gets the text from
 * localSystemPrompt and the tools from toolsOfTurn, which gathers settings and neighbours into a
 * ToolChoice and leaves the choosing to chooseTools. Whatever changes the text, the tools or their
 * order in one path but not in the other makes the prefix useless.
 */
import { Effect } from 'effect'
import type { EngineModelRef, RegisteredTool } from '#platform/engine/index.ts'
import { smallWindow } from '#shared/models/small-window.ts'
import type { HarnessPluginContext } from '../context.ts'
import { resolveTimeZone } from '../core/time-zone.ts'
import { isPatchFamilyModel } from '../prompt/agent-profile.ts'
import { buildLocalSystemPrompt, type LocalPromptOptions } from '../prompt/local-prompt.ts'
import { agentTavikProvider, modelDisplayLabel } from '../prompt/model-label.ts'
import { buildWorkspaceRepositoriesSection } from '../prompt/workspace-sections.ts'
import { canSearch } from '../tools/dynamic-tools.ts'
import { failingTo } from './failing-to.ts'
import { type ChosenTools, chooseTools, type OfferedTools, parametersOf, type ToolChoice } from './offered-tools.ts'

/** What a new session of a local model begins with: the same for all sessions in a folder. */
export interface LocalPromptPrefix {
  readonly system: string
  /** As they stand in a request. */
  readonly tools: readonly WireTool[]
}

/**
 * The parameters come from parametersOf, which makes the same schema that sizeOf measures when the
 * tools are chosen.
 */
export interface WireTool {
  readonly type: 'function'
  readonly function: { readonly name: string; readonly description: string; readonly parameters: unknown }
}

export interface PrefixRequest {
  readonly cwd: string
  readonly model: EngineModelRef
  /**
   * Decides on both halves of the prefix: which sections the prompt has room for, and which tools
   * are left in. A prefix made for another window may therefore not match.
   */
  readonly contextTokens: number
  /** The model knows no tools. */
  readonly canOnlyTalk?: boolean
}

/**
 * For servers that read ahead. A session's first request is made of the same two functions, since both have to be the same
 * to the last letter.
 */
export async function promptPrefix(harness: HarnessPluginContext, turn: PrefixRequest): Promise<LocalPromptPrefix> {
  // Neither needs the other, so they run side by side. If one fails, there is no prefix at all.
  const [system, known] = await Promise.all([
    localSystemPrompt(harness, turn),
    Effect.runPromise(harness.engine.tool.list()),
  ])
  // Brings the registered tools into the shape in which the context hook gets them, so that
  // chooseTools can serve both. Their order here does not matter, since chooseTools sorts the
  // names.
  const offered = Object.fromEntries(known.map(({ id, description, input }) => [id, { description, input }]))
  // Any role but `worker` keeps `question` and `subagent` past the check of roles, so a worker's
  // tools may differ from this prefix.
  const { tools } = await toolsOfTurn(harness, { ...turn, role: 'build', sessionID: '' }, offered, known)
  return {
    system,
    tools: Object.entries(tools).map(([name, tool]) => ({
      type: 'function',
      function: { name, description: tool.description, parameters: parametersOf(tool) },
    })),
  }
}

export async function localSystemPrompt(harness: HarnessPluginContext, turn: PrefixRequest): Promise<string> {
  const { cfg, host } = harness
  const { contextTokens, cwd } = turn
  // A window of exactly smallWindow counts as small. Both sections are then empty strings, and
  // neither the index nor the folder is asked.
  const hasRoom = contextTokens > smallWindow
  const [landmarkSection, multiRepoSection] = await Promise.all([
    hasRoom ? landmarksOf(harness, cwd) : '',
    hasRoom ? repositoriesOf(harness, cwd) : '',
  ])
  const text = buildLocalSystemPrompt({ ...promptOptions(harness, turn), landmarkSection, multiRepoSection })
  // Otherwise the first message after a change tells it.
  return cfg.prefixFreeze ? text : `${text}\n\nTimezone: ${resolveTimeZone(host.getTimezone())}`
}

/** The same without what lies in the folder. */
export const localRules = (harness: HarnessPluginContext, turn: PrefixRequest): string =>
  buildLocalSystemPrompt(promptOptions(harness, turn))

/**
 * Shared by localSystemPrompt and localRules, so that the rules read the same in both. A name from
 * servedInPlaceOf goes before the model's own label.
 */
const promptOptions = (
  { cfg, neighbours }: HarnessPluginContext,
  { canOnlyTalk, contextTokens, cwd, model }: PrefixRequest,
): LocalPromptOptions => ({
  cwd,
  canOnlyTalk,
  contextTokens,
  modelIdentity: neighbours.servedInPlaceOf?.(model) ?? modelDisplayLabel(model.providerID, model.id),
  hasBriefing: model.providerID === agentTavikProvider && cfg.tavikStepZeroProbes && neighbours.tavik !== undefined,
})

export const landmarksOf = ({ cfg, neighbours, options }: HarnessPluginContext, cwd: string): Promise<string> => {
  // With the index switched off or not there, the section is an empty string, as it is when the
  // index has nothing to give.
  const index = cfg.workspaceIndex ? neighbours.workspaceIndex : undefined
  return failingTo(
    '',
    'landmarks',
    async () => index?.captureLandmarkSection(cwd, { indexRootDir: options.indexDir }) ?? '',
  )
}

export const repositoriesOf = ({ cfg }: HarnessPluginContext, cwd: string): Promise<string> =>
  cfg.multiRepoDiscovery ? buildWorkspaceRepositoriesSection(cwd) : Promise.resolve('')

interface ToolRequest extends Pick<PrefixRequest, 'canOnlyTalk' | 'model' | 'contextTokens'> {
  readonly role: string
  /**
   * Serves only to look up the enabled delegates, and not even that when the caller passes
   * hasDelegates.
   */
  readonly sessionID: string
}

/** The tools of a turn, for whatever model. */
export async function toolsOfTurn(
  harness: HarnessPluginContext,
  { canOnlyTalk, contextTokens, model, role, sessionID }: ToolRequest,
  offered: OfferedTools,
  known: readonly RegisteredTool[],
  hasDelegates = (harness.neighbours.enabledDelegates?.(sessionID) ?? []).length > 0,
): Promise<ChosenTools> {
  // Returns before canSearch is asked. The result names no gateway, so nothing hints at tools that
  // the model could not call.
  if (canOnlyTalk) return { tools: {} }
  const { cfg, neighbours } = harness
  // Without the dynamicTools neighbour, ownNamespaces is an empty set, and namespaced tools whose
  // permission starts with `mcp.` then count as tools of MCP servers.
  const choice: ToolChoice = {
    contextTokens,
    hasDelegates,
    role,
    providerID: model.providerID,
    modelID: model.id,
    usesPatch: isPatchFamilyModel(model.id),
    dynamicTools: cfg.dynamicTools,
    ackNotification: cfg.ackNotification,
    canSearch: await Effect.runPromise(canSearch(harness)),
    ownNamespaces: new Set(
      neighbours.dynamicTools?.getExternalNamespaceRegistrations().map(({ namespace }) => namespace),
    ),
  }
  // For a local model with 32,768 tokens, for instance, server tools may take an eighth, 4,096
  // tokens. Beyond that they go behind the gateway, if it is on offer.
  return chooseTools(offered, known, choice)
}
